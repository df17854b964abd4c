/*
 * Builds a packet as a root tag plus an opcode, and keeps the detail level as a child tag, where a
 * missing one means full detail.
 */
#include "libs/ec/cpp/ECPacket.h"

#include <algorithm>

CECPacket::CECPacket(uint8_t opcode, ECDetailLevel detail) : CECTag(CECEmptyTag(0)), m_opCode(opcode)
{
	if (detail != EC_DETAIL_FULL) {
		AddTag(CECTag(EC_TAG_DETAIL_LEVEL, static_cast<uint8_t>(detail)));
	}
}

CECPacket::CECPacket(uint8_t opcode, std::vector<CECTag> children)
    : CECTag(Received(0, EC_TAGTYPE_CUSTOM, {}, std::move(children))), m_opCode(opcode)
{
}

ECDetailLevel CECPacket::GetDetailLevel() const
{
	const CECTag* level = GetTagByName(EC_TAG_DETAIL_LEVEL);
	// A number above 0xFF counts as 0xFF.
	return level == nullptr ? EC_DETAIL_FULL
	                        : static_cast<ECDetailLevel>(std::min<uint64_t>(level->GetInt(), 0xFF));
}
