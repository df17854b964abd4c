#pragma once

#include <cstdint>

namespace Kademlia {

/// By this number a node knows that a datagram comes from somebody who gets his answers. He gave it to one
/// destination of ours, and to that one only it belongs.
class CKadUDPKey {
public:
	CKadUDPKey() = default;
	/// @param ownDest hash code of our datagram destination
	CKadUDPKey(uint32_t key, uint32_t ownDest) : m_key(key), m_dest(ownDest) {}

	[[nodiscard]] bool IsEmpty() const { return m_key == 0 || m_dest == 0; }
	/// 0 when it was given to another destination.
	[[nodiscard]] uint32_t GetKeyValue(uint32_t ownDest) const { return m_dest == ownDest ? m_key : 0; }

	friend bool operator==(const CKadUDPKey&, const CKadUDPKey&) = default;

private:
	uint32_t m_key = 0;
	uint32_t m_dest = 0;
};

} // namespace Kademlia
