#include "libs/ec/cpp/PartFileEncoderData.h"

#include "libs/ec/cpp/ECTag.h"

std::vector<uint16_t> PartFileEncoderData::DecodeParts(const CECTag& tag)
{
	const std::span<const uint8_t> counts = m_parts.Decode(tag.GetTagData());
	return {counts.begin(), counts.end()};
}

std::vector<uint64_t> PartFileEncoderData::DecodeGaps(const CECTag& tag)
{
	return m_gaps.DecodeValues(tag.GetTagData());
}

std::vector<uint64_t> PartFileEncoderData::DecodeReqs(const CECTag& tag)
{
	return m_requests.DecodeValues(tag.GetTagData());
}
