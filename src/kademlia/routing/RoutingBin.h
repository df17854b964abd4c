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

	void AddContact(ContactPtr contact) { m_entries.push_back(std::move(contact)); }
	void RemoveContact(const CContact& contact);
	void PushToBottom(const CContact& contact);

private:
	std::vector<ContactPtr> m_entries;
};

} // namespace Kademlia
