#pragma once

#include <cstdint>

#include "libs/ec/cpp/ECPacket.h"

class CPreferences;

/// Chosen groups of the daemon's settings. The daemon answers with such a packet, and a remote control sends
/// one to change settings.
class CEC_Prefs_Packet : public CECPacket {
public:
	/// @param selection one bit for each group, as the table of groups has them
	/// @param detail only written down
	CEC_Prefs_Packet(
	    const CPreferences& preferences, uint32_t selection, ECDetailLevel detail = EC_DETAIL_FULL);

	/// Takes the settings that the received packet carries and saves all. False when that failed.
	///
	/// At full detail a switch changes when its tag is there, and takes its value. At any other level each
	/// switch of a group that is there changes: on with its tag, off without.
	static bool Apply(const CECPacket& received, CPreferences& preferences);
};
