/*
 * Feeds the list of known files with updates as the daemon sends them and checks what it keeps,
 * replaces and computes. Most tests tell of one download, often twice, because an update holds
 * only what has changed and the rest must survive. The fixture keeps the coders between the calls,
 * as the other end of a connection would.
 */
#include "gui/mirror/KnownFilesRem.h"

#include <gtest/gtest.h>

#include "FakeCore.h"
#include "libs/ec/cpp/RLE.h"
#include "prefs/Preferences.h"

namespace {

class KnownFilesRemTest : public testing::Test {
protected:
	/// What the daemon tells of the only download.
	const CPartFile& Tell(std::vector<CECTag> tags)
	{
		// The file always has number 1, so a second call updates the same object instead of adding
		// one.
		MirrorChanges changes;
		files.ProcessUpdate(Files({WithChildren(CECTag(EC_TAG_PARTFILE, 1U), std::move(tags))}), changes);
		return *files.FindDownload(1);
	}

	// The coder comes from the caller because it remembers the list before: parts and gaps each
	// need their own, used in the same order as the updates.
	template <typename Number>
	static CECTag Coded(uint16_t name, RLE_Data& coder, const std::vector<Number>& numbers)
	{
		return {name, std::span<const uint8_t>(coder.Encode(numbers).bytes)};
	}

	CKnownFilesRem files;
	RLE_Data parts;
	RLE_Data gaps;
};

std::vector<std::pair<uint64_t, uint64_t>> Ranges(const CGapList& gaps)
{
	std::vector<std::pair<uint64_t, uint64_t>> ranges;
	for (const ByteRange& gap : gaps) {
		ranges.emplace_back(gap.start, gap.end);
	}
	return ranges;
}

TEST_F(KnownFilesRemTest, ADownloadKeepsWhatTheDaemonDoesNotRepeat)
{
	Tell({CECTag(EC_TAG_PARTFILE_SIZE_FULL, 2 * PARTSIZE), CECTag(EC_TAG_PARTFILE_PRIO, 12U),
	    Coded<uint16_t>(EC_TAG_PARTFILE_PART_STATUS, parts, {3, 0}),
	    Coded<uint64_t>(EC_TAG_PARTFILE_GAP_STATUS, gaps, {0, 99, 200, 299})});
	// Size and priority are missing this time and must stay. Of the two gaps only 200 to 299 is
	// left. The priority 12 from the first update reads as high and automatic.
	const CPartFile& file = Tell({Coded<uint16_t>(EC_TAG_PARTFILE_PART_STATUS, parts, {4, 0}),
	    Coded<uint64_t>(EC_TAG_PARTFILE_GAP_STATUS, gaps, {200, 299})});
	EXPECT_EQ(file.downPriority, PRIORITY_HIGH);
	EXPECT_TRUE(file.isAutoDownPriority);
	EXPECT_EQ(file.partSources, std::vector<uint16_t>({4, 0}));
	EXPECT_EQ(Ranges(file.gaps), (std::vector<std::pair<uint64_t, uint64_t>>{{200, 299}}));
}

TEST_F(KnownFilesRemTest, AStatusThatIsTooShortLeavesNoSourceForTheRest)
{
	// One count for three parts: the missing two become 0, so the list has an entry for each part
	// in any case.
	const CPartFile& file = Tell({CECTag(EC_TAG_PARTFILE_SIZE_FULL, 3 * PARTSIZE),
	    Coded<uint16_t>(EC_TAG_PARTFILE_PART_STATUS, parts, {7})});
	EXPECT_EQ(file.partSources, std::vector<uint16_t>({7, 0, 0}));
}

TEST_F(KnownFilesRemTest, NamesOfSourcesComeAndGoByTheirNumber)
{
	// The text goes along only when a name is new. Later its number is enough: 1 keeps "a" while
	// its count goes from 2 to 5, and 2 vanishes with a count of 0.
	const auto name = [](uint32_t number, uint32_t count, std::vector<CECTag> text = {}) {
		CECTag tag = WithChildren(CECTag(EC_TAG_PARTFILE_SOURCE_NAMES, number), std::move(text));
		tag.AddTag(CECTag(EC_TAG_PARTFILE_SOURCE_NAMES_CHANGED, count));
		return tag;
	};
	const auto names = [](std::vector<CECTag> tags) {
		return WithChildren(CECEmptyTag(EC_TAG_PARTFILE_SOURCE_NAMES), std::move(tags));
	};
	Tell({names({name(1, 2, {CECTag(EC_TAG_PARTFILE_SOURCE_NAMES, "a")}),
	    name(2, 1, {CECTag(EC_TAG_PARTFILE_SOURCE_NAMES, "b")})})});
	const CPartFile& file = Tell({names({name(1, 5), name(2, 0)})});
	ASSERT_EQ(file.sourceNames.size(), 1U);
	EXPECT_EQ(file.sourceNames.at(1).name, "a");
	EXPECT_EQ(file.sourceNames.at(1).count, 5U);
}

TEST_F(KnownFilesRemTest, TheRatingIsTheAverageWithOneVoiceForAllStrangers)
{
	// The value of the tag says how many of the first comments come from givers; the others are
	// strangers.
	const auto tell = [this](unsigned givers) -> const CPartFile& {
		CECTag comments(EC_TAG_PARTFILE_COMMENTS, givers);
		for (const auto& [rating, comment] : std::vector<std::pair<uint32_t, const char*>>{
		         {0, "?"}, {5, "good"}, {200, ""}, {1, "Virus!"}, {1, "Virus!"}, {1, "Virus!"}}) {
			comments.AddTag(CECTag(EC_TAG_PARTFILE_COMMENTS, "user"));
			comments.AddTag(CECTag(EC_TAG_PARTFILE_COMMENTS, "file"));
			comments.AddTag(CECTag(EC_TAG_PARTFILE_COMMENTS, rating));
			comments.AddTag(CECTag(EC_TAG_PARTFILE_COMMENTS, comment));
		}
		return Tell({comments});
	};
	EXPECT_EQ(tell(0).comments.size(), 6U);
	// The rating 0 is no vote and 200 counts as 5, so the sum is 5 + 5 + 1 + 1 + 1 = 13, and 13 /
	// 5 is cut to 2. With three givers, the three strangers share one voice of 1, which makes 5 +
	// 5 + 1 = 11, and 11 / 3 is cut to 3.
	EXPECT_EQ(tell(0).GetUserRating(), 2) << "13 of 5 strangers";
	EXPECT_EQ(tell(3).GetUserRating(), 3) << "11 of 3 voices";
	EXPECT_EQ(tell(6).GetUserRating(), 2) << "13 of 5 givers";

	CPreferences::FilterComments = true;
	CPreferences::CommentFilter = "virus";
	EXPECT_EQ(tell(0).GetUserRating(), 5);
	EXPECT_TRUE(tell(0).HasComment());
	// Only the comment without a text passes this filter, and that is none to show.
	CPreferences::CommentFilter = "virus,good,?";
	EXPECT_FALSE(tell(0).HasComment());
	// The preferences are static and would change the tests that follow.
	CPreferences::FilterComments = false;

	EXPECT_EQ(Tell({CECTag(EC_TAG_KNOWNFILE_RATING, 200U)}).rating, 5) << "there is no picture for more";
}

TEST_F(KnownFilesRemTest, TotalsCountAllFilesAndDoNotWrapRound)
{
	MirrorChanges changes;
	const auto file = [](uint32_t id, uint64_t uploaded) {
		return WithChildren(CECTag(EC_TAG_KNOWNFILE, id),
		    {CECTag(EC_TAG_KNOWNFILE_REQ_COUNT, 60'000U), CECTag(EC_TAG_KNOWNFILE_ACCEPT_COUNT, 7U),
		        CECTag(EC_TAG_KNOWNFILE_XFERRED, uploaded)});
	};
	// 2 * 60'000 does not fit into 16 bits, nor 2^40 into 32. In the second update file 1 is a
	// bare number and keeps its values, while file 2 replaces its 1 by 2 rather than adding to it.
	files.ProcessUpdate(Files({file(1, uint64_t{1} << 40), file(2, 1)}), changes);
	files.ProcessUpdate(Files({CECTag(EC_TAG_KNOWNFILE, 1U), file(2, 2)}), changes);
	EXPECT_EQ(files.GetTotals().requests, 120'000U);
	EXPECT_EQ(files.GetTotals().accepts, 14U);
	EXPECT_EQ(files.GetTotals().uploaded, (uint64_t{1} << 40) + 2);
}

} // namespace
