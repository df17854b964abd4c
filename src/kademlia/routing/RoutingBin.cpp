/*
 * Finds a contact by the address of his object, so another one with the same id stays, and keeps
 * the others' order.
 */
#include "kademlia/routing/RoutingBin.h"

#include <algorithm>

namespace Kademlia {

void CRoutingBin::RemoveContact(const CContact& contact)
{
	std::erase_if(m_entries, [&contact](const ContactPtr& other) { return other.get() == &contact; });
}

void CRoutingBin::PushToBottom(const CContact& contact)
{
	std::ranges::stable_partition(
	    m_entries, [&contact](const ContactPtr& other) { return other.get() != &contact; });
}

} // namespace Kademlia
