#include "kademlia/routing/RoutingBin.h"

#include <algorithm>

namespace Kademlia {

ContactPtr CRoutingBin::GetContact(const CUInt128& id) const
{
	const auto found = std::ranges::find(m_entries, id, &CContact::GetClientID);
	return found != m_entries.end() ? *found : nullptr;
}

void CRoutingBin::RemoveContact(const CUInt128& id)
{
	std::erase_if(m_entries, [&id](const ContactPtr& contact) { return contact->GetClientID() == id; });
}

void CRoutingBin::PushToBottom(const CUInt128& id)
{
	std::ranges::stable_partition(
	    m_entries, [&id](const ContactPtr& contact) { return contact->GetClientID() != id; });
}

} // namespace Kademlia
