/*
 * Drives the search list against fake servers and a clock that the tests move by hand. The fixture
 * first connects to one server; a test then starts a search, lets the server answer, fail or stay
 * silent, and waits until the progress returns to 0. Most of the cases concern what happens to a
 * running search when its connection is lost or its server says nothing. The last tests feed file
 * lists of peers straight into the results and check their limits. All searches share one ID, so
 * results must be removed before another search is judged by its names.
 */
#include "daemon/servers/SearchList.h"

#include <chrono>

#include <gtest/gtest.h>

#include "TestServers.h"
#include "daemon/servers/SearchFile.h"
#include "libs/platform/Clock.h"

using namespace std::chrono_literals;

namespace {

constexpr uint32_t ID = 0xFFFFFFFF; ///< that of all searches of remote controls

// Only the first byte of the hash is set, so two records describe the same file when both this
// byte and the size agree.
void WriteRecord(CMemFile& out, uint8_t hash, const wxString& name, uint64_t size = 100)
{
	CMD4Hash file;
	file[0] = hash;
	out.WriteHash(file);
	out.WriteAddress(Destination(9));
	out.WriteTagList(
	    {CTagString(TAG_FILENAME, name), CTagInt64(TAG_FILESIZE, size), CTagInt64(TAG_SOURCES, 1)});
}

/// As a peer describes a file.
void WriteOffer(CMemFile& out, uint8_t hash, uint64_t size)
{
	CMD4Hash file;
	file[0] = hash;
	out.WriteHash(file);
	out.WriteUInt32(0);
	// Counts the tags that follow and has to be changed together with them.
	out.WriteUInt32(2);
	out.WriteTag(CTagString(TAG_FILENAME, "a"));
	out.WriteTag(CTagInt64(TAG_FILESIZE, size));
}

/// An answer with files of these names, all different.
FakeServer::Message Answer(const std::vector<wxString>& names)
{
	return {OP_SEARCHRESULT, Payload([&](CMemFile& out) {
		        out.WriteUInt32(static_cast<uint32_t>(names.size()));
		        // Raised before use, so the first name gets hash 1, the second 2. A byte holds 255
		        // of them before it comes round to 0.
		        uint8_t hash = 0;
		        for (const wxString& name : names) {
			        WriteRecord(out, ++hash, name);
		        }
	        })};
}

/// A daemon that is connected to a server.
struct SearchList : testing::Test {
	SearchList()
	{
		// The order matters: the router has to be online and the server on the list before a
		// connection can be tried.
		test.GoOnline(router);
		test.Add(server.GetDest());
		test.servers.serverconnect->ConnectToAnyServer();
		EXPECT_TRUE(test.RunUntil([&] { return test.servers.serverconnect->IsConnected(); }));
	}

	void Start(SearchPlace kind, const wxString& text, const wxString& type = "")
	{
		EXPECT_EQ(list.StartNewSearch(ID, kind, {text, type, "", 0, 0, 0}), "");
	}
	[[nodiscard]] bool WaitForEnd()
	{
		return test.RunUntil([&] { return list.GetSearchProgress() == 0; });
	}
	[[nodiscard]] std::string Names() const
	{
		std::string names;
		for (const auto& file : list.results.GetSearchResults(ID)) {
			names += file->GetFileName().GetPrintable().utf8_string() + " ";
		}
		return names;
	}

	// Members are built in this order: the server needs the port of the router, and the reference
	// to the list needs the servers inside test.
	Router router;
	FakeServer server{router.GetPort(), "server", FakeServer::Good()};
	TestServers test;
	CSearchList& list = *test.servers.searchlist;
};

} // namespace

TEST_F(SearchList, WhoLooksForAviFilesIsNotGivenPrograms)
{
	EXPECT_EQ(list.StartNewSearch(ID, LocalSearch, {.text = "film", .fileExtension = "*.avi"}), "");
	// The extension is compared without regard to case and has to end the name after a dot, so
	// "film.avi.exe" and the bare "avi" are dropped.
	server.Send(Answer({"film.avi", "film.avi.exe", "Film.AVI", "avi"}));
	ASSERT_TRUE(WaitForEnd());
	EXPECT_EQ(Names(), "film.avi Film.AVI ");
}

TEST_F(SearchList, FilesWhatTheServerFinds)
{
	CMD4Hash known;
	// The hash that Answer gives to its first name, here "a.mp3".
	known[0] = 1;
	test.user.states[known] = FoundFileState::Known;
	Start(LocalSearch, "song", "Audio");
	EXPECT_EQ(list.GetSearchProgress(), 0xFFFFU);
	// The answer without a name is left out, and so is "b.txt", which is no audio file.
	server.Send(Answer({"a.mp3", "", "b.txt", "c.ogg"}));
	ASSERT_TRUE(WaitForEnd());
	EXPECT_EQ(Names(), "a.mp3 c.ogg ");
	EXPECT_EQ(list.results.GetSearchResults(ID)[0]->GetDownloadStatus(), FoundFileState::Known);
	EXPECT_EQ(list.results.FindResult(known), list.results.GetSearchResults(ID)[0].get());
	test.user.states[known] = FoundFileState::Downloading;
	// Carries the changed state over to the result that is already filed.
	list.results.UpdateSearchFileByHash(known);
	EXPECT_EQ(list.results.GetSearchResults(ID)[0]->GetDownloadStatus(), FoundFileState::Downloading);
	list.RemoveResults(ID);
	EXPECT_EQ(Names(), "");
}

TEST_F(SearchList, NeverMixesTwoSearches)
{
	Start(GlobalSearch, "first");
	list.RemoveResults(ID);
	Start(LocalSearch, "second");
	// An answer does not say which search it belongs to, so the list has to go by order: the first
	// one settles the abandoned question and must not show up under the second search, although
	// both use the same ID.
	server.Send(Answer({"first"}));
	server.Send(Answer({"second"}));
	ASSERT_TRUE(WaitForEnd());
	EXPECT_EQ(Names(), "second ");
}

TEST_F(SearchList, EndsWhateverTheServerDoes)
{
	const std::vector<std::pair<std::string, std::function<void()>>> misfortunes{
	    {"damaged",
	        [&] {
		        // Announces two records, but a single byte follows.
		        server.Send({OP_SEARCHRESULT, {2, 0, 0, 0, 1}});
	        }},
	    {"rejected",
	        [&] {
		        server.Send({OP_REJECT, {}});
	        }},
	    {"busy",
	        [&] {
		        test.now += 1s;
		        // The first four bytes are the number of users, lowest byte first, hence 3.
		        // Waiting for that number makes sure the message has been handled before the clock
		        // jumps: a server that talks about other things does not keep the search alive.
		        server.Send({OP_SERVERSTATUS, {3, 0, 0, 0, 9, 0, 0, 0}});
		        EXPECT_TRUE(test.RunUntil(
		            [&] { return test.servers.serverconnect->GetCurrentServer()->users == 3; }));
		        test.now += CSearchList::PATIENCE;
	        }},
	    {"lost again and again",
	        [&] {
		        server.HangUp();
		        // The connection made by the fixture is the first, so 2 means one reconnection.
		        // This holds because the cases before this one leave the connection standing.
		        EXPECT_TRUE(test.RunUntil([&] { return test.user.timesConnected == 2; }));
		        test.now += CSearchList::PATIENCE + 1ms;
		        server.HangUp();
	        }},
	};
	for (const auto& [name, happen] : misfortunes) {
		Start(LocalSearch, "text");
		happen();
		EXPECT_TRUE(WaitForEnd()) << name;
	}
}

TEST_F(SearchList, GoesOnOverANewConnectionWhenTheServerHangsUpOrHasForgottenUs)
{
	CPreferences::Reconnect = true;
	for (const bool hangsUp : {true, false}) {
		test.now += 10min; // else it has thrown us out
		// The loop runs twice on one fixture, so the count is compared with its value at the start
		// of each round.
		const int connections = test.user.timesConnected;
		Start(LocalSearch, "text");
		// One round loses the connection, the other lets the server stay silent for longer than
		// PATIENCE. Both have to lead to a new connection.
		hangsUp ? server.HangUp() : void(test.now += CSearchList::PATIENCE + 1ms);
		ASSERT_TRUE(test.RunUntil([&] { return test.user.timesConnected > connections; }));
		// Sent over the new connection, so the result shows that the search outlived the old one.
		server.Send(Answer({"film"}));
		ASSERT_TRUE(WaitForEnd());
		EXPECT_EQ(Names(), "film ");
		list.RemoveResults(ID);
	}
}

TEST_F(SearchList, GoesOnWhenTheNextServerIsFull)
{
	CPreferences::Reconnect = true;
	// Answers each login with a rejection.
	const FakeServer full{router.GetPort(), "full", {{OP_LOGINREQUEST, {{OP_REJECT, {}}}}}};
	FakeServer third{router.GetPort(), "third", FakeServer::Good()};
	test.Add(full.GetDest());
	test.Add(third.GetDest());
	Start(LocalSearch, "text");
	server.HangUp();
	// The rejection has to arrive before the clock moves on, else the test could pass without the
	// full server having been tried.
	ASSERT_TRUE(test.RunUntil([&] { return test.log.Contains("Server rejected last command"); }));
	test.now += CServerConnect::HEAD_START + 1ms;
	ASSERT_TRUE(test.RunUntil([&] { return test.user.timesConnected == 2; }));
	third.Send(Answer({"film"}));
	EXPECT_TRUE(test.RunUntil([&] { return !Names().empty(); }));
}

TEST_F(SearchList, GoesOnAtTheNextServerWhenItsOwnHangsUpAtEachQuestion)
{
	CPreferences::Reconnect = true;
	FakeServer next{router.GetPort(), "next", FakeServer::Good()};
	test.Add(next.GetDest());
	test.now += 10min; // else it has thrown us out
	Start(LocalSearch, "text");
	// The first loss leads to connection 2, the second to connection 3. As the answer is sent by
	// the other server, it arrives only if the third connection goes there.
	for (const int connections : {2, 3}) {
		server.HangUp();
		ASSERT_TRUE(test.RunUntil([&] { return test.user.timesConnected == connections; }));
	}
	next.Send(Answer({"film"}));
	EXPECT_TRUE(WaitForEnd());
	EXPECT_EQ(Names(), "film ");
}

TEST_F(SearchList, AsksItsServerAnewAlsoWhenOthersWereAskedMeanwhile)
{
	CPreferences::Reconnect = true;
	test.now += 10min; // else it has thrown us out
	Start(GlobalSearch, "text");
	// Past HEAD_START, Process turns to the other servers. That must not make the list forget its
	// own server, whose silence still has to lead to a second connection once PATIENCE is over.
	test.now += CSearchList::HEAD_START + 1ms;
	test.servers.Process();
	test.now += CSearchList::PATIENCE;
	ASSERT_TRUE(test.RunUntil([&] { return test.user.timesConnected == 2; }));
	server.Send(Answer({"film"}));
	EXPECT_TRUE(test.RunUntil([&] { return !Names().empty(); }));
	EXPECT_TRUE(WaitForEnd());
}

TEST_F(SearchList, EndsWhenNoServerIsCalledAnyMore)
{
	Start(LocalSearch, "text");
	test.servers.serverconnect->Disconnect();
	EXPECT_TRUE(WaitForEnd());
}

TEST_F(SearchList, AsksAllOtherServersBeforeItLeavesOneThatIsSilent)
{
	CPreferences::Reconnect = false;
	test.now += 1s;
	Start(GlobalSearch, "text");
	test.now += CSearchList::HEAD_START + 1ms;
	test.servers.Process();
	test.now += CSearchList::PATIENCE;
	// At this moment the wait is over, but the connection must still stand. It is given up later,
	// after the search has ended, which the last line waits for.
	test.servers.Process();
	EXPECT_EQ(test.user.timesLost, 0);
	EXPECT_TRUE(WaitForEnd());
	EXPECT_TRUE(test.RunUntil([&] { return test.user.timesLost == 1; }));
}

TEST_F(SearchList, TellsWhyThereIsNoSearch)
{
	const auto refusal = [&](SearchPlace kind, const wxString& text) {
		return list.StartNewSearch(ID, kind, {text, "", "", 0, 0, 0});
	};
	EXPECT_EQ(
	    refusal(LocalSearch, "a OR"), "syntax error\nMissing right operand for OR on search expression\n");
	// Kad is not running in this fixture, while a server is connected; the last refusal therefore
	// needs the disconnection first.
	EXPECT_EQ(refusal(KadSearch, "a"), "Kad search can't be done if Kad is not running");
	test.servers.serverconnect->Disconnect();
	EXPECT_EQ(refusal(GlobalSearch, "a"), "eD2k search can't be done if eD2k is not connected");
}

TEST_F(SearchList, FilesManyResultsAtOnce)
{
	for (const bool isSameFile : {true, false}) {
		Start(LocalSearch, "text");
		CMemFile answer(Payload([&](CMemFile& out) {
			out.WriteUInt32(20'000);
			for (uint32_t i = 0; i < 20'000; ++i) {
				// All records have the same hash. With equal sizes they are one file under 20,000
				// names; with sizes from 1 to 20,000 they are as many files. Both have to be
				// quick: comparing each record with all others would take some 400 million steps.
				WriteRecord(out, 1, std::to_string(i), isSameFile ? 1 : i + 1);
			}
		}));
		const std::chrono::microseconds start = platform::ThreadTime();
		// Handed over directly, so that neither the fake server nor the waiting is part of the
		// measured time.
		list.ProcessSearchAnswer(answer, server.GetDest());
		EXPECT_LT(platform::ThreadTime() - start, 5s); // with sanitizers
		EXPECT_EQ(list.results.GetSearchResults(ID).size(), isSameFile ? 1U : 20'000U);
		list.RemoveResults(ID);
	}
}

TEST(SharedFileList, EndsSomewhereAndLeavesRoomForTheLastSearch)
{
	TestServers test;
	CSearchList& list = *test.servers.searchlist;
	const auto take = [&list](uint32_t client, uint8_t hash, uint32_t count) {
		CMemFile in(Payload([&](CMemFile& out) {
			out.WriteUInt32(count);
			for (uint32_t i = 1; i <= count; ++i) {
				WriteOffer(out, hash, i);
			}
		}));
		list.results.ProcessSharedFileList(in, client, Destination(4));
	};
	// The sizes run from 1 to 20,001, which makes as many different files, one more than the list
	// of a peer may hold. The file that comes next must still find room and stay there when
	// results are put aside.
	take(5, 1, 20'001);
	take(ID, 2, 1);
	list.PutResultsAside(ID);
	EXPECT_EQ(list.results.GetSearchResults(CSearchResults::SearchIdOfClient(5)).size(), 20'000U);
	CMD4Hash found;
	found[0] = 2;
	EXPECT_NE(list.results.FindResult(found), nullptr);
}

TEST(SharedFileList, WhatIsKnownAlreadyTakesNoRoom)
{
	TestServers test;
	CSearchList& list = *test.servers.searchlist;
	// The loop writes the same file 20,000 times, and the different one comes last. If repeated
	// records used up the limit of 20,000, that last file would be lost and the result would be 1
	// instead of 2.
	constexpr uint32_t COUNT = 20'001;
	CMemFile in(Payload([&](CMemFile& out) {
		out.WriteUInt32(COUNT);
		for (uint32_t i = 1; i < COUNT; ++i) {
			WriteOffer(out, 1, 1);
		}
		WriteOffer(out, 2, 1);
	}));
	list.results.ProcessSharedFileList(in, 5, Destination(4));
	EXPECT_EQ(list.results.GetSearchResults(CSearchResults::SearchIdOfClient(5)).size(), 2U);
}

TEST(SharedFileList, BelongsToItsPeer)
{
	TestServers test;
	CSearchList& list = *test.servers.searchlist;
	const auto answer = [](const std::vector<uint8_t>& end) {
		return Payload([&](CMemFile& out) {
			out.WriteUInt32(3);
			// 256 GiB is the largest size accepted. One byte more is refused, and so is a size of
			// 0, which leaves one file of three.
			WriteOffer(out, 1, 274'877'906'944);
			WriteOffer(out, 2, 274'877'906'945);
			WriteOffer(out, 3, 0);
			out.WriteBytes(end);
		});
	};
	// A single byte 1 after the records says that more will follow. No byte, a 0 or more than one
	// byte means that this was the end.
	for (const auto& [end, hasMore] : std::vector<std::pair<std::vector<uint8_t>, bool>>{
	         {{}, false}, {{0}, false}, {{1}, true}, {{1, 1}, false}}) {
		CMemFile in(answer(end));
		EXPECT_EQ(list.results.ProcessSharedFileList(in, 5, Destination(4)), hasMore);
	}
	const auto& files = list.results.GetSearchResults(CSearchResults::SearchIdOfClient(5));
	// The list was processed four times, but the same file from the same peer is filed once.
	ASSERT_EQ(files.size(), 1U);
	EXPECT_EQ(files[0]->GetSourceDests(), (CSearchFile::SourceDests{{Destination(4), CI2PAddress::null}}));
	EXPECT_TRUE(list.results.GetSearchResults(CSearchResults::SearchIdOfClient(6)).empty());
}
