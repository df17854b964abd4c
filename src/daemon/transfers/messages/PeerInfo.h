#pragma once

#include <cstdint>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "data/ObfuscationOptions.h"
#include "data/SafeFile.h"
#include "libs/i2p/I2PAddress.h"

/// What a peer has told us of himself and his program. Nothing of it is proven.
struct PeerInfo {
	wxString userName;
	CMD4Hash userHash;   ///< empty for none
	CI2PAddress udpDest; ///< where he takes datagrams; not valid for nowhere

	// His program.
	uint32_t compatibleClient = 0; ///< its code, as ClientSoftwareToString names it
	uint32_t version = 0;
	uint8_t peldaVersion = 0; ///< of the extended protocol: 0 for none, NEW_VERSION when version says it all
	wxString modString;
	wxString osInfo;
	bool isML = false;
	bool isHybrid = false;

	// What it can do. A version of 0 is that of those who can't.
	bool extProtocol = false; ///< speaks the extended protocol at all
	uint8_t dataCompVer = 0;
	uint8_t udpVer = 0;
	uint8_t sourceExchangeVer = 0;
	uint8_t extendedRequestsVer = 0;
	uint8_t acceptCommentVer = 0;
	uint8_t secIdentVer = 0; ///< the signatures that it takes; see SecureIdent.h
	uint8_t kadVersion = 0;
	uint8_t aichVersion = 0;
	bool unicodeSupport = false;
	bool multiPacket = false;
	bool supportsExtMultiPacket = false; ///< with the size of the file
	bool supportsLargeFiles = false;
	bool supportsSourceEx2 = false;
	bool supportsCaptcha = false;
	bool directUdpCallback = false;
	bool valueBasedTypeTags = false; ///< takes block requests as tags
	bool osInfoSupport = false;
	bool sharedDirectories = false; ///< can be browsed by directory
	bool noViewSharedFiles = true;  ///< doesn't let others see his files

	ObfuscationOptions obfuscation;

	static constexpr uint8_t NEW_VERSION = 0x99;

	[[nodiscard]] bool SupportsAICH() const { return (aichVersion & 1) != 0; }
	/// Of texts for him.
	[[nodiscard]] StringEncoding GetEncoding() const { return unicodeSupport ? EncodingUtf8 : EncodingNone; }
};
