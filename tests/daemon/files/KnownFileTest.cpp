/*
 * Tests a single known file: the numbers that follow from its size, its record in known.met, the
 * user's comment and rating, and the estimates of its sources. RecordOf and Load write and read a
 * record in memory, and RecordWith builds one by hand for tags that a file wouldn't write itself.
 * Some tests set static preferences, which are read when a file is made or loaded, so they must be
 * set first and they stay set for later tests.
 */
#include "daemon/files/KnownFile.h"

#include <ctime>

#include <gtest/gtest.h>

#include "KnownFiles.h"
#include "data/BitVector.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "prefs/Preferences.h"
#include "support/Hex.h"
#include "support/Mutate.h"

namespace {

std::vector<uint8_t> RecordOf(const CKnownFile& file)
{
	CMemFile record;
	file.WriteToFile(record);
	return {record.GetData().begin(), record.GetData().end()};
}

bool Load(CKnownFile& file, const std::vector<uint8_t>& record)
{
	CMemFile in(record);
	// A damaged record can end in two ways, with false or with an exception, and callers here rely
	// on both.
	return file.LoadFromFile(in);
}

/// A record of a short file with these tags.
std::vector<uint8_t> RecordWith(const TagList& tags)
{
	CMemFile record;
	record.WriteUInt32(0);
	record.WriteHash(HashOf(1));
	// The number of part hashes, which is zero for a short file; the tags follow at once.
	record.WriteUInt64(0);
	record.WriteTagList(tags);
	return {record.GetData().begin(), record.GetData().end()};
}

BitVector Parts(std::initializer_list<bool> parts)
{
	BitVector bits(parts.size(), false);
	std::size_t part = 0;
	for (const bool has : parts) {
		bits.set(part++, has);
	}
	return bits;
}

/// The estimate as "low estimate high".
std::string Estimate(const CKnownFile& file)
{
	return std::to_string(file.GetCompleteSourcesLow()) + " " + std::to_string(file.GetCompleteSources()) +
	       " " + std::to_string(file.GetCompleteSourcesHigh());
}

} // namespace

// Parts are rounded up, but the announced count is the size divided by 9,728,000 plus one. At
// 19,456,000 bytes there are 2 parts, while 3 are announced and 3 hashes are needed, the last for
// an empty part. Below one full part no part hashes are needed, and an empty file has zero of
// everything.
TEST(KnownFile, ItsPartCountsFollowFromTheSize)
{
	struct Case {
		uint64_t size;
		unsigned parts, announced, hashes;
	};
	for (const Case& c : std::vector<Case>{
	         {0, 0, 0, 0},
	         {1, 1, 1, 0},
	         {9'727'999, 1, 1, 0},
	         {9'728'000, 1, 2, 2},
	         {9'728'001, 2, 2, 2},
	         {19'456'000, 2, 3, 3},
	         {19'456'001, 3, 3, 3},
	     }) {
		CKnownFile file;
		file.SetFileSize(c.size);
		EXPECT_EQ(file.GetPartCount(), c.parts) << c.size;
		EXPECT_EQ(file.GetED2KPartCount(), c.announced) << c.size;
		EXPECT_EQ(file.GetED2KPartHashCount(), c.hashes) << c.size;
	}
}

TEST(KnownFile, TakesOnlyThePartHashesThatProveItsOwn)
{
	CKnownFile file(FullPart("a"));
	const std::vector<CMD4Hash> good = FullPart("a").partHashes;
	EXPECT_TRUE(file.SetPartHashes(good));
	EXPECT_FALSE(file.SetPartHashes({HashOf(0x12), good[1]}));
	EXPECT_FALSE(file.SetPartHashes({}));
	EXPECT_FALSE(file.SetPartHashes({good[0], good[1], good[1]}));
	// The three refusals, for a wrong hash, no hashes and one too many, must leave the accepted
	// list as it was.
	EXPECT_EQ(file.GetHashList(), good);
	// A file shorter than a part has no part hashes, so here the empty list is the right one.
	EXPECT_TRUE(CKnownFile(SmallFile("b")).SetPartHashes({}));
}

TEST(KnownFileRecord, HasTheseBytesInBothDirections)
{
	HashedFile hashed = FullPart(wxString::FromUTF8("ü"));
	CAICHHash root;
	ASSERT_TRUE(root.DecodeBase32("5D3N4HQHIUMQ7IU7A5QLPLI6RHSWOR7B"));
	hashed.aichRoot = root;
	CKnownFile file(hashed);
	file.GetStatistic().SetAllTime({.requests = 3, .accepts = 2, .transferred = 70000});
	file.SetUploadPriority(PRIORITY_VERY_LOW);
	// Asked for its side effect: the time is stored in the file and appears as the last tag,
	// lowest byte first.
	ASSERT_TRUE(file.IsKadSourcePublishDue(0x0A0B0C0D));

	// Numbers have their lowest byte first: the date 0x01020304 becomes 04 03 02 01, and 70000, or
	// 0x11170, becomes 70 11 01 00. In the second name the two bytes C3 BC of the letter are each
	// encoded once more, which gives C3 83 C2 BC.
	const std::string expected =
	    "04 03 02 01 " + HexOf({hashed.fileHash.GetHash(), MD4HASH_LENGTH}) +
	    " 02 00 00 00 00 00 00 00"
	    " 11 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00"
	    " 31 D6 CF E0 D1 6A E9 31 B7 3C 59 D7 E0 C0 89 C0"
	    " 09"
	    " 95 23 01 00 00 00 EF BB BF C3 BC" // the name
	    " 94 23 01 00 00 00 C3 83 C2 BC"    // and its bytes, each as a character
	    " 83 24 01 00 00 00 00 70 94 00"    // size
	    " 83 45 01 00 00 00 70 11 01 00"    // transferred
	    " 89 46 01 00 00 00 03"             // requests
	    " 89 47 01 00 00 00 02"             // accepts
	    " 89 39 01 00 00 00 04"             // priority
	    " 82 41 01 00 00 00 20 00 35 44 33 4E 34 48 51 48 49 55 4D 51 37 49 55 37 41 35 51 4C 50 4C 49 36 "
	    "52 48 53 57 4F 52 37 42"
	    " 83 3B 01 00 00 00 0D 0C 0B 0A"; // published
	const std::vector<uint8_t> record = RecordOf(file);
	ASSERT_EQ(HexOf(record), expected);

	CKnownFile read;
	ASSERT_TRUE(Load(read, record));
	EXPECT_EQ(read.GetFileName().GetRaw(), wxString::FromUTF8("ü"));
	EXPECT_EQ(read.GetHashList(), hashed.partHashes);
	EXPECT_EQ(read.GetAICHMasterHash(), "5D3N4HQHIUMQ7IU7A5QLPLI6RHSWOR7B");
	EXPECT_EQ(read.GetStatistic().GetAllTime().transferred, 70000U);
	EXPECT_EQ(read.GetUpPriority(), PRIORITY_VERY_LOW);

	// once read, a record also says that nobody else has the file
	const std::vector<uint8_t> again = RecordOf(read);
	// Two more tags of seven bytes each. The count of tags stands after the 28 bytes of date, hash
	// and hash count and the 32 bytes of two part hashes, and goes from 9 to 11.
	ASSERT_EQ(again.size(), record.size() + 14);
	EXPECT_EQ(again[28 + 32], 11);
	// The second byte of a tag tells which one it is; the last two tags start 14 and 7 bytes
	// before the end.
	EXPECT_EQ(again[again.size() - 13], TAG_SOURCES);
	EXPECT_EQ(again[again.size() - 6], TAG_COMPLETE_SOURCES);
}

TEST(KnownFileRecord, KeepsANameThatIsNoText)
{
	// E9 alone isn't valid UTF-8, so a name stored only as text would come back changed and no
	// longer match the file on the disk.
	const CPath name = CPath::FromUniv(wxString::From8BitData("caf\xE9.txt"));
	HashedFile hashed = SmallFile("x");
	hashed.name = name;
	CKnownFile read;
	ASSERT_TRUE(Load(read, RecordOf(CKnownFile(hashed))));
	EXPECT_EQ(read.GetFileName().GetNative(), "caf\xE9.txt");
}

TEST(KnownFileRecord, UnderANewDestinationAFileIsPublishedAtOnce)
{
	const auto now = static_cast<uint32_t>(std::time(nullptr));
	const auto record =
	    RecordWith({CTagString(TAG_FILENAME, "film"), CTagInt64(TAG_KADLASTPUBLISHSRC, now - 1)});
	// Published a second ago, the file isn't due unless the flag is set. The order leaves the flag
	// false for the tests that follow.
	for (const bool isNewcomer : {true, false}) {
		CPreferences::IsNewcomer = isNewcomer;
		CKnownFile file;
		ASSERT_TRUE(Load(file, record));
		EXPECT_EQ(file.IsKadSourcePublishDue(now), isNewcomer);
	}
}

TEST(KnownFileRecord, AppliesTheTagsThatItKnowsAndKeepsTheOthers)
{
	const auto now = static_cast<uint32_t>(std::time(nullptr));
	CKnownFile file;
	ASSERT_TRUE(Load(file,
	    RecordWith({CTagString(TAG_FILENAME, "only.txt"), CTagInt64(TAG_FILESIZE, 7),
	        CTagInt64(TAG_ULPRIORITY, 5), CTagInt64(TAG_ATTRANSFERRED, 2), CTagInt64(TAG_ATTRANSFERRED, 3),
	        CTagInt64(TAG_FILERATING, 4), CTagString(TAG_AICH_HASH, "damaged"), CTagInt64(TAG_SOURCES, 9),
	        CTagInt64(TAG_KADLASTPUBLISHSRC, now + 100)})));
	EXPECT_EQ(file.GetFileName().GetPrintable(), "only.txt");
	EXPECT_EQ(file.GetUpPriority(), PRIORITY_HIGH);
	EXPECT_TRUE(file.IsAutoUpPriority());
	// The two tags of 2 and 3 are added up; the second doesn't replace the first.
	EXPECT_EQ(file.GetStatistic().GetAllTime().transferred, 5U);
	EXPECT_EQ(file.GetIntTagValue(TAG_FILERATING), 4U);
	// A stored number of sources is dropped, while the rating above, which the class doesn't use
	// itself, is kept.
	EXPECT_EQ(file.GetIntTagValue(TAG_SOURCES), 0U);
	EXPECT_FALSE(file.HasUsableAICHHashSet());
	// A time in the future isn't believed, or the file would stay unpublished until the clock had
	// caught up with it.
	EXPECT_TRUE(file.IsKadSourcePublishDue(now));

	// A stored 5 above meant high and automatic; 3 and 6 stand for fixed priorities, and an
	// unknown number such as 9 falls back to normal.
	for (const auto& [stored, priority] : std::vector<std::pair<uint8_t, FilePriority>>{
	         {3, PRIORITY_VERY_HIGH}, {6, PRIORITY_RELEASE}, {9, PRIORITY_NORMAL}}) {
		CKnownFile other;
		ASSERT_TRUE(Load(other, RecordWith({CTagInt64(TAG_ULPRIORITY, stored)})));
		EXPECT_EQ(other.GetUpPriority(), priority);
		EXPECT_FALSE(other.IsAutoUpPriority());
	}
}

TEST(KnownFileRecord, IsRefusedWhenItsHashesDoNotFit)
{
	std::vector<uint8_t> record = RecordOf(CKnownFile(FullPart("a")));
	// The first byte of the first part hash, after 4 bytes of date, 16 of hash and 8 of count. The
	// file hash no longer follows from the part hashes.
	record[28] ^= 1;
	CKnownFile altered;
	EXPECT_FALSE(Load(altered, record));
	EXPECT_TRUE(altered.GetHashList().empty());

	HashedFile oneHash = SmallFile("a");
	oneHash.partHashes = {HashOf(1)};
	CKnownFile unneeded;
	EXPECT_FALSE(Load(unneeded, RecordOf(CKnownFile(oneHash))));

	CKnownFile tooLarge;
	(void)Load(tooLarge, RecordOf(CKnownFile(SmallFile("a", 1, 0, MAX_FILE_SIZE + 1))));
	// Whatever the load answers, a size above the limit must not be taken over.
	EXPECT_EQ(tooLarge.GetFileSize(), 0U);
}

TEST(KnownFileRecord, IsWrittenHoweverManyTagsOthersGaveTheFile)
{
	CKnownFile file;
	// The list is already as long as it may be, and the file's own tags come on top of it when it
	// is written. The result must still be readable.
	ASSERT_TRUE(Load(file, RecordWith(TagList(TagList::MAX_TAGS, CTagInt64(TAG_FILERATING, 1)))));
	CKnownFile again;
	EXPECT_TRUE(Load(again, RecordOf(file)));
}

TEST(KnownFileRecord, DamagedOnesAreReadOrRefused)
{
	ForEachMutation({RecordOf(CKnownFile(FullPart("film.avi")))}, [](std::span<const uint8_t> input) {
		try {
			// A fresh file for each input, so that none is judged by what an earlier one left
			// behind. Only the two exceptions below are accepted, and another one fails the test.
			CKnownFile file;
			(void)Load(file, {input.begin(), input.end()});
		} catch (const CSafeIOException&) {
		} catch (const CInvalidPacket&) {
		}
	});
}

TEST(KnownFile, TheUsersOpinionIsKeptInTheConfiguration)
{
	const Configuration config;
	CKnownFile file(SmallFile("a"));
	EXPECT_FALSE(file.IsKadNotesPublishDue(100));
	file.SetCommentAndRating("good", 4);
	EXPECT_TRUE(file.IsKadNotesPublishDue(100));
	// A second less than a day after the last publishing; the question at 100 has noted that time.
	EXPECT_FALSE(file.IsKadNotesPublishDue(100 + 86399));

	// Another name with the same hash, so it finds the opinion that was given for "a".
	CKnownFile sameContent(SmallFile("b"));
	EXPECT_EQ(sameContent.GetFileComment(), "good");
	EXPECT_EQ(sameContent.GetFileRating(), 4);
	CKnownFile cleared(SmallFile("c"));
	cleared.SetCommentAndRating("", 0); // although nothing was loaded before
	EXPECT_EQ(CKnownFile(SmallFile("d")).GetFileRating(), 0);
	// This object loaded "good" before the opinion was cleared and still holds it, so it has to
	// take over the empty one too.
	sameContent.TakeOverFrom(cleared);
	EXPECT_EQ(sameContent.GetFileComment(), "");
	EXPECT_EQ(sameContent.GetFileRating(), 0);
	EXPECT_EQ(wxConfigBase::Get()->GetNumberOfGroups(), 0U);
}

TEST(KnownFile, CountsThePartsOfItsDownloaders)
{
	CKnownFile file(SmallFile("a", 1, 0, 2 * PARTSIZE + 1));
	file.UpdateUploadPartCounts(Parts({true, true, false}), true);
	file.UpdateUploadPartCounts(Parts({true, false, false}), true);
	// Two bits for a file of three parts: the vector doesn't fit and is ignored, or the first
	// count would be 3.
	file.UpdateUploadPartCounts(Parts({true, true}), true);
	EXPECT_EQ(std::vector<uint16_t>({2, 1, 0}),
	    std::vector<uint16_t>(file.GetPartAvailability().begin(), file.GetPartAvailability().end()));
	file.UpdateUploadPartCounts(Parts({true, true, true}), false);
	// Removing a downloader with all parts takes one from each count, but the last stays at 0 and
	// doesn't wrap round to 65535.
	EXPECT_EQ(std::vector<uint16_t>({1, 0, 0}),
	    std::vector<uint16_t>(file.GetPartAvailability().begin(), file.GetPartAvailability().end()));
}

TEST(KnownFile, EstimatesItsCompleteSourcesOnceAMinute)
{
	CKnownFile file(SmallFile("a", 1, 0, 2 * PARTSIZE + 1));
	file.UpdatePartsInfo({}, 1000);
	EXPECT_EQ(Estimate(file), "0 0 0");
	file.UpdateUploadPartCounts(Parts({true, true, true}), true);
	file.UpdateUploadPartCounts(Parts({true, true, true}), true);
	// Exactly 60 seconds after the first update, which still counts as too early; one second later
	// the reports are used.
	file.UpdatePartsInfo({9, 5, 7}, 1060);
	EXPECT_EQ(Estimate(file), "0 0 0");
	file.UpdatePartsInfo({9, 5, 7}, 1061);
	EXPECT_EQ(Estimate(file), "7 7 9");

	std::vector<uint16_t> many;
	for (uint16_t count = 10; count < 30; ++count) {
		many.push_back(count);
	}
	file.UpdatePartsInfo(many, 2000);
	// The low value is 2, below all the reports of 10 to 29: it is the number of downloaders
	// counted above that have each part.
	EXPECT_EQ(Estimate(file), "2 24 27");
}

TEST(KnownFile, HasFewerSourcesWhenOthersNoLongerShareIt)
{
	CKnownFile file;
	file.ReportSources(40, 30);
	// The later report replaces the earlier one even though it is lower, so the numbers don't stay
	// at their highest.
	file.ReportSources(3, 2);
	EXPECT_EQ(file.GetTotalSources(), 3);
	EXPECT_EQ(file.GetCompleteSources(), 2);
}

TEST(KnownFile, TheCopiesOfADownloadAreEstimatedFromItsSourcesToo)
{
	const auto estimate = [](std::vector<uint16_t> reported, uint16_t seen) {
		const CompleteCopies copies = EstimateCopiesOfDownload(std::move(reported), seen);
		return std::vector{copies.low, copies.likely, copies.high};
	};
	using Copies = std::vector<uint16_t>;
	// Three reports of 9 don't lift the estimate above the 3 copies seen, while four reports of 10
	// in the next line lift it to 8 although only 2 were seen.
	EXPECT_EQ(estimate({9, 9, 9}, 3), (Copies{3, 3, 3}));
	EXPECT_EQ(estimate({10, 10, 10, 10}, 2), (Copies{8, 8, 9}));
	// The number seen doesn't hold the estimate up: four reports of 1 outweigh 5.
	EXPECT_EQ(estimate({1, 1, 1, 1}, 5), (Copies{1, 1, 1}));
	Copies many;
	for (uint16_t count = 10; count < 29; ++count) {
		many.push_back(count);
	}
	// With 19 reports from 10 to 28 the low value is the 2 seen, and the other two come from the
	// upper part of the reports.
	EXPECT_EQ(estimate(many, 2), (Copies{2, 19, 24}));
}

TEST(KnownFile, ANewOneStartsWithTheUsersChoiceOfPriority)
{
	// Set before a file is made, since the constructor reads it; each line below makes a new one.
	CPreferences::UAPPref = true;
	EXPECT_EQ(CKnownFile().GetUpPriority(), PRIORITY_HIGH);
	EXPECT_TRUE(CKnownFile().IsAutoUpPriority());
	CPreferences::UAPPref = false;
	EXPECT_EQ(CKnownFile().GetUpPriority(), PRIORITY_NORMAL);
}
