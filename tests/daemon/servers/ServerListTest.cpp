/*
 * Checks the list of servers in memory and what survives of it on disk. Tests change the list of a
 * TestServers, save it and read the folder again with a second CServerList, which stands for a
 * restart. There are two files: server.met holds binary records of the servers, and
 * staticservers.dat holds a line of text for each static one. LoadServerMet reads a single file
 * into the list, while Init goes through all that the folder offers, including a backup. The tests
 * damage, cut off or fill up these files to show that servers once saved aren't lost.
 */
#include "daemon/servers/ServerList.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "TestServers.h"
#include "daemon/servers/ServerPackets.h"
#include "daemon/statistics/Statistics.h"
#include "libs/common/Bytes.h"
#include "libs/platform/Clock.h"
#include "support/FullDisk.h"
#include "support/KillAfter.h"
#include "support/Mutate.h"

namespace fs = std::filesystem;

namespace {

wxString PathOf(const TestServers& test, const std::string& file)
{
	// An empty file name gives the folder itself, which is what CServerList takes.
	return wxString::FromUTF8(test.settings.File(file));
}

/// The list as it comes back from the files.
std::string NamesAfterRestart(TestServers& test)
{
	// A fresh list on the same folder sees only what has been saved, not the changes that the list
	// in memory still holds. Each name is followed by a space, so two servers give "a b ".
	CServerList list(test.servers, PathOf(test, ""));
	list.Init();
	std::string names;
	for (const CServer* server : list.CopySnapshot()) {
		names += server->GetListName().utf8_string() + " ";
	}
	return names;
}

} // namespace

TEST(ServerList, AServerComesBackAsItWas)
{
	TestServers test;
	// A line break in a name becomes a space, while a comma stays: this name comes back as "a, b
	// c".
	CServer& server = test.Add(Destination(1), "a, b\nc");
	server.SetDescription("text");
	server.SetDynIP("host.i2p");
	server.preference = CServer::PREFERENCE_LOW;
	server.failedCount = 2;
	// Doesn't fit into 16 bits, so a field that is too narrow would show.
	server.users = 70'000;
	server.softFiles = 9;
	server.udpFlags = 0x302;
	server.obfuscationPortTCP = 12'345;
	ASSERT_TRUE(test.servers.serverlist->SaveServerMet());

	CServerList list(test.servers, PathOf(test, ""));
	ASSERT_TRUE(list.LoadServerMet(CPath(PathOf(test, "server.met"))));
	const CServer& loaded = *list.GetServerByDest(server.GetDest());
	EXPECT_EQ(loaded.GetListName(), "a, b c");
	EXPECT_EQ(loaded.GetDescription(), "text");
	EXPECT_EQ(loaded.GetDynIP(), "host.i2p");
	// Nothing has set a version, so the list shows a word in its place.
	EXPECT_EQ(loaded.GetVersion(), "Unknown");
	EXPECT_EQ(loaded.preference, CServer::PREFERENCE_LOW);
	EXPECT_EQ(loaded.failedCount, 2U);
	EXPECT_EQ(loaded.users, 70'000U);
	EXPECT_EQ(loaded.softFiles, 9U);
	EXPECT_EQ(loaded.udpFlags, 0x302U);
	EXPECT_EQ(loaded.obfuscationPortTCP, 12'345);
}

TEST(ServerList, DoesntTellWhoPassesItsFileOn)
{
	TestServers test;
	CServer& server = test.Add(Destination(1), "server");
	ASSERT_TRUE(test.servers.serverlist->SaveServerMet());
	const std::string before = test.settings.Content("server.met");
	// The UDP key is bound to our own address and the time of the ping tells when we were active.
	// Neither may get into a file that users hand to others, so it must stay the same byte for
	// byte.
	server.SetServerKeyUDP(77, Destination(9)); // which is ours
	server.questions.pingSent = std::chrono::hours(50);
	ASSERT_TRUE(test.servers.serverlist->SaveServerMet());
	EXPECT_EQ(test.settings.Content("server.met"), before);
}

TEST(ServerList, ChangesAreSavedBeforeTheEndOfTheProgram)
{
	TestServers test;
	test.servers.serverlist->Init();
	// Saves only if something has changed since the last time, so an untouched list leaves no
	// file.
	test.servers.serverlist->SaveChanges();
	EXPECT_FALSE(fs::exists(test.settings.File("server.met"))) << "nothing has changed";
	test.Add(Destination(1), "a");
	test.servers.serverlist->SaveChanges();
	EXPECT_EQ(NamesAfterRestart(test), "a ");

	const std::string old = test.settings.Content("server.met");
	CServer& server = *test.servers.serverlist->GetServerByDest(Destination(1));
	// This is a plain field, so the list can't notice the assignment; the call below goes through
	// the list, and after it SaveChanges has to write.
	server.preference = CServer::PREFERENCE_LOW;
	test.servers.serverlist->SetStaticServer(server, false);
	test.servers.serverlist->SaveChanges();
	EXPECT_NE(test.settings.Content("server.met"), old);
}

TEST(ServerList, KnowsEachServerOnce)
{
	TestServers test;
	test.Add(Destination(1), "a");
	auto same = std::make_unique<CServer>(Destination(1));
	// The address decides, not the object: the second server is refused and the first one stays. A
	// null address is refused too, so the count remains 1.
	EXPECT_FALSE(test.servers.serverlist->AddServer(std::move(same), true));
	EXPECT_TRUE(test.log.Contains("Server not added: Server with matching IP:Port ["));
	EXPECT_FALSE(test.servers.serverlist->AddServer(std::make_unique<CServer>(CI2PAddress::null)));
	EXPECT_EQ(test.servers.serverlist->GetCount(), 1U);
}

TEST(ServerList, TheWayGoesByPreferenceAndSurvivesARemoval)
{
	TestServers test;
	CServerList& list = *test.servers.serverlist;
	test.Add(Destination(1), "low").preference = CServer::PREFERENCE_LOW;
	CServer& normal = test.Add(Destination(2), "normal");
	test.Add(Destination(3), "high").preference = CServer::PREFERENCE_HIGH;
	test.Add(Destination(4), "high2").preference = CServer::PREFERENCE_HIGH;
	// Sorts by preference and starts from the front; servers of equal preference keep the order in
	// which they were added, hence "high" before "high2".
	list.Rewind(true);
	EXPECT_EQ(test.Names(), "high high2 normal low ");
	EXPECT_EQ(list.GetNextServer(false)->GetListName(), "high");
	// Removes the very server that was handed out last. The position has to survive this, so that
	// the next call neither skips "high2" nor starts again.
	list.RemoveServer(*list.GetServerByDest(Destination(3)));
	EXPECT_EQ(list.GetNextServer(false)->GetListName(), "high2");
	normal.obfuscationPortTCP = 1;
	normal.tcpFlags = CServer::TCP_OBFUSCATION;
	EXPECT_EQ(list.GetNextServer(true), &normal);
	EXPECT_EQ(list.GetNextServer(true), nullptr);
}

TEST(ServerList, ADamagedFileIsReadAsFarAsPossibleAndKept)
{
	TestServers test;
	test.Add(Destination(1), "a");
	ASSERT_TRUE(test.servers.serverlist->SaveServerMet());
	test.Add(Destination(2), "b");
	// The second save turns the first file into the backup: server.met now holds "a" and "b", the
	// backup only "a".
	ASSERT_TRUE(test.servers.serverlist->SaveServerMet());
	const std::string whole = test.settings.Content("server.met");
	EXPECT_EQ(NamesAfterRestart(test), "a b ");

	// The cases are a cut last record, a count of 1 although two records follow, a wrong first
	// byte, an empty file and one full of zeros. In all of them "a" must come back, from the file
	// or from the backup.
	for (const auto& [damaged, names] : std::vector<std::pair<std::string, std::string>>{
	         {whole.substr(0, whole.size() - 3), "a "},
	         {"\xE0\x01" + whole.substr(2), "a "},
	         {"\x0F" + whole.substr(1), "a "},
	         {"", "a "},
	         {std::string(1000, '\0'), "a "},
	     }) {
		WriteWholeFile(test.settings.File("server.met"), damaged);
		CServerList list(test.servers, PathOf(test, ""));
		list.Init(); // "a" also stands in the backup
		EXPECT_EQ(list.GetCount(), 1U);
		ASSERT_TRUE(list.SaveServerMet());
		// The next save must not destroy what could not be read, so the damaged file is put aside
		// under another name, unchanged.
		EXPECT_EQ(test.settings.Content("server.met.damaged"), damaged);
		// Makes sure that the next round finds its own damaged file and not this one.
		fs::remove(test.settings.File("server.met.damaged"));
		EXPECT_EQ(NamesAfterRestart(test), names);
	}
}

TEST(ServerList, AFullDiskCostsNothing)
{
	TestServers test;
	test.Add(Destination(1), "a").isStatic = true;
	ASSERT_TRUE(test.servers.serverlist->SaveServerMet());
	// Goes into staticservers.dat at once, but not into server.met, which was saved before and
	// knows only "a".
	test.servers.serverlist->SetStaticServer(test.Add(Destination(2), "b"), true);
	{
		const FullDisk disk(100);
		// A failed save has to report it and leave the old file whole. Afterwards "a" comes from
		// server.met and "b" from the static servers; only "c", which never reached the disk, is
		// missing.
		EXPECT_FALSE(test.servers.serverlist->SaveServerMet());
		test.servers.serverlist->SetStaticServer(test.Add(Destination(3), "c"), true);
	}
	EXPECT_EQ(NamesAfterRestart(test), "a b ");
}

TEST(ServerList, AKillAtAnyMomentCostsNothing)
{
	TestServers test;
	for (uint8_t i = 1; i < 100; ++i) {
		test.Add(Destination(i), "server").isStatic = true;
	}
	// Only the workers save: a process that begins as a copy of this one has no thread that would do so.
	for (unsigned steps = 1; steps < 10; ++steps) {
		// Saves both files over and over until it is killed; each round of the outer loop lets it
		// get to a different step.
		KillAfter(steps, [&](const std::function<void()>& onStep) {
			for (;;) {
				test.servers.serverlist->SaveServerMet();
				test.servers.serverlist->SetStaticServer(
				    *test.servers.serverlist->CopySnapshot().front(), true);
				onStep();
			}
		});
		CServerList list(test.servers, PathOf(test, ""));
		// Whatever the moment, server.met has to be complete, with all 99 servers: a new file may
		// take the place of the old one only when it is finished.
		EXPECT_TRUE(list.LoadServerMet(CPath(PathOf(test, "server.met"))));
		EXPECT_EQ(list.GetCount(), 99U);
		fs::copy_file(test.settings.File("server.met"), test.settings.File("kept.met"),
		    fs::copy_options::overwrite_existing);
		// Without server.met, Init has to get all 99 from what else lies in the folder. The copy
		// is put back afterwards for the next round.
		fs::remove(test.settings.File("server.met"));
		CServerList staticServers(test.servers, PathOf(test, ""));
		staticServers.Init();
		EXPECT_EQ(staticServers.GetCount(), 99U);
		fs::rename(test.settings.File("kept.met"), test.settings.File("server.met"));
	}
}

TEST(ServerList, StaticServersKeepTheNameThatTheUserGaveThem)
{
	TestServers test;
	const std::string one = Destination(1).GetDestinationText();
	const std::string two = Destination(2).GetDestinationText();
	test.Add(Destination(1), "from server.met");
	ASSERT_TRUE(test.servers.serverlist->SaveServerMet());
	// Only the first two commas separate fields, so the first name is "a, b". The preference 7 is
	// out of range and becomes normal, and an empty name shows as the address. Lines whose address
	// can't be read are skipped, which leaves two servers.
	WriteWholeFile(test.settings.File("staticservers.dat"), "# comment\r\n" + one + ", 1 , a, b \n" +
	                                                            std::string(516, '!') + ",0,damaged\n\n" +
	                                                            two + ",7,\n/x,0,y\nq,0\n");
	CServerList list(test.servers, PathOf(test, ""));
	list.Init();
	ASSERT_EQ(list.GetCount(), 2U);
	CServer& first = *list.GetServerByDest(Destination(1));
	ServerDescription itself;
	// A server chooses its own texts. Written as it is, this name would add a line, and thus
	// another static server, to the file.
	itself.name = "evil\n" + two + ",0,another";
	first.SetTexts(itself);
	EXPECT_EQ(first.GetListName(), "a, b");
	EXPECT_EQ(first.preference, CServer::PREFERENCE_HIGH);
	CServer& second = *list.GetServerByDest(Destination(2));
	EXPECT_EQ(second.GetListName(), two);
	EXPECT_EQ(second.preference, CServer::PREFERENCE_NORMAL);

	second.SetTexts(itself); // the user has given it none
	list.SetStaticServer(second, true);
	// The line break has become a space, so the forged line stays part of the name. The unknown
	// preference is saved as 0, and the last line has no line break behind it.
	EXPECT_EQ(test.settings.Content("staticservers.dat"),
	    one + ",1,a, b\r\n" + two + ",0,evil " + two + ",0,another");
	list.RemoveServer(second);
	EXPECT_EQ(test.settings.Content("staticservers.dat"), one + ",1,a, b");
	list.SetStaticServer(*list.GetServerByDest(Destination(1)), false);
	EXPECT_EQ(test.settings.Content("staticservers.dat"), "");
}

TEST(ServerList, CountsWhatServersTell)
{
	TestServers test;
	CServer& working = test.Add(Destination(1));
	working.users = 300'000;
	working.files = 3'000'000;
	working.softFiles = 1001;
	working.maxUsers = 600'000;
	CServer& failed = test.Add(Destination(2));
	failed.users = 200'000;
	failed.files = 1'000'000;
	failed.softFiles = 1001;
	failed.failedCount = 1;
	// Users are counted on working servers only, but files on all: 3,000,000 + 1,000,000. The
	// occupation is 300,000 of 600,000 users, so 50 percent.
	const NetworkStatus status = test.servers.serverlist->GetStatus();
	EXPECT_EQ(status.failedServers, 1U);
	EXPECT_EQ(status.usersOnWorkingServers, 300'000U);
	EXPECT_EQ(status.totalFiles, 4'000'000U);
	EXPECT_EQ(status.serverOccupation, 50);
	test.servers.serverlist->OnCountsChanged();
	EXPECT_EQ(test.node.network.own.filesPerUser, 0U);
	// The two servers have 500,000 users together, for which no average is given. One more makes
	// 500,001, and the value is set.
	++failed.users;
	test.servers.serverlist->OnCountsChanged();
	EXPECT_EQ(test.node.network.own.filesPerUser, 57U);
}

TEST(ServerList, DamagedRecordsDoNoHarm)
{
	CServer server(Destination(1));
	server.SetListName("name");
	server.obfuscationPortUDP = 5;
	const std::vector<uint8_t> sample = Payload([&](CMemFile& out) { server.WriteTo(out); });
	ForEachMutation({sample}, [](std::span<const uint8_t> input) {
		CMemFile in(input);
		// Each changed record must either give a server with a name or end in one of these two
		// exceptions; anything else that is thrown fails the test.
		try {
			EXPECT_FALSE(CServer::ReadFrom(in)->GetListName().empty());
		} catch (const CInvalidPacket&) {
		} catch (const CSafeIOException&) {
		}
	});
}

TEST(ServerList, AForeignListChangesNoKnownServer)
{
	TestServers test;
	CServer& named = test.Add(Destination(1), "mine");
	named.SetDescription("good");
	named.failedCount = 3;
	test.Add(Destination(2), Destination(2).GetHashCodeText());
	test.Add(Destination(3), "");
	test.Add(Destination(4), "Server " + Destination(4).GetText()); // from a list without its name
	CMemFile content;
	// A list begins with this byte and the number of servers, followed by their records.
	content.WriteUInt8(0xE0);
	content.WriteUInt32(4);
	for (const uint8_t number : std::initializer_list<uint8_t>{1, 2, 3, 4}) {
		CServer server(Destination(number));
		server.SetListName("theirs");
		server.SetDescription("bad");
		server.WriteTo(content);
	}
	WriteWholeFile(test.settings.File("foreign.met"), std::string(AsCharacters(content.GetData())));
	EXPECT_TRUE(test.servers.serverlist->LoadServerMet(CPath(PathOf(test, "foreign.met"))));
	EXPECT_EQ(test.Names(), "mine theirs theirs theirs ") << "the others had no name";
	EXPECT_EQ(named.GetDescription(), "good");
	EXPECT_EQ(named.failedCount, 3U) << "the list may name it for ever";
}

TEST(ServerList, AHugeListFromTheWebLeavesRoomAndTime)
{
	constexpr uint32_t COUNT = 15'000;
	TestServers test;
	CMemFile content;
	content.WriteUInt8(0xE0);
	content.WriteUInt32(COUNT);
	for (uint32_t i = 1; i <= COUNT; ++i) {
		CI2PAddress::Raw destination{};
		destination[0] = 1; // the first four bytes are free to be forged
		// Two bytes are enough for numbers up to 15,000, which is 0x3A98. The first four bytes are
		// the same for all, so a lookup that relied on them would have to compare each server with
		// all the others.
		destination[4] = static_cast<uint8_t>(i);
		destination[5] = static_cast<uint8_t>(i >> 8);
		CServer(CI2PAddress::FromBinary(destination)).WriteTo(content);
	}
	WriteWholeFile(test.settings.File("huge.met"), std::string(AsCharacters(content.GetData())));
	CServerList& list = *test.servers.serverlist;
	// Measures the time that this thread has worked, so a busy machine doesn't spoil the result.
	const std::chrono::microseconds start = platform::ThreadTime();
	EXPECT_TRUE(list.LoadServerMet(CPath(PathOf(test, "huge.met"))));
	EXPECT_LT(platform::ThreadTime() - start, std::chrono::seconds(1));
	// The other 13,000 servers of the file are dropped. The limit holds for lists only: a single
	// server can still be added below.
	EXPECT_EQ(list.GetCount(), 2000U);
	CI2PAddress::Raw wanted{};
	wanted[2] = 1;
	EXPECT_TRUE(list.AddServer(std::make_unique<CServer>(CI2PAddress::FromBinary(wanted)), true));
}
