/*
 * Plays the datagram traffic between our daemon and fake servers on a test router: status pings,
 * descriptions and global searches. The fixture logs in to home, and the cases add further
 * servers. A case then moves test.now, runs the loop until a datagram or a result shows up, and
 * answers in the server's name. The clock stands still otherwise, so a case decides when pauses
 * and timeouts are over.
 */
#include "daemon/servers/ServerUDPSocket.h"

#include <gtest/gtest.h>

#include "FoundFile.h"
#include "TestServers.h"
#include "daemon/servers/SearchFile.h"

using namespace std::chrono_literals;

namespace {

/// A daemon that is connected to one server and knows another.
struct ServerDatagramsTest : testing::Test {
	ServerDatagramsTest()
	{
		// Home is the sole entry when the connection is started, so the login must go there.
		// Servers added later are known but not connected.
		test.GoOnline(router);
		test.Add(home.GetDest(), "home");
		test.servers.serverconnect->ConnectToAnyServer();
		EXPECT_TRUE(test.RunUntil(
		    [&] { return test.servers.serverconnect->IsConnected() && test.servers.serverudp->Ok(); }));
	}

	[[nodiscard]] bool WaitForDatagram(const FakeServer& server, std::size_t count)
	{
		// Needs an exact match with the total so far: if it jumps from 1 to 3 between two checks,
		// a wait for 2 fails.
		return test.RunUntil([&] { return server.GetDatagrams().size() == count; });
	}

	/// Starts a global search in which the first server finds nothing.
	[[nodiscard]] bool SearchAtOther()
	{
		test.Add(other.GetDest());
		EXPECT_EQ(list.StartNewSearch(1, GlobalSearch, {"one", "", "", 0, 0, 0}), "");
		home.Send({OP_REJECT, {}});
		return WaitForDatagram(other, 1);
	}

	// The servers take their port from the router, and list refers into test, so the order of
	// these members matters.
	Router router{0, KIND_MANNERS};
	FakeServer home{router.GetPort(), "home", FakeServer::Good()};
	FakeServer other{router.GetPort(), "other", {}};
	TestServers test;
	CSearchList& list = *test.servers.searchlist;
};

FakeServer::Message StatusAnswer(const std::vector<uint8_t>& challenge, uint32_t users)
{
	return {OP_GLOBSERVSTATRES, Payload([&](CMemFile& out) {
		        out.WriteBytes(challenge);
		        out.WriteUInt32(users);
		        out.WriteUInt32(5);
	        })};
}

} // namespace

TEST_F(ServerDatagramsTest, AskHowAServerIsDoing)
{
	CServer& server = test.Add(other.GetDest(), "other");
	home.Send({OP_SERVERSTATUS, std::vector<uint8_t>(8)});
	// The clock starts at 1,000,000 ms, about 17 minutes, so 24 h keeps home from being pinged in
	// this test.
	test.servers.serverlist->GetServerByDest(home.GetDest())->questions.nextPing = 24h;
	test.now += 5s;
	ASSERT_TRUE(WaitForDatagram(other, 1)); // hidden: it has no key to read it
	test.now += 5s;
	ASSERT_TRUE(WaitForDatagram(other, 3)); // the first one comes twice, as routers may have lost it
	const FakeServer::Message ping = other.GetDatagrams().back();
	EXPECT_EQ(ping.opcode, OP_GLOBSERVSTATREQ);
	// An answer counts if it brings back the payload of the request: 9 must be stored, not the 8
	// with a foreign challenge.
	other.SendDatagram(StatusAnswer({1, 2, 3, 4}, 8));
	other.SendDatagram(StatusAnswer(ping.payload, 9));
	ASSERT_TRUE(WaitForDatagram(other, 4)); // it is asked for its description
	EXPECT_EQ(server.users, 9U);
	EXPECT_EQ(server.failedCount, 0U);
	// This goes out before the description; once the new name shows up below, the number of users
	// must still be 9.
	other.SendDatagram(StatusAnswer({0, 0, 0, 0}, 10));

	const FakeServer::Message question = other.GetDatagrams().back();
	EXPECT_EQ(question.opcode, OP_SERVER_DESC_REQ);
	other.SendDatagram({OP_SERVER_DESC_RES, Payload([&](CMemFile& out) {
		                    out.WriteBytes(question.payload);
		                    out.WriteUInt32(1);
		                    out.WriteTag(CTagString(ST_SERVERNAME, "its name"));
	                    })});
	ASSERT_TRUE(test.RunUntil([&] { return server.GetListName() == "its name"; }));
	EXPECT_EQ(server.users, 9U) << "nobody had asked";
	test.now += 5s;
	// Absence cannot be waited for, so one round is run by hand and the count must stay at 4.
	test.servers.Process();
	test.loop.RunPending();
	EXPECT_EQ(other.GetDatagrams().size(), 4U);
}

TEST_F(ServerDatagramsTest, CarryAGlobalSearchToAllOtherServers)
{
	FakeServer modern(router.GetPort(), "modern", {});
	test.Add(other.GetDest());
	test.Add(modern.GetDest()).udpFlags = CServer::UDP_SEARCH_TREES | CServer::UDP_LARGE_FILES;
	const auto search = [&](const wxString& text) {
		EXPECT_EQ(list.StartNewSearch(1, GlobalSearch, {text, "", "", 0, 0, 0}), "");
		// A result list with count 0: home has answered and found nothing.
		home.Send({OP_SEARCHRESULT, {0, 0, 0, 0}});
	};
	const auto answer = [&](FakeServer& server, const wxString& name, uint8_t hash) {
		server.SendDatagram(
		    {OP_GLOBSEARCHRES, Payload([&](CMemFile& out) {
			     out.WriteHash(CMD4Hash(std::vector<uint8_t>(16, hash).data()));
			     out.WriteAddress(Destination(1));
			     out.WriteTagList({CTagString(TAG_FILENAME, name), CTagInt64(TAG_FILESIZE, 5)});
		     })});
	};
	search("one");
	EXPECT_EQ(list.GetSearchProgress(), 1U); // 0 would mean that it is over
	ASSERT_TRUE(WaitForDatagram(other, 1));
	ASSERT_TRUE(WaitForDatagram(modern, 1));
	EXPECT_EQ(other.GetDatagrams()[0].opcode, OP_GLOBSEARCHREQ);
	EXPECT_EQ(other.GetDatagrams()[0].payload, (std::vector<uint8_t>{1, 3, 0, 'o', 'n', 'e'}));
	EXPECT_EQ(modern.GetDatagrams()[0].opcode, OP_GLOBSEARCHREQ3);
	EXPECT_EQ(modern.GetDatagrams()[0].payload.size(), 17U);
	answer(other, "a", 1);
	ASSERT_TRUE(test.RunUntil([&] { return list.results.GetSearchResults(1).size() == 1; }));
	ASSERT_TRUE(test.RunUntil([&] { return list.GetSearchProgress() == 100; }));
	// Other has answered, so modern alone is asked again after the pause.
	test.now += CSearchList::ROUND_PAUSE;
	ASSERT_TRUE(WaitForDatagram(modern, 3)) << "it is asked again, and the first question comes twice";
	ASSERT_TRUE(test.RunUntil([&] { return list.GetSearchProgress() == 0; }));
	answer(modern, "b", 2);
	EXPECT_TRUE(test.RunUntil([&] { return list.results.GetSearchResults(1).size() == 2; }))
	    << "it may come late";

	list.RemoveResults(1);
	search("two");
	answer(other, "a", 1);
	// Follows the empty result on the same connection: once users is 9, home's answer to the new
	// search has been read as well.
	home.Send({OP_SERVERSTATUS, {9, 0, 0, 0, 8, 0, 0, 0}});
	ASSERT_TRUE(test.RunUntil([&] { return test.servers.serverconnect->GetCurrentServer()->users == 9; }));
	// Datagram answers name no search. What comes in before this much time has passed is put down
	// to the search before, and other gets its new question afterwards.
	test.now += CSearchList::LATE_ANSWERS;
	ASSERT_TRUE(WaitForDatagram(other, 2));
	EXPECT_TRUE(list.results.GetSearchResults(1).empty()) << "that was the answer to the first search";
}

TEST_F(ServerDatagramsTest, AskOthersSoonWhenTheFirstServerIsSilent)
{
	test.Add(other.GetDest());
	EXPECT_EQ(list.StartNewSearch(1, GlobalSearch, {"one", "", "", 0, 0, 0}), "");
	test.now += CSearchList::HEAD_START + 1ms;
	ASSERT_TRUE(WaitForDatagram(other, 1));
	home.Send(Found("late"));
	EXPECT_TRUE(test.RunUntil([&] { return list.results.GetSearchResults(1).size() == 1; }));
}

TEST_F(ServerDatagramsTest, CarryASearchOnWhenTheFirstServerHangsUp)
{
	// Next is set up like home and can take the second login. Last joins when the search is under
	// way and must still get its question after the change of server.
	CPreferences::Reconnect = true;
	FakeServer next(router.GetPort(), "next", FakeServer::Good());
	FakeServer last(router.GetPort(), "last", {});
	test.Add(next.GetDest());
	ASSERT_TRUE(SearchAtOther());
	test.Add(last.GetDest());
	home.HangUp();
	ASSERT_TRUE(test.RunUntil([&] { return test.user.timesConnected == 2; }));
	FakeServer::Message answer = Found("a");
	answer.opcode = OP_GLOBSEARCHRES;
	answer.payload.erase(answer.payload.begin(), answer.payload.begin() + 4); // datagrams have no count
	other.SendDatagram(answer);
	EXPECT_TRUE(test.RunUntil([&] { return list.results.GetSearchResults(1).size() == 1; }));
	EXPECT_TRUE(WaitForDatagram(last, 1));
}

TEST_F(ServerDatagramsTest, LeaveRoomForWhatOtherServersFind)
{
	ASSERT_TRUE(SearchAtOther());
	const auto answer = [&](uint64_t size, const CI2PAddress& server) {
		list.ProcessUDPSearchAnswer(
		    {.file = {},
		        .client = {},
		        .tags = {CTagString(TAG_FILENAME, "a"), CTagInt64(TAG_FILESIZE, size)}},
		    server);
		return list.results.GetSearchResults(1).size();
	};
	std::size_t count = 0;
	// Name and hash stay the same, so the size tells the answers apart. How many of the 20,000 are
	// kept is left open; one more from another server must still find room.
	for (uint64_t size = 1; size <= 20'000; ++size) {
		count = answer(size, other.GetDest());
	}
	EXPECT_EQ(answer(20'001, Destination(1)), count + 1);
}
