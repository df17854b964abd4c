/*
 * Checks that the daemon remembers in lastpeers.dat whom it has dealt with and calls them when it
 * is back. A second CReturnCalls on the same transfers plays the next run. The tests call Start
 * and Process themselves and pass the time in, so minutes go by without waiting. Process both
 * writes the list and makes the calls that are due.
 */
#include "daemon/transfers/peers/ReturnCalls.h"

#include <deque>

#include <gtest/gtest.h>

#include "daemon/transfers/uploads/SharingDaemon.h"

TEST(ReturnCalls, WhoGetsAFileIsCalledWhenTheDaemonIsBack)
{
	SharingDaemon daemon;
	CTransfers& transfers = daemon.peer.transfers;
	daemon.peer.node.network.endpoints.m_networkReady = true;
	ScriptedDownloader peer(daemon, 1);
	peer.Ask(OP_STARTUPLOADREQ, daemon.Share("song", "data"));
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return daemon.Queue().HasUploadSlot(peer.AtDaemon()); }));
	// Has to run while the peer has his slot, so that he is noted before he leaves.
	transfers.returncalls->Process(transfers.Now());
	peer.Disconnect();
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return daemon.Queue().GetUploadingList().empty(); }));

	CI2PAddress& own = daemon.peer.node.network.own.streamDest;
	// The peer's destination serves as a different own one. The true one is kept and put back
	// below, because own refers to the daemon's network itself.
	const CI2PAddress known = std::exchange(own, peer.GetDest());
	CReturnCalls runUnderANewDestination(transfers);
	runUnderANewDestination.Start();
	runUnderANewDestination.Process(transfers.Now());
	EXPECT_EQ(transfers.listensocket->GetOpenSockets(), 0U) << "it would tell who had the old one";

	own = known;
	CReturnCalls nextRun(transfers);
	// Three looks, of which only the last may call: before Start, at the moment of Start, and five
	// seconds later.
	nextRun.Process(transfers.Now());
	EXPECT_EQ(transfers.listensocket->GetOpenSockets(), 0U) << "it isn't in the network yet";
	nextRun.Start();
	nextRun.Process(transfers.Now());
	EXPECT_EQ(transfers.listensocket->GetOpenSockets(), 0U) << "nobody finds it there yet";
	nextRun.Process(transfers.Now() + std::chrono::seconds(5));
	peer.Accept();
	EXPECT_GT(peer.WaitFor(OP_HELLO).size(), 100U);
}

TEST(ReturnCalls, WhoHasLeftAMomentAgoIsRememberedBesideOthersForTenMinutes)
{
	SharingDaemon daemon;
	CTransfers& transfers = daemon.peer.transfers;
	daemon.peer.node.network.endpoints.m_networkReady = true;
	const CKnownFile& file = daemon.Share("song", "data");
	// Reads the file and not the object, so it shows what a restart would find.
	const auto isRemembered = [&](const ScriptedDownloader& peer) {
		const std::string known = ReadWholeFile(transfers.configDir.utf8_string() + "lastpeers.dat");
		return known.find(peer.GetDest().GetDestinationText()) != std::string::npos;
	};
	ScriptedDownloader first(daemon, 1);
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return first.AtDaemon().IsConnected(); }));
	const std::chrono::milliseconds start = transfers.Now();
	transfers.returncalls->Process(start);
	first.Disconnect();

	ScriptedDownloader second(daemon, 2);
	second.Ask(OP_STARTUPLOADREQ, file);
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return daemon.Queue().HasUploadSlot(second.AtDaemon()); }));
	// The first peer was last met at the start: at nine minutes he is still in the file, at eleven
	// he is gone. The second stays because he still has his slot.
	transfers.returncalls->Process(start + std::chrono::minutes(9));
	EXPECT_TRUE(isRemembered(second));
	EXPECT_TRUE(isRemembered(first)) << "he may want a file soon, and looks for us where we were";
	transfers.returncalls->Process(start + std::chrono::minutes(11));
	EXPECT_TRUE(isRemembered(second));
	EXPECT_FALSE(isRemembered(first));
}

TEST(ReturnCalls, WhoIsMetOrGetsASlotIsRememberedAtOnce)
{
	SharingDaemon daemon;
	CTransfers& transfers = daemon.peer.transfers;
	daemon.peer.node.network.endpoints.m_networkReady = true;
	const std::chrono::milliseconds start = transfers.Now();
	const auto isRemembered = [&](const ScriptedDownloader& peer) {
		// Always the same time, so a peer can't get into the file because a regular look has come
		// due, only because he was met or got a slot.
		transfers.returncalls->Process(start);
		const std::string known = ReadWholeFile(transfers.configDir.utf8_string() + "lastpeers.dat");
		return known.find(peer.GetDest().GetDestinationText()) != std::string::npos;
	};
	transfers.returncalls->Process(start); // nobody is there, and the next look comes later
	// A deque doesn't move its elements when it grows, so the peers who are already connected stay
	// where they are.
	std::deque<ScriptedDownloader> people;
	// Ten newcomers are written at once, one after the other. The eleventh is not, until he gets
	// an upload slot.
	for (unsigned number = 1; number <= 10; ++number) {
		people.emplace_back(daemon, number);
		ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return people.back().AtDaemon().IsConnected(); }));
		EXPECT_TRUE(isRemembered(people.back())) << number;
	}
	ScriptedDownloader another(daemon, 11);
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return another.AtDaemon().IsConnected(); }));
	EXPECT_FALSE(isRemembered(another)) << "the disk would never rest";
	another.Ask(OP_STARTUPLOADREQ, daemon.Share("song", "data"));
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return daemon.Queue().HasUploadSlot(another.AtDaemon()); }));
	EXPECT_TRUE(isRemembered(another));
}
