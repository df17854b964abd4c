#pragma once

#include <cstdint>
#include <vector>

#include "libs/ec/cpp/RLE.h"

class CECTag;

/// Reads the three status values of one download, which the daemon codes with RLE_Data.
class PartFileEncoderData {
public:
	/// How many sources have each part; 255 stands for more.
	[[nodiscard]] std::vector<uint16_t> DecodeParts(const CECTag& tag);
	/// Start and end of each gap.
	[[nodiscard]] std::vector<uint64_t> DecodeGaps(const CECTag& tag);
	/// Start and end of each block that is being asked for.
	[[nodiscard]] std::vector<uint64_t> DecodeReqs(const CECTag& tag);

private:
	RLE_Data m_parts;
	RLE_Data m_gaps;
	RLE_Data m_requests;
};
