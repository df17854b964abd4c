/*
 * Checks what each command of the mirror puts on the wire and what the user hears when the daemon
 * says no. A command goes into a fake core, which keeps the request; refusing it returns that same
 * request, so one call both yields the tags to compare and sets off the handling of the failure.
 * The tags are compared as the short text that Describe makes of them.
 */
#include <gtest/gtest.h>

#include "DescribedTags.h"
#include "FakeCore.h"
#include "gui/mirror/Mirror.h"
#include "support/CapturedLog.h"

namespace {

// The last three bytes are an I2P certificate of type 0 and length 0. The others are 1, and three
// such bytes are "AQEB" in base64, which is how this destination appears in the expected texts.
CI2PAddress Destination()
{
	std::vector<uint8_t> bytes(CI2PAddress::RAW_SIZE, 1);
	std::fill(bytes.end() - 3, bytes.end(), 0);
	return CI2PAddress::FromBinary(std::span<const uint8_t, CI2PAddress::RAW_SIZE>(bytes));
}

// Each object has a number of its own, so an expected text shows which of them a command has
// named. The hash begins with AB 00, hence "AB00" where a file is named by its hash.
struct Objects {
	Objects()
	{
		file.id = 3;
		file.hash[0] = 0xAB;
		file.downPriority = PRIORITY_LOW;
		server.id = 4;
		server.dest = Destination();
		peer.id = 5;
		friendEntry.id = 6;
	}

	CPartFile file;
	CServer server;
	CUpDownClient peer;
	CFriend friendEntry;
};

TEST(Commands, SayWhatTheDaemonShallDo)
{
	const Objects on;
	const auto ignore = [](const wxString& /*refusal*/) {};
	// The opcodes and tag names are written as plain numbers, so the test also fails when a
	// constant of the protocol changes its value. A server is named by its destination to connect
	// or to remove it, but by its number, in the same tag 0500, to change its settings.
	struct Case {
		std::function<void(CMirror&)> command;
		uint8_t opcode;
		std::string tags;
	};
	for (const auto& [command, opcode, tags] :
	    std::vector<Case>{
	        {[&](auto& m) { m.downloadqueue.AddLink("ed2k://x", 2); }, 0x09, "0000='ed2k://x'{030f=2}"},
	        {[&](auto& m) { m.downloadqueue.SendFileCommand(on.file, EC_OP_PARTFILE_PAUSE); }, 0x19,
	            "0300=AB00"},
	        {[&](auto& m) { m.downloadqueue.SetFilePrio(on.file, PRIORITY_HIGH); }, 0x1C,
	            "0300=AB00{0309=2}"},
	        {[&](auto& m) { m.downloadqueue.SetCatForFile(on.file, 1); }, 0x1E, "0300=AB00{030f=1}"},
	        {[&](auto& m) {
		         // Each number becomes a tag of its own, all with the same name and in the given
		         // order.
		         m.downloadqueue.ClearCompletedDownloads({7, 9});
	         },
	            0x53, "000f=7 000f=9"},
	        {[&](auto& m) { m.downloadqueue.SwapToAnotherFile(on.peer, on.file); }, 0x54, "0600=5 0300=AB00"},
	        {[&](auto& m) { m.sharedfiles.SetFilePrio(on.file, PRIORITY_AUTO); }, 0x11, "0300=AB00{0309=5}"},
	        {[&](auto& m) { m.sharedfiles.SetCommentAndRating(on.file, "ok", 4); }, 0x55,
	            "0400=AB00 040e='ok' 040f=4"},
	        {[&](auto& m) { m.sharedfiles.RenameFile(on.file, "b"); }, 0x25, "0400=AB00 0301='b'"},
	        {[&](auto& m) { m.sharedfiles.Reload(); }, 0x23, ""},
	        {[&](auto& m) { m.serverlist.AddServer("x.i2p", ""); }, 0x31, "0503='x.i2p' 0501=''"},
	        {[&](auto& m) { m.serverlist.RemoveServer(on.server); }, 0x30, "0500=AQEB"},
	        {[&](auto& m) { m.serverlist.SetServerPrio(on.server, CServer::HIGH); }, 0x56, "0500=4 0508=1"},
	        {[&](auto& m) { m.serverlist.SetStaticServer(on.server, false); }, 0x56, "0500=4 050a=0"},
	        {[&](auto& m) { m.serverlist.UpdateServerMetFromURL("u"); }, 0x32, "170c='u'"},
	        {[&](auto& m) { m.serverconnect.ConnectToServer(on.server); }, 0x2F, "0500=AQEB"},
	        {[&](auto& m) { m.serverconnect.DisconnectED2K(); }, 0x2E, ""},
	        {[&](auto& m) { m.serverconnect.Disconnect(); }, 0x59, ""},
	        {[&](auto& m) { m.serverconnect.Reconnect(); }, 0x5A, ""},
	        {[&](auto& m) { m.friendlist.AddFriend(CMD4Hash(), Destination(), "Ann"); }, 0x57,
	            "0806={0802=0000 0803=AQEB 0801='Ann'}"},
	        {[&](auto& m) { m.friendlist.AddFriend(on.peer); }, 0x57, "0806={0600=5}"},
	        {[&](auto& m) { m.friendlist.RemoveFriend(on.friendEntry); }, 0x57, "0807={0800=6}"},
	        {[&](auto& m) { m.friendlist.SetFriendSlot(on.friendEntry, true); }, 0x57, "0808=1{0800=6}"},
	        {[&](auto& m) { m.kademlia.StartKad(); }, 0x48, ""},
	        {[&](auto& m) { m.kademlia.StopKad(); }, 0x49, ""},
	        {[&](auto& m) { m.kademlia.BootstrapKad(Destination()); }, 0x4E, "0008=AQEB"},
	        {[&](auto& m) { m.kademlia.UpdateNodesFromURL("u"); }, 0x4D, "1e01='u'"},
	        {[&](auto& m) { m.ipfilter.Update("u"); }, 0x51, "0000='u'"},
	        {[&](auto& m) { m.ipfilter.Reload(); }, 0x2B, ""},
	        {[&](auto& m) { m.ResetLog(); }, 0x3B, ""},
	        {[&](auto& m) {
		         // The lower limit of 5 is sent as 0703. No upper limit is set and none is sent,
		         // while the empty text in 0705 goes along.
		         m.searchlist.StartNewSearch(1, KadSearch, {.text = "a b", .minSize = 5}, ignore);
	         },
	            0x26, "0701=2{0702='a b' 0705='' 0703=5}"},
	    }) {
		// A new core and mirror for each command, so that exactly one opcode can be waiting.
		FakeCore core;
		CMirror mirror(core);
		command(mirror);
		// This has to end the test when it fails, since Refuse throws if no request with this
		// opcode waits.
		ASSERT_EQ(core.GetWaiting(), std::vector<uint8_t>({opcode})) << tags;
		const CapturedLog log;
		core.isConnected = false; // then the user is told which command has failed
		EXPECT_EQ(Describe(core.Refuse(opcode, "no").GetChildren()), tags);
		EXPECT_FALSE(log.Contains("A command")) << "no name in CommandText.cpp for " << tags;
		// The refusal of a search goes to the callback that the caller has given, and that of a
		// link waits for the log of the daemon, so neither is in our log at this point.
		const bool isExplainedElsewhere = opcode == EC_OP_SEARCH_START || opcode == EC_OP_ADD_LINK;
		EXPECT_TRUE(isExplainedElsewhere || log.Contains("no")) << tags;
	}
}

TEST(Commands, WithoutADestinationOrAnAddressNothingIsSent)
{
	FakeCore core;
	CMirror mirror(core);
	const CapturedLog log;
	const CServer server;
	// The server has no destination and both URLs are empty. Each of the four calls must leave one
	// line in the log instead of a request.
	mirror.serverconnect.ConnectToServer(server);
	mirror.serverlist.RemoveServer(server);
	mirror.serverlist.UpdateServerMetFromURL("");
	mirror.kademlia.UpdateNodesFromURL("");
	EXPECT_TRUE(core.GetWaiting().empty());
	EXPECT_EQ(log.Lines().size(), 4U);
}

TEST(Commands, ConnectJoinsTheNetworksAlsoWhileI2PIsMissing)
{
	FakeCore core;
	CMirror mirror(core);
	mirror.serverconnect.Connect();
	// While I2P is not ready, its own request goes ahead of the one for the networks. Nobody
	// answers, so the second list below still begins with these two and has only one more.
	EXPECT_EQ(core.GetWaiting(), std::vector<uint8_t>({EC_OP_I2P_CONNECT, EC_OP_CONNECT}));
	mirror.serverconnect.TakeState(CECTag(EC_TAG_CONNSTATE, uint32_t{EC_STATE_I2P_READY}));
	mirror.serverconnect.Connect();
	EXPECT_EQ(core.GetWaiting(), std::vector<uint8_t>({EC_OP_I2P_CONNECT, EC_OP_CONNECT, EC_OP_CONNECT}));
}

TEST(Commands, ARefusedLinkIsExplainedOnce)
{
	FakeCore core;
	CMirror mirror(core);
	const CapturedLog ownLog;
	// After a refusal the mirror asks for the statistics, to see whether the log of the daemon
	// gives the reason; without that request the second answer here would throw.
	const auto add = [&](const char* const link, std::initializer_list<const char*> daemonLog) {
		mirror.downloadqueue.AddLink(link);
		core.Refuse(EC_OP_ADD_LINK, "Invalid link.");
		CECTag lines = CECEmptyTag(EC_TAG_STATS_LOG_LINES);
		for (const char* const line : daemonLog) {
			lines.AddTag(CECTag(EC_TAG_STRING, line));
		}
		core.Answer(EC_OP_GET_STATISTICS, {EC_OP_STATISTICS, {std::move(lines)}});
	};
	add("ed2k://x", {"!2027-01-01 12:00:00: Adding 'ed2k://x'\n", "!2027-01-01 12:00:00: You have it\n"});
	add("http://x",
	    {"!2027-01-01 12:00:00: Adding 'http://x'\n", "!2027-01-01 12:00:00: Unknown: http://x\n"});
	EXPECT_TRUE(ownLog.Lines().empty());
	// The line about adding the link does not explain anything, and the next one is an ordinary
	// line without "!". So the text of the refusal itself must reach the user, unlike in the two
	// cases before.
	add("ed2k://y", {"!2027-01-01 12:00:00: Adding 'ed2k://y'\n", " 2027-01-01 12:00:00: else\n"});
	EXPECT_EQ(ownLog.Lines(), std::vector<std::string>{"Invalid link."});
}

TEST(Commands, AResultOfAnOlderSearchIsDownloadedByItsLink)
{
	FakeCore core;
	CMirror mirror(core);
	CSearchFile result;
	result.name = "a.avi";
	result.size = 5;
	// Search 1 is not the current one, so the request carries a link made of name, size and hash,
	// and category 2 below it.
	mirror.downloadqueue.AddSearchResult(1, result, 2);
	EXPECT_EQ(Describe(core.Refuse(EC_OP_ADD_LINK, "no").GetChildren()),
	    "0000='ed2k://|file|a.avi|5|00000000000000000000000000000000|/'{030f=2}");
}

TEST(Commands, OneOfSeveralNamesOfAResultIsTheNameOfItsDownload)
{
	FakeCore core;
	CMirror mirror(core);
	CSearchFile result;
	result.name = "other.avi";
	result.size = 5;
	// With a parent the result goes by link even though it belongs to the current search, so that
	// the download gets this very name.
	result.parent = 7;
	mirror.downloadqueue.AddSearchResult(mirror.searchlist.GetCurrentSearch(), result);
	EXPECT_EQ(Describe(core.Refuse(EC_OP_ADD_LINK, "no").GetChildren()),
	    "0000='ed2k://|file|other.avi|5|00000000000000000000000000000000|/'{030f=0}");
}

} // namespace
