/*
 * Checks how a remote control lists the shared files, reloads the shared folders and sets the
 * priority, comment and rating of a file. Two known files with the hashes 1 and 2 are shared
 * before each test. The daemon's list works on these same objects, so a test sends a command and
 * then reads the effect directly from them. Some tests also look into the settings to see that a
 * change is stored.
 */
#include "LoggedInClient.h"
#include "daemon/files/KnownFiles.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "data/BitVector.h"

namespace {

class SharedFileRequests : public LoggedInClient {
protected:
	SharedFileRequests()
	{
		for (CKnownFile* const file : {&first, &second}) {
			server.transfers.sharedfiles->SafeAddKnownFile(*file);
		}
	}
	CECPacket List(ECDetailLevel level) { return Ask(EC_OP_GET_SHARED_FILES, Detail(level)); }
	// Sends a file that isn't shared, hash 9, ahead of the wanted one. The command must skip it
	// and still reach the file behind it.
	void SetPriority(const CMD4Hash& hash, uint32_t priority)
	{
		CECTag file(EC_TAG_PARTFILE, hash);
		file.AddTag(CECTag(EC_TAG_PARTFILE_PRIO, priority));
		EXPECT_EQ(
		    Ask(EC_OP_SHARED_SET_PRIO, CECTag(EC_TAG_PARTFILE, HashOf(9)), file).GetOpCode(), EC_OP_NOOP);
	}

	CKnownFile first{SmallFile("a", 1)};
	CKnownFile second{SmallFile("b", 2)};
};

} // namespace

TEST_F(SharedFileRequests, TheListHasAllFilesOrThoseThatAreNamed)
{
	EXPECT_EQ(List(EC_DETAIL_FULL).GetChildren().size(), 2U);
	const CECPacket one = Ask(EC_OP_GET_SHARED_FILES, CECTag(EC_TAG_KNOWNFILE, second.GetECID()));
	ASSERT_EQ(one.GetChildren().size(), 1U);
	EXPECT_EQ(one.GetChildren()[0].GetTagByNameSafe(EC_TAG_PARTFILE_NAME).GetStringData(), "b");
	// An ID that fits no file gives an empty list, not the whole one.
	EXPECT_TRUE(Ask(EC_OP_GET_SHARED_FILES, CECTag(EC_TAG_KNOWNFILE, 0U)).GetChildren().empty());
	EXPECT_EQ(List(EC_DETAIL_INC_UPDATE).GetOpCode(), EC_OP_FAILED);
}

TEST_F(SharedFileRequests, AReloadFindsTheFoldersThatSomebodyHasWrittenIntoTheList)
{
	const TempDir folder;
	// The list is changed on disk behind the daemon's back, so the folder can only be found if the
	// reload reads the file again.
	WriteWholeFile(server.settings.File("shareddir.dat"), folder.Path().string() + "\n");
	EXPECT_EQ(Ask(EC_OP_RELOAD_SHARED_FILES).GetOpCode(), EC_OP_NOOP);
	ASSERT_EQ(server.settings.Prefs().GetSharedFolders().size(), 1U);
	EXPECT_EQ(server.settings.Prefs().GetSharedFolders().front().GetNative(), folder.Path());
}

TEST_F(SharedFileRequests, PartsAreToldInFullUnlessOnlyChangesAreWanted)
{
	const BitVector parts(1, true);
	first.UpdateUploadPartCounts(parts, true);
	// The order matters: the first update tells the parts, the second has no change to tell, and
	// full lists repeat them each time.
	for (const auto& [level, isTold] : std::vector<std::pair<ECDetailLevel, bool>>{{EC_DETAIL_UPDATE, true},
	         {EC_DETAIL_UPDATE, false}, {EC_DETAIL_FULL, true}, {EC_DETAIL_FULL, true}}) {
		const CECPacket list = List(level);
		EXPECT_EQ(list.GetChildren().at(0).GetTagByName(EC_TAG_PARTFILE_PART_STATUS) != nullptr, isTold);
	}
}

TEST_F(SharedFileRequests, AnyUploadPriorityCanBeChosen)
{
	for (const uint32_t priority : {0U, 4U, 6U}) {
		SetPriority(HashOf(1), priority);
		EXPECT_EQ(first.GetUpPriority(), priority);
	}
	// 5 stands for automatic, so the file gets a computed priority instead of the number 5.
	SetPriority(HashOf(1), 5);
	EXPECT_TRUE(first.IsAutoUpPriority());
	EXPECT_EQ(first.GetUpPriority(), PRIORITY_HIGH); // nobody waits for it
	// 7 leaves the automatic priority on, while 1 below is a fixed one and ends it.
	SetPriority(HashOf(1), 7);
	EXPECT_TRUE(first.IsAutoUpPriority());
	SetPriority(HashOf(1), 1);
	EXPECT_FALSE(first.IsAutoUpPriority());
	// The file may be saved later than the command is answered, so the loop has to run until there
	// is something in it.
	EXPECT_TRUE(server.loop.RunUntil([&] { return !server.settings.Content("known.met").empty(); }));
}

TEST_F(SharedFileRequests, AnOpinionIsTakenFromBothPlaces)
{
	const CECTag comment(EC_TAG_KNOWNFILE_COMMENT, "good");
	const CECTag rating(EC_TAG_KNOWNFILE_RATING, 5U);
	// Here the comment and rating stand beside the file's tag. For the second file they are inside
	// it, and both forms must work.
	Ask(EC_OP_SHARED_SET_COMMENT_RATING, CECTag(EC_TAG_KNOWNFILE, HashOf(1)), comment, rating);
	CECTag file(EC_TAG_KNOWNFILE, HashOf(2));
	file.AddTag(CECTag(comment));
	file.AddTag(CECTag(rating));
	Ask(EC_OP_SHARED_SET_COMMENT_RATING, file);
	for (const CKnownFile* const shared : {&first, &second}) {
		EXPECT_EQ(shared->GetFileComment(), "good");
		EXPECT_EQ(shared->GetFileRating(), 5);
	}
	EXPECT_NE(server.settings.Content("orvex.conf").find("Comment=good\n"), std::string::npos);
	// Without a comment and a rating the command clears both.
	Ask(EC_OP_SHARED_SET_COMMENT_RATING, CECTag(EC_TAG_KNOWNFILE, HashOf(1)));
	EXPECT_EQ(first.GetFileComment(), "");
	EXPECT_EQ(first.GetFileRating(), 0);
	EXPECT_EQ(TextOf(Ask(EC_OP_SHARED_SET_COMMENT_RATING)), "File not found.");
}
