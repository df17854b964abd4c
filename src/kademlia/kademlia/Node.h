#pragma once

#include <chrono>
#include <cstdint>

#include <wx/string.h>

#include "kademlia/kademlia/Bootstrap.h"
#include "kademlia/kademlia/Indexed.h"
#include "kademlia/kademlia/Prefs.h"
#include "kademlia/kademlia/SearchManager.h"
#include "kademlia/net/KademliaUDPListener.h"
#include "kademlia/routing/RoutingTable.h"

class CPacketSender;
struct Network;

namespace Kademlia {

/// A running node. Its parts find one another here.
struct Node {
	/// @param configDir ends with a separator
	Node(Network& ourNetwork, CPacketSender& ourSender, const wxString& configDir,
	    std::chrono::milliseconds time);
	Node(const Node&) = delete;
	Node& operator=(const Node&) = delete;

	/// Seconds since 1970, as contacts and entries have them.
	[[nodiscard]] uint32_t GetTime() const
	{
		return static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::seconds>(now).count());
	}
	[[nodiscard]] ContactPtr GetSelf() const;
	[[nodiscard]] bool IsConnected() const;
	/// Nobody has sent anything for 15 minutes.
	[[nodiscard]] bool IsSilent() const;

	Network& network;
	CPacketSender& sender;
	std::chrono::milliseconds now; ///< since 1970; never goes back
	CPrefs prefs;
	CRoutingTable routing;
	CIndexed index;
	CKademliaUDPListener listener;
	CSearchManager searches;
	CBootstrap bootstrap;

	uint32_t lastContact = 0; ///< when somebody has last sent something; 0 for never
	bool mayPublish = false;  ///< we have found our neighbours
	ContactMap toGreet;       ///< one a second, the nearest first
};

} // namespace Kademlia
