#include "daemon/net/Network.h"

#include <utility>

Network::Network(CStatistics& counters, I2PEndpointUser user)
    : statistics(counters), connection(std::make_unique<I2PConnectionManager>(endpoints, std::move(user)))
{
}

Network::~Network() = default;
