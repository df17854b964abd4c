#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "libs/i2p/I2PAddress.h"

class CMemFile;

/// A peer who may have a file, as somebody has named him. What nobody has told is empty.
struct NamedSource {
	CI2PAddress dest = {}; ///< where he can be called
	CI2PAddress udpDest = {};
	CI2PAddress server = {};
	CMD4Hash userHash = {};
	uint8_t connectOptions = 0; ///< see ObfuscationOptions
};

/// The other sources that a peer knows. None when they are in a form that nobody uses.
/// @param in at their count
/// @param version of their records; nothing when it follows from the size
/// @param announcedVersion the newest one that the peer knows
/// @param fileName for log lines
[[nodiscard]] std::vector<NamedSource> ReadSourceAnswer(
    CMemFile& in, std::optional<uint8_t> version, uint8_t announcedVersion, const wxString& fileName);
