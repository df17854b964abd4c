/*
 * Holds the server and search objects together and passes each core tick on to the UDP socket, the
 * connection and the searches, in that order.
 */
#include "daemon/servers/Servers.h"

#include "daemon/net/Network.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/ServerListUpdate.h"
#include "daemon/servers/ServerUDPSocket.h"

// The list updater gets *serverlist, so the list must be declared, and thus built, before it. The
// others get *this while later members don't exist yet.
Servers::Servers(Network& ownNetwork, Kademlia::CKademlia& ownKademlia, const wxString& configDir)
    : network(ownNetwork), kademlia(ownKademlia), serverlist(std::make_unique<CServerList>(*this, configDir)),
      listupdate(std::make_unique<CServerListUpdate>(*serverlist, configDir)),
      serverudp(std::make_unique<CServerUDPSocket>(*this)),
      serverconnect(std::make_unique<CServerConnect>(*this)), searchlist(std::make_unique<CSearchList>(*this))
{
}

Servers::~Servers() = default;

void Servers::Process()
{
	constexpr std::chrono::seconds STATS_INTERVAL{5};
	serverudp->Process(network.endpoints.m_networkReady);
	serverconnect->Process();
	searchlist->Process();
	// Ticks come more often than the statistics are due.
	if (now() - m_lastStats >= STATS_INTERVAL) {
		m_lastStats = now();
		serverlist->ServerStats();
	}
}
