#pragma once

#include <wx/string.h>

#include "daemon/transfers/messages/PeerInfo.h"
#include "data/MD4Hash.h"
#include "libs/i2p/I2PAddress.h"

class CFileDataIO;

/// What we tell every peer of ourselves.
struct OwnHello {
	CMD4Hash userHash;
	wxString nick;
	CI2PAddress udpDest;
	bool hasIdentity = false; ///< we can prove who we are
	bool hidesSharedFiles = false;
	ObfuscationOptions obfuscation = {};
};

/// The first message of whoever has connected, and its answer.
void WriteHello(CFileDataIO& out, const OwnHello& own);
void WriteHelloAnswer(CFileDataIO& out, const OwnHello& own);

/// What a peer has said in his hello.
struct ReceivedHello {
	PeerInfo info;
	bool isExtended = false; ///< it says all that an info packet would
};

// Both throw CInvalidPacket, and what the reader throws.
[[nodiscard]] ReceivedHello ReadHello(CFileDataIO& in);
/// @param known of the peer from before: an answer may leave some of it as it was
[[nodiscard]] ReceivedHello ReadHelloAnswer(CFileDataIO& in, const PeerInfo& known);

// Clients with a short hello tell the rest of it in a message of its own. It has a second form, which tells
// the operating system.
void WritePeldaInfo(CFileDataIO& out, const OwnHello& own);
void WriteOSInfo(CFileDataIO& out);

struct ReceivedInfo {
	PeerInfo info;
	bool isOSInfo = false;
};

[[nodiscard]] ReceivedInfo ReadPeldaInfo(CFileDataIO& in, const PeerInfo& known);
