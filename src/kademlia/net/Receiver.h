#pragma once

#include <optional>
#include <utility>

#include "kademlia/routing/Contact.h"

namespace Kademlia {

/// Where a datagram goes, and what hides it on its way.
struct Receiver {
	CI2PAddress dest;
	CKadUDPKey key{};             ///< that he gave us, if he did
	std::optional<CUInt128> id{}; ///< only he can read what is hidden with it

	Receiver(CI2PAddress to, const CKadUDPKey& udpKey = {}, std::optional<CUInt128> clientId = {})
	    : dest(std::move(to)), key(udpKey), id(std::move(clientId))
	{
	}
	/// Old nodes understand neither key nor id.
	explicit Receiver(const CContact& contact) : dest(contact.GetUDPDest())
	{
		if (contact.GetVersion() >= CContact::FIRST_VERSION_WITH_KEYS) {
			key = contact.GetUDPKey();
			id = contact.GetClientID();
		}
	}
};

} // namespace Kademlia
