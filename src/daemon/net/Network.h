#pragma once

#include <functional>
#include <memory>

#include "daemon/net/I2PConnectionManager.h"
#include "daemon/net/OwnNode.h"

class CAccounts;
class CBanList;
class CClientUDPSocket;
class CIPFilter;
class CStatistics;
class UploadBandwidthThrottler;

/// Our place in the I2P network, and who may talk to us there. Knows bytes and destinations, but no files.
struct Network {
	/// @param user hears of the endpoints once they are up
	Network(CStatistics& statistics, I2PEndpointUser user);
	~Network();
	Network(const Network&) = delete;
	Network& operator=(const Network&) = delete;

	/// We can reach others, and know whom we keep away.
	[[nodiscard]] bool IsReady() const;
	/// Why nobody talks with a peer who is there; or null.
	[[nodiscard]] const char* FindObstacle(const CI2PAddress& peer) const;

	CStatistics& statistics;
	OwnNode own;
	bool isEnding = false; ///< the daemon does: no peer is read any more, as his data might never stop
	std::unique_ptr<UploadBandwidthThrottler> throttler; ///< makes all sockets send, once it is started
	I2PEndpoints endpoints;
	std::unique_ptr<CAccounts> accounts; ///< what strangers may cost us
	std::unique_ptr<CBanList> bans;
	std::unique_ptr<CIPFilter> ipfilter;
	std::unique_ptr<CClientUDPSocket> clientudp; ///< hands datagrams on by their protocol
	std::unique_ptr<I2PConnectionManager> connection;

	/// The filter is ready, at the start and after each change: who is blocked now has to go.
	std::function<void()> onFilterLoaded;
	/// Servers or Kad have come or gone: the user wants to know.
	std::function<void()> onStateChanged;
};
