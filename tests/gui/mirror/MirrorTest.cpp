/*
 * Checks how the mirror follows the daemon: what an answer adds, changes or removes, when the next
 * request goes out, and what observers are told. The fixture is an observer itself and collects
 * every notification, so a test can look at the last one after each answer. Requests wait in the
 * fake core, and since answering one that was never sent throws, many tests also prove in passing
 * that the mirror has asked.
 */
#include "gui/mirror/Mirror.h"

#include <gtest/gtest.h>

#include "gui/mirror/WindowTest.h"
#include "libs/ec/cpp/RLE.h"
#include "support/CapturedLog.h"

namespace {

// The kind of the tag decides whether a file is a download or only shared; the name is in the same
// tag for both.
CECTag Download(uint32_t id, const char* name)
{
	return WithChildren(CECTag(EC_TAG_PARTFILE, id), {CECTag(EC_TAG_PARTFILE_NAME, name)});
}

CECTag SharedFile(uint32_t id, const char* name)
{
	return WithChildren(CECTag(EC_TAG_KNOWNFILE, id), {CECTag(EC_TAG_PARTFILE_NAME, name)});
}

/// A destination that nobody can use, since its certificate is of a kind of its own.
CECTag BadDestination(uint16_t name)
{
	std::vector<uint8_t> bytes(CI2PAddress::RAW_SIZE, 0xFF);
	return CECTag::Received(name, EC_TAGTYPE_I2PADDRESS, bytes, {});
}

class MirrorTest : public WindowTest, private CObserver<MirrorChanges> {
protected:
	MirrorTest() { mirror.AddObserver(this); }

	std::vector<MirrorChanges> told;

private:
	void ReceiveNotification(CObservable<MirrorChanges>*, const MirrorChanges& changes) override
	{
		// Kept as a copy, so that earlier notifications can still be compared after later ones.
		told.push_back(changes);
	}
};

TEST_F(MirrorTest, FilesAppearAndVanishAsTheDaemonNamesThem)
{
	Tell({Download(1, "a"), Download(2, "b"), SharedFile(3, "c")});
	EXPECT_EQ(mirror.knownfiles.FindDownload(1)->name, "a");
	EXPECT_EQ(mirror.knownfiles.FindDownload(3), nullptr);
	// This is a full list. The bare number keeps file 1 as it is, and file 3 is gone because it is
	// not named. Observers hear of 2 and 3 but not of 1, where nothing has changed.
	Tell({CECTag(EC_TAG_PARTFILE, 1U), Download(2, "B")});
	EXPECT_EQ(mirror.knownfiles.GetCount(), 2U);
	EXPECT_EQ(mirror.knownfiles.Find(2)->name, "B");
	EXPECT_EQ(told.back().files, MirrorChanges::Ids({2, 3}));
}

TEST_F(MirrorTest, AnAnswerWithOnlyNewsNamesThoseWhoAreGone)
{
	// Two numbers of four bytes each, the highest byte first: 3 and 7. With this tag an answer
	// holds only news, so file 1 stays although it is not named. There is no file 7, and nobody is
	// told of it.
	const CECTag gone(EC_TAG_GONE, std::vector<uint8_t>{0, 0, 0, 3, 0, 0, 0, 7});
	Tell({Download(1, "a"), Download(2, "b"), SharedFile(3, "c")});
	Tell({Download(2, "B"), gone});
	EXPECT_EQ(mirror.knownfiles.GetCount(), 2U);
	EXPECT_EQ(mirror.knownfiles.Find(2)->name, "B");
	EXPECT_EQ(told.back().files, MirrorChanges::Ids({2, 3}));
}

TEST_F(MirrorTest, ARefusalLeavesAllFilesAndReachesTheUser)
{
	const CapturedLog log;
	Tell({Download(1, "a")});
	mirror.RequestUpdate();
	core.Refuse(EC_OP_GET_UPDATE, "not now");
	EXPECT_EQ(mirror.knownfiles.GetCount(), 1U);
	EXPECT_TRUE(log.Contains("not now"));
	// An empty answer is a full list without files, unlike the refusal before it.
	Tell({});
	EXPECT_EQ(mirror.knownfiles.GetCount(), 0U);
}

TEST_F(MirrorTest, AfterARefusalTheDaemonCodesWhatIsMissingAnew)
{
	const auto tellAll = [this] {
		// A new coder for each call, as the daemon starts from nothing after a refusal. If the
		// mirror still decoded on top of the old state, the gap from 100 to 199 would come out
		// wrong.
		const RLE_Data::Coded gaps = RLE_Data().Encode(std::vector<uint64_t>{100, 199});
		Tell({WithChildren(CECTag(EC_TAG_PARTFILE, 1U),
		    {CECTag(EC_TAG_PARTFILE_SIZE_FULL, 1000U),
		        CECTag(EC_TAG_PARTFILE_GAP_STATUS, std::span<const uint8_t>(gaps.bytes))})});
	};
	const auto refuse = [this] {
		mirror.RequestUpdate();
		core.Refuse(EC_OP_GET_UPDATE, "too long");
	};
	tellAll();
	refuse();
	tellAll();
	EXPECT_TRUE(mirror.knownfiles.FindDownload(1)->gaps.IsComplete(0, 99));
	EXPECT_FALSE(mirror.knownfiles.FindDownload(1)->gaps.IsComplete(100, 199));
	refuse();
	// The empty list of those who are gone marks the answer as news only, so the size from before
	// is still valid.
	Tell({Download(1, "a"), CECTag(EC_TAG_GONE, std::vector<uint8_t>())});
	EXPECT_EQ(mirror.knownfiles.Find(1)->size, 1000U) << "only news: the rest still holds";
}

TEST_F(MirrorTest, OneBadTagCostsItsObjectOnly)
{
	// No file can be that large, so the size stays 0. File 2 and the client that follow in the
	// same answer are still read, and the client even keeps what stands behind its bad
	// destination.
	CECTag huge = Download(1, "a");
	huge.AddTag(CECTag(EC_TAG_PARTFILE_SIZE_FULL, UINT64_MAX));
	CECTag clients = CECEmptyTag(EC_TAG_CLIENT);
	clients.AddTag(WithChildren(CECTag(EC_TAG_CLIENT, 7U),
	    {BadDestination(EC_TAG_CLIENT_USER_DEST), CECTag(EC_TAG_CLIENT_OS_INFO, "Linux")}));
	Tell({std::move(huge), Download(2, "b"), std::move(clients)});
	EXPECT_EQ(mirror.knownfiles.Find(1)->size, 0U);
	EXPECT_EQ(mirror.knownfiles.Find(2)->name, "b");
	EXPECT_EQ(mirror.clientlist.Find(7)->osInfo, "Linux");
}

TEST_F(MirrorTest, NewObjectsComeInPortionsWithoutAPauseBetweenThem)
{
	std::vector<CECTag> files;
	for (uint32_t id = 1; id <= 1000; ++id) {
		files.push_back(SharedFile(id, "a"));
	}
	Tell(files);
	// The answer was full of new files, so the next portion is asked for at once. The second
	// answer repeats the same files and brings nothing new, which ends the series.
	EXPECT_EQ(core.GetWaiting(), std::vector<uint8_t>({EC_OP_GET_UPDATE}));
	core.Answer(EC_OP_GET_UPDATE, Files(files));
	EXPECT_TRUE(core.GetWaiting().empty());
}

TEST_F(MirrorTest, AnAnsweredCommandShowsItsEffectAtOnce)
{
	mirror.RequestUpdate();
	mirror.RequestUpdate();
	// A second request while one is under way adds nothing to the queue.
	EXPECT_EQ(core.GetWaiting().size(), 1U);
	core.Answer(EC_OP_GET_UPDATE, Files({}));
	mirror.sharedfiles.Reload();
	core.Answer(EC_OP_RELOAD_SHARED_FILES, CECPacket(EC_OP_NOOP));
	EXPECT_EQ(core.GetWaiting(), std::vector<uint8_t>({EC_OP_GET_UPDATE, EC_OP_GET_STATISTICS}));
}

TEST_F(MirrorTest, WhatAnotherRemoteControlHasChangedIsAskedForOnce)
{
	// The daemon sends two counters, and one that has changed means that somebody has changed the
	// settings or the categories.
	const auto tell = [this](uint32_t settings, uint32_t categories) {
		TellStatistics(
		    {CECTag(EC_TAG_SETTINGS_NUMBER, settings), CECTag(EC_TAG_CATEGORIES_NUMBER, categories)});
	};
	constexpr uint32_t CATEGORIES = 1;
	constexpr uint32_t SETTINGS = 0x7BFE;
	uint32_t settings = 0;
	uint32_t categories = 0;
	// The rounds raise the settings, then the categories, then both, so the counters go from 1 and
	// 0 to 1 and 1 and at last to 2 and 2. The question must name just the group that has changed.
	for (const uint32_t wanted : {SETTINGS, CATEGORIES, SETTINGS | CATEGORIES}) {
		settings += (wanted & SETTINGS) != 0 ? 1 : 0;
		categories += (wanted & CATEGORIES) != 0 ? 1 : 0;
		tell(settings, categories);
		const CECPacket question =
		    core.Answer(EC_OP_GET_PREFERENCES, CECPacket(EC_OP_NOOP)); // none this time
		EXPECT_EQ(question.GetTagByNameSafe(EC_TAG_SELECT_PREFS).GetInt(), wanted);
		// The same numbers again must not lead to another question, even though the answer has
		// brought no preferences.
		tell(settings, categories);
		EXPECT_TRUE(core.GetWaiting().empty());
	}
}

TEST_F(MirrorTest, AfterABreakItKnowsAllAnewButShowsNoLogLineTwice)
{
	const auto log = [](std::vector<const char*> lines) {
		CECTag list = CECEmptyTag(EC_TAG_STATS_LOG_LINES);
		for (const char* const line : lines) {
			list.AddTag(CECTag(EC_TAG_STRING, line));
		}
		return CECPacket(EC_OP_STATISTICS, {std::move(list)});
	};
	mirror.RequestStatistics();
	core.Answer(EC_OP_GET_STATISTICS, log({" a\n", " b\n", " b\n"}));
	Tell({Download(1, "a"), Download(2, "b")});

	mirror.OnConnectionBroken();
	EXPECT_TRUE(told.back().daemon);
	mirror.OnConnectionBack(false);
	// The daemon sends its whole log again. The known lines a, b, b are found in it, with the
	// double one counted twice; what stands before them is old, and only "!b" after them is news.
	core.Answer(EC_OP_GET_STATISTICS, log({" older\n", " a\n", " b\n", " b\n", "!b\n"}));
	EXPECT_EQ(told.back().log, std::vector<wxString>({"!b\n"}));
	// The numbers run from 3 to 102. Files 1 and 2 are missing, but nothing may be removed before
	// the last portion has come.
	std::vector<CECTag> files(100, Download(3, "c")); // so many that more will come
	for (uint32_t i = 0; i < files.size(); ++i) {
		files[i] = Download(3 + i, "c");
	}
	core.Answer(EC_OP_GET_UPDATE, Files(files));
	EXPECT_NE(mirror.knownfiles.Find(1), nullptr) << "it may stand in the next portion";
	// The last portion names file 2 and not file 1, so 1 goes now. The 100 files from before and
	// file 2 make 101.
	core.Answer(EC_OP_GET_UPDATE, Files({Download(2, "B"), CECTag(EC_TAG_GONE, std::vector<uint8_t>())}));
	EXPECT_EQ(mirror.knownfiles.FindDownload(1), nullptr);
	EXPECT_EQ(mirror.knownfiles.Find(2)->name, "B");
	EXPECT_EQ(mirror.knownfiles.GetCount(), 101U);

	mirror.OnConnectionBack(true);
	EXPECT_EQ(mirror.knownfiles.GetCount(), 0U) << "the same ids are other files now";
	const std::string link(60'000, 'x');
	// After a new start of the daemon no line counts as known, so both are told, the long one cut.
	core.Answer(EC_OP_GET_STATISTICS, log({" c\n", link.c_str()}));
	ASSERT_EQ(told.back().log.size(), 2U);
	EXPECT_EQ(told.back().log.front(), " c\n");
	EXPECT_LT(told.back().log.back().length(), 3000U) << "too long for the toolkit";
}

TEST_F(MirrorTest, WhatIsNotDoneIsNamed)
{
	const CapturedLog log;
	Tell({WithChildren(CECTag(EC_TAG_PARTFILE, 1U),
	    {CECTag(EC_TAG_PARTFILE_NAME, "film.avi"), CECTag(EC_TAG_PARTFILE_HASH, CMD4Hash())})});
	core.isConnected = false;
	// An update repeats itself, so its failure stays silent. The command further down is lost for
	// good, and the log names it together with its file.
	mirror.RequestUpdate();
	core.Refuse(EC_OP_GET_UPDATE, "broken");
	EXPECT_TRUE(log.Lines().empty()) << "it asks again by itself";
	EXPECT_FALSE(mirror.HasLostCommand());
	mirror.downloadqueue.SendFileCommand(*mirror.knownfiles.FindDownload(1), EC_OP_PARTFILE_PAUSE);
	core.Refuse(EC_OP_PARTFILE_PAUSE, "broken");
	EXPECT_TRUE(log.Contains("broken (Pause: film.avi)"));
	EXPECT_TRUE(mirror.HasLostCommand());
}

TEST_F(MirrorTest, FriendsFindTheirPeerWhenTheDaemonHasToldOfHim)
{
	const auto friends = [](uint32_t client) {
		return WithChildren(CECEmptyTag(EC_TAG_FRIEND),
		    {WithChildren(CECTag(EC_TAG_FRIEND, 5U), {CECTag(EC_TAG_FRIEND_CLIENT, client)})});
	};
	// The client number 0 stands for no client, so it must not find this friend.
	Tell({friends(0)});
	EXPECT_EQ(mirror.friendlist.FindByClient(0), nullptr);
	Tell({WithChildren(CECEmptyTag(EC_TAG_CLIENT), {CECTag(EC_TAG_CLIENT, 7U)}), friends(7)});
	EXPECT_EQ(mirror.friendlist.FindByClient(7), mirror.friendlist.Find(5));
}

TEST_F(MirrorTest, ALongLogIsReadAtOnceAndToldLineByLine)
{
	const auto statistics = [](std::size_t lines, const char* line) {
		CECPacket answer(EC_OP_STATISTICS);
		answer.AddTag(WithChildren(
		    CECEmptyTag(EC_TAG_STATS_LOG_LINES), std::vector<CECTag>(lines, CECTag(EC_TAG_STRING, line))));
		return answer;
	};
	mirror.RequestStatistics();
	// The first answer leads straight to another request, or the next line would throw. The short
	// answer after it ends the reading.
	core.Answer(EC_OP_GET_STATISTICS, statistics(200, " old\n"));
	core.Answer(EC_OP_GET_STATISTICS, statistics(2, "!new\n"));
	EXPECT_TRUE(core.GetWaiting().empty());
	EXPECT_EQ(told.front().log.size(), 200U);
	EXPECT_EQ(told.back().log, std::vector<wxString>({"!new\n", "!new\n"}));
}

TEST_F(MirrorTest, AConnectionStateTellsOurNetworks)
{
	const auto tell = [&](unsigned bits, std::vector<CECTag> details) {
		TellStatistics({WithChildren(CECTag(EC_TAG_CONNSTATE, bits), std::move(details))});
	};
	// A reference to the state in the mirror, so it shows each new answer without being fetched
	// again.
	const ConnectionState& state = mirror.serverconnect.GetState();
	tell(EC_STATE_I2P_READY | EC_STATE_ED2K_CONNECTED,
	    {CECTag(EC_TAG_SERVER, 9U), CECTag(EC_TAG_ED2K_ID, 77U)});
	EXPECT_TRUE(state.isED2KConnected && !state.isKadRunning);
	EXPECT_EQ(state.currentServer, 9U);
	EXPECT_EQ(state.clientId, 77U);
	EXPECT_TRUE(told.back().connection);

	// EC_NO_ID_YET becomes 0, and so does the server that this answer does not name: nothing of
	// the earlier connection may remain.
	tell(EC_STATE_I2P_READY | EC_STATE_ED2K_CONNECTING, {CECTag(EC_TAG_ED2K_ID, EC_NO_ID_YET)});
	EXPECT_TRUE(state.isED2KConnecting);
	EXPECT_EQ(state.clientId, 0U);
	EXPECT_EQ(state.currentServer, 0U);
}

} // namespace
