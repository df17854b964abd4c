#pragma once

#include <chrono>
#include <utility>

#include "daemon/net/ClientUDPSocket.h"
#include "daemon/net/Network.h"
#include "daemon/statistics/Statistics.h"
#include "prefs/Settings.h"

/// One program's place in the network. A test may have several; they share the settings.
struct Node {
	explicit Node(const Settings& settings, I2PEndpointUser user = {})
	    : statistics(std::make_unique<CStatisticsFile>(
	                     CPath(wxString::FromUTF8(settings.File("statistics.dat"))), *wxConfigBase::Get()),
	          [this] { return now; }),
	      network(statistics, std::move(user))
	{
	}

	std::chrono::milliseconds now{1'000'000}; ///< as the statistics and the bans see it
	CStatistics statistics;
	Network network;
};
