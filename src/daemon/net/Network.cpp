/*
 * Builds the parts of the network side, which share this object, and combines their answers:
 * whether we are ready, and what keeps a peer away.
 */
#include "daemon/net/Network.h"

#include <utility>

#include "daemon/net/Accounts.h"
#include "daemon/net/BanList.h"
#include "daemon/net/ClientUDPSocket.h"
#include "daemon/net/IPFilter.h"
#include "daemon/net/UploadBandwidthThrottler.h"

Network::Network(CStatistics& counters, I2PEndpointUser user)
    : statistics(counters), throttler(std::make_unique<UploadBandwidthThrottler>()),
      accounts(std::make_unique<CAccounts>()), bans(std::make_unique<CBanList>(counters)),
      ipfilter(std::make_unique<CIPFilter>(counters,
          [this] {
	          // Looked up when the filter calls, not when it is built, so onFilterLoaded may be
	          // set later. While it is empty, the news is dropped.
	          if (onFilterLoaded) {
		          onFilterLoaded();
	          }
          })),
      clientudp(std::make_unique<CClientUDPSocket>(*this)),
      connection(std::make_unique<I2PConnectionManager>(*this, std::move(user)))
{
}

Network::~Network()
{
	throttler->EndThread(); // it sends through the sockets that go now
}

bool Network::IsReady() const
{
	return endpoints.m_networkReady && ipfilter->IsReady();
}

const char* Network::FindObstacle(const CI2PAddress& peer) const
{
	if (!peer.IsValid()) {
		return "no destination";
	}
	// The first obstacle found is the answer: a peer both filtered and banned counts as filtered.
	if (ipfilter->IsFiltered(peer.hashCode())) {
		return "filtered";
	}
	return bans->IsBannedClient(peer) ? "banned" : nullptr;
}
