#include <algorithm>
#include <chrono>
#include <random>

#include "daemon/core/KadDaemon.h"
#include "daemon/remote/RemoteClient.h"
#include "data/ProtocolNumbers.h"
#include "router/Router.h"
#include "support/SamClient.h"

using std::chrono::steady_clock;

namespace {

/// A datagram of any kind with nonsense in it.
std::string MakeNonsense(std::mt19937& random)
{
	std::string datagram(2 + random() % 1000, 0);
	std::ranges::generate(datagram, [&random] { return static_cast<char>(random()); });
	datagram[0] = static_cast<char>(OP_KADEMLIAHEADER);
	datagram[1] = static_cast<char>(random() % (KADEMLIA2_FIREWALLUDP + 1));
	return datagram;
}

} // namespace

TEST(KademliaDaemons, FindOneAnotherThroughAListOfNodes)
{
	const FastDaemons fast;
	Router router(0, FAST_MANNERS);
	KadDaemon first(router.GetPort(), "");
	first.WaitForLog("Kad started.");
	const std::string nodes = MakeNodes(first.GetId(), first.GetDestination());

	KadDaemon second(router.GetPort(), nodes);
	second.WaitForLog("Connected to Kad (ok)");
	first.WaitForLog("Connected to Kad (ok)");
	KadDaemon third(router.GetPort(), nodes);
	third.WaitForLog("Connected to Kad (ok)");

	router.Restart();
	third.WaitForLog("The connection to the I2P router is lost. Orvex reaches nobody until it is back.");
	third.WaitForLog("Connection to the underlying I2P network successful");

	third.End();
	second.End();
	first.End();
}

TEST(KademliaDaemons, AFloodOfNonsenseDisturbsNobody)
{
	constexpr int STRANGERS = 20;
	constexpr int DATAGRAMS = 500; // of each
	const Router router;
	KadDaemon daemon(router.GetPort(), "");
	daemon.WaitForLog("Kad started.");
	const std::string destination = daemon.GetDestination().GetDestinationText();
	EventLoop loop;
	RemoteClient remote(loop, daemon.GetRemotePort());
	ASSERT_EQ(remote.LogIn(PASSWORD_DIGEST).GetOpCode(), EC_OP_AUTH_OK);

	std::mt19937 random(1); // the same in every run
	std::vector<steady_clock::duration> waits;
	for (int i = 0; i < STRANGERS; ++i) {
		const SamSession stranger(router.GetPort(), "DATAGRAM", "stranger" + std::to_string(i));
		for (int sent = 0; sent < DATAGRAMS; ++sent) {
			stranger.SendDatagram(destination, MakeNonsense(random));
			if (sent % 50 == 0) {
				const auto start = steady_clock::now();
				ASSERT_EQ(remote.Ask(EC_OP_GET_STATISTICS).GetOpCode(), EC_OP_STATISTICS);
				waits.push_back(steady_clock::now() - start);
			}
		}
	}
	std::ranges::sort(waits);
	EXPECT_LT(waits[waits.size() / 2], std::chrono::seconds(1));
	EXPECT_EQ(daemon.GetLog().GetText().find("ssertion"), std::string::npos);
	daemon.End();
}
