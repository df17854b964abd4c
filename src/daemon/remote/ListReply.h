#pragma once

#include <cstddef>

#include "libs/ec/cpp/ECPacket.h"

/// An answer that lists whole objects, as many as one answer can carry. When that isn't all, the log tells.
class CListReply {
public:
	/// @param total how many there are
	CListReply(ECOpCode opcode, std::size_t total) : m_reply(opcode), m_total(total) {}

	/// False when the object didn't fit any more, and no other will.
	[[nodiscard]] bool Add(CECTag&& object);
	[[nodiscard]] CECPacket Take() && { return std::move(m_reply); }

private:
	CECPacket m_reply;
	std::size_t m_total;
	std::size_t m_size = 0;
};
