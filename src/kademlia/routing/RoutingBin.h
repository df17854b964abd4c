#pragma once

#include <vector>

#include "kademlia/routing/Contact.h"

namespace Kademlia {

/// The contacts of one leaf of the routing tree. Who was seen last stands last.
class CRoutingBin {
public:
	static constexpr std::size_t CAPACITY = 10;

	[[nodiscard]] const std::vector<ContactPtr>& GetEntries() const { return m_entries; }
	[[nodiscard]] bool IsFull() const { return m_entries.size() >= CAPACITY; }
	[[nodiscard]] ContactPtr GetContact(const CUInt128& id) const;

	void AddContact(ContactPtr contact) { m_entries.push_back(std::move(contact)); }
	void RemoveContact(const CUInt128& id);
	void PushToBottom(const CUInt128& id);

private:
	std::vector<ContactPtr> m_entries;
};

} // namespace Kademlia
