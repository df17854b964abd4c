#pragma once

#include <cstdint>
#include <vector>

#include <wx/string.h>

#include "data/DataToText.h"
#include "data/MD4Hash.h"
#include "data/TransferStates.h"
#include "libs/ec/cpp/ECCodes.h"
#include "libs/i2p/I2PAddress.h"

/// Which parts of a file a peer has.
struct PeerParts {
	bool isKnown = false; ///< he has said it
	bool hasAll = false;
	std::vector<uint8_t> bits; ///< part 0 is the lowest bit of the first byte; none when he has all

	[[nodiscard]] bool Has(unsigned part) const
	{
		return hasAll || (part / 8 < bits.size() && (bits[part / 8] >> part % 8 & 1) != 0);
	}
};

/// A peer that the daemon deals with, as it last told of him.
class CUpDownClient {
public:
	uint32_t id = 0; ///< the daemon's number for him, under which the mirror has him

	// Who he is.
	wxString userName; ///< empty until he says it
	CMD4Hash userHash;
	CI2PAddress userDest;
	CI2PAddress udpDest;
	CI2PAddress serverDest; ///< of the server that he is connected to
	wxString serverName;
	uint8_t origin = 0; ///< how we learned of him; see OriginToText
	IdentState identState = IdentState::NotAvailable;
	Obfuscation obfuscation{}; ///< 0 until the daemon tells it
	bool hasFriendSlot = false;

	// His program.
	uint8_t software = 0; ///< which one; GetSoftStr names it
	wxString versionText;
	uint32_t version = 0;
	wxString modText;
	wxString osInfo;
	bool hasExtendedProtocol = false;
	bool hidesSharedFiles = true; ///< nobody may look at them

	// What we get from him.
	uint32_t requestFile = 0; ///< the download that he is a source of; 0 is none
	DownloadState downloadState = DS_NONE;
	float downSpeed = 0; ///< kB/s
	float averageDownSpeed = 0;
	uint64_t transferredDown = 0; ///< bytes
	uint64_t downloadedTotal = 0; ///< of all times
	uint16_t remoteQueueRank = 0;
	uint16_t oldRemoteQueueRank = 0; ///< the one before
	bool isRemoteQueueFull = false;
	wxString remoteFileName; ///< by which he knows the file
	PeerParts parts;         ///< that he has of it
	uint16_t availablePartCount = 0;
	uint16_t downloadingPart = EC_NO_PART; ///< that we ask him for
	uint16_t lastDownloadingPart = EC_NO_PART;

	// What he gets from us.
	uint32_t uploadFile = 0; ///< the shared file that he wants; 0 is none
	UploadState uploadState = US_NONE;
	uint32_t upSpeed = 0;       ///< bytes a second
	float averageUpSpeed = 0;   ///< kB/s
	uint64_t transferredUp = 0; ///< bytes
	uint64_t uploadedTotal = 0; ///< of all times
	uint16_t queueRank = 0;     ///< 1 for the first who waits; 0 for somebody who doesn't
	uint32_t score = 0;
	PeerParts uploadParts; ///< that he has of the file

	/// The name of his program.
	[[nodiscard]] wxString GetSoftStr() const { return ClientSoftwareToString(software); }
	/// The name and the version.
	[[nodiscard]] wxString GetClientVerString() const;
	/// What his credits multiply his waiting time by, 1 to 10.
	[[nodiscard]] float GetScoreRatio() const;
	/// Whether he has proved who he is.
	[[nodiscard]] wxString GetIdentText() const;
	[[nodiscard]] bool IsIdentified() const { return identState == IdentState::Identified; }
	[[nodiscard]] bool IsBadGuy() const { return identState == IdentState::BadGuy; }
};
