#include "daemon/net/Network.h"

#include <utility>

#include "daemon/net/UploadBandwidthThrottler.h"

Network::Network(CStatistics& counters, I2PEndpointUser user)
    : statistics(counters), throttler(std::make_unique<UploadBandwidthThrottler>()),
      connection(std::make_unique<I2PConnectionManager>(endpoints, std::move(user)))
{
}

Network::~Network() = default;
