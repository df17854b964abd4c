#pragma once

#include <cstddef>
#include <cstdint>
#include <set>

#include "libs/ec/cpp/ECPacket.h"

/// An answer that lists whole objects: those that the request names, or all when it names none. It has as
/// many as one answer can carry. When that isn't all, the log tells, once.
class CListReply {
public:
	/// @param name of the tags that name objects
	CListReply(ECOpCode opcode, const CECPacket& request, ECTagName name);

	/// @param id a remote-control id
	[[nodiscard]] bool IsWanted(uint32_t id) const { return m_wanted.empty() || m_wanted.contains(id); }
	/// False when the object didn't fit any more, and no other will.
	[[nodiscard]] bool Add(CECTag&& object);
	[[nodiscard]] CECPacket Take() && { return std::move(m_reply); }

private:
	CECPacket m_reply;
	std::set<uint32_t> m_wanted;
	std::size_t m_size = 0;
};
