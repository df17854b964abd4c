/*
 * Tests the list of known files in memory and as known.met in a temporary folder. Most tests add
 * files, save, and construct a second list on the same folder, which stands for a restart, so that
 * they see what really reached the disk. Background saves need the event loop to run, while
 * SaveAndWait finishes before it returns and tells whether it worked. The later tests damage the
 * file or fill the disk and check that the old content isn't lost.
 */
#include "daemon/files/KnownFileList.h"

#include <cstring>
#include <filesystem>

#include <gtest/gtest.h>

#include "KnownFiles.h"
#include "libs/platform/Clock.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"
#include "support/FullDisk.h"
#include "support/Mutate.h"
#include "support/TempDir.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

/// A configuration directory with its known.met.
class KnownMet {
public:
	[[nodiscard]] std::string Path() const { return m_dir.File("known.met"); }
	[[nodiscard]] wxString Dir() const { return wxString::FromUTF8(m_dir.File("")); }
	[[nodiscard]] std::string Content() const { return ReadWholeFile(Path()); }
	void SetContent(std::string_view content) const { WriteWholeFile(Path(), std::string(content)); }

private:
	TempDir m_dir;
};

bool Add(CKnownFileList& list, const HashedFile& file, bool afterHashing = false)
{
	return list.AddKnownFile(std::make_unique<CKnownFile>(file), afterHashing);
}

/// The name of the current file with that hash.
wxString NameOf(const CKnownFileList& list, uint8_t hash)
{
	const CKnownFile* file = list.FindKnownFileByID(HashOf(hash));
	return file != nullptr ? file->GetFileName().GetPrintable() : wxString("none");
}

bool Knows(const CKnownFileList& list, const HashedFile& file)
{
	// The lookup goes by name, date and size, which different contents can share, so the hash is
	// compared as well.
	const CKnownFile* found = list.FindKnownFile(file.name, static_cast<uint32_t>(file.modified), file.size);
	return found != nullptr && found->GetFileHash() == file.fileHash;
}

} // namespace

TEST(KnownFileList, AMissingFileIsAnEmptyList)
{
	const KnownMet met;
	const CapturedLog log;
	CKnownFileList list(met.Dir());
	EXPECT_TRUE(list.SaveAndWait());
	// An empty list is still written: the header byte and a four-byte count of zero.
	EXPECT_EQ(met.Content(), std::string("\x0F\0\0\0\0", 5));
	EXPECT_TRUE(log.Lines().empty());
}

TEST(KnownFileList, TheLaterOfTwoNamesIsTheCurrentOneAlsoAfterARestart)
{
	const KnownMet met;
	const HashedFile first = SmallFile("first", 2);
	// The same hash as the first under another name, so both are records of one content and only
	// one can be current.
	const HashedFile second = SmallFile("second", 2);
	{
		CKnownFileList list(met.Dir());
		EXPECT_TRUE(Add(list, first));
		EXPECT_TRUE(Add(list, second));
		EXPECT_TRUE(Add(list, SmallFile("other", 1)));
		EXPECT_FALSE(Add(list, second));
		// Refused as already known, and it doesn't make the first name current again, as the check
		// for "second" below shows.
		EXPECT_FALSE(Add(list, first));
		EXPECT_FALSE(Add(list, SmallFile("empty", 3, 0, 0)));
		EXPECT_TRUE(list.SaveAndWait());
	}
	// The second pass reads the file after a loaded list was told to save, so loading and saving
	// must keep which name is current.
	for (int restart = 0; restart < 2; ++restart) {
		CKnownFileList list(met.Dir());
		EXPECT_EQ(NameOf(list, 2), "second");
		EXPECT_EQ(NameOf(list, 1), "other");
		EXPECT_EQ(NameOf(list, 3), "none");
		EXPECT_EQ(list.FindKnownFileByID(CMD4Hash()), nullptr);
		EXPECT_TRUE(Knows(list, first) && Knows(list, second));
		// The size differs from the stored 5 only above the lower 32 bits, so a comparison cut to
		// 32 bits would find the file.
		EXPECT_FALSE(Knows(list, SmallFile("second", 2, 0x01020304, 5 + (uint64_t{1} << 32))));
		EXPECT_TRUE(list.SaveAndWait());
	}
}

TEST(KnownFileList, ARenamedFileKeepsItsStatisticsAndIsPublishedAtOnce)
{
	constexpr uint32_t NOW = 1'700'000'000;
	const KnownMet met;
	CKnownFileList list(met.Dir());
	ASSERT_TRUE(Add(list, SmallFile("old")));
	list.FindKnownFileByID(HashOf(1))->GetStatistic().AddTransferred(100);
	// The question itself notes NOW as the time of publishing. That the same question is answered
	// with yes again below shows that the new name starts without that time.
	ASSERT_TRUE(list.FindKnownFileByID(HashOf(1))->IsKadSourcePublishDue(NOW));
	ASSERT_TRUE(Add(list, SmallFile("new"), true));
	EXPECT_EQ(NameOf(list, 1), "new");
	EXPECT_EQ(list.FindKnownFileByID(HashOf(1))->GetStatistic().GetAllTime().transferred, 100U);
	// The 100 bytes move to the new object as its history, not as something sent in this session.
	EXPECT_EQ(list.FindKnownFileByID(HashOf(1))->GetStatistic().GetSession().transferred, 0U);
	EXPECT_TRUE(list.FindKnownFileByID(HashOf(1))->IsKadSourcePublishDue(NOW));
}

TEST(KnownFileList, AFileThatGotAnEarlierNameBackIsAfterARestartWhatItWasBefore)
{
	const KnownMet met;
	{
		CKnownFileList list(met.Dir());
		ASSERT_TRUE(Add(list, SmallFile("first")));
		ASSERT_TRUE(Add(list, SmallFile("second"), true));
		CKnownFile& file = *list.FindKnownFileByID(HashOf(1));
		file.SetUploadPriority(PRIORITY_RELEASE);
		file.GetStatistic().AddTransferred(100);
		// A record for this name exists from the first Add. After the restart the one with the
		// priority and the 100 bytes must win over it.
		file.SetFileName(CPath("first"));
		ASSERT_TRUE(list.SaveAndWait());
	}
	const CKnownFileList list(met.Dir());
	const CKnownFile& file = *list.FindKnownFileByID(HashOf(1));
	EXPECT_EQ(file.GetFileName(), CPath("first"));
	EXPECT_EQ(file.GetUpPriority(), PRIORITY_RELEASE);
	EXPECT_EQ(file.GetStatistic().GetAllTime().transferred, 100U);
}

TEST(KnownFileList, IsSavedInTheBackground)
{
	const KnownMet met;
	EventLoop loop;
	CKnownFileList list(met.Dir(), 1ms);
	ASSERT_TRUE(Add(list, SmallFile("a", 1)));
	list.Save();
	ASSERT_TRUE(loop.RunUntil([&] { return fs::exists(met.Path()); }));
	ASSERT_TRUE(Add(list, SmallFile("b", 2)));
	list.Save();
	// The byte after the header is the lowest of the count, so it turns to 2 when the second save
	// has arrived.
	ASSERT_TRUE(loop.RunUntil([&] { return met.Content()[1] == 2; }));
	EXPECT_EQ(NameOf(CKnownFileList(met.Dir()), 2), "b");
}

TEST(KnownFileList, IsWrittenAgainOnlyWhenSomethingHasChanged)
{
	const KnownMet met;
	EventLoop loop;
	CKnownFileList list(met.Dir(), 1ms);
	ASSERT_TRUE(Add(list, SmallFile("a", 1)));
	ASSERT_TRUE(list.SaveAndWait());
	// The second link keeps the first file alive. Once a save puts a new file in its place, the
	// two paths no longer name the same one.
	fs::create_hard_link(met.Path(), met.Path() + ".first");
	list.Save();
	// Much longer than the pause of 1 ms, so a needless save would have had time to happen.
	loop.RunFor(200ms);
	EXPECT_TRUE(fs::equivalent(met.Path(), met.Path() + ".first")) << "its disk could have slept";
	list.FindKnownFileByID(HashOf(1))->SetUploadPriority(PRIORITY_HIGH);
	list.Save();
	EXPECT_TRUE(loop.RunUntil([&] { return !fs::equivalent(met.Path(), met.Path() + ".first"); }));
}

TEST(KnownFileList, AFailedSaveIsRepeatedAndReportedOnce)
{
	const KnownMet met;
	const CapturedLog log;
	EventLoop loop;
	CKnownFileList list(met.Dir(), 1ms);
	{
		const FullDisk full(1);
		list.Save();
		ASSERT_TRUE(loop.RunUntil([&] { return !log.Lines().empty(); }));
		EXPECT_FALSE(list.SaveAndWait());
		// The last request is made while the disk is still full. Nothing asks again after the
		// block, so the file can only appear if the list repeats the save by itself.
		list.Save();
	}
	ASSERT_TRUE(loop.RunUntil([&] { return fs::exists(met.Path()); }));
	// The background save and SaveAndWait both failed, yet there is one line.
	EXPECT_EQ(log.Lines().size(), 1U);
}

TEST(KnownFileList, IsNotWrittenMoreOftenThanThePauseAllows)
{
	const KnownMet met;
	EventLoop loop;
	CKnownFileList list(met.Dir(), 1h);
	const std::chrono::milliseconds start = platform::MonotonicNow();
	for (int save = 0; save < 2; ++save) {
		list.Save();
		ASSERT_TRUE(loop.RunUntil([&] { return fs::exists(met.Path()); })) << "a short list has a short pause";
		// Taken away so that the next wait ends only when the list has been written again.
		fs::remove(met.Path());
	}
	// Although the list was given an hour, both saves come within the loop's patience, but at
	// least a second passes before the second is done.
	EXPECT_GE(platform::MonotonicNow() - start, 1s);
}

TEST(KnownFileList, AFileWhosePlaceIsTakenWhileTheListIsWrittenIsStoredAllTheSame)
{
	const KnownMet met;
	EventLoop loop;
	CKnownFileList list(met.Dir(), 1ms);
	for (uint32_t number = 1; number <= 20'000; ++number) { // they take more than one step
		HashedFile file = SmallFile("one of many", 0xFF);
		// The number replaces the first four bytes of the hash, so each file has a hash of its own
		// while name, date and size are the same for all.
		std::memcpy(file.fileHash.GetHash(), &number, sizeof number);
		ASSERT_TRUE(Add(list, file));
	}
	ASSERT_TRUE(Add(list, SmallFile("old", 0xFE)));
	list.Save();
	// The time-out is the point: after 25 ms the writing must still be under way, or the next Add
	// would come too late to disturb it.
	EXPECT_FALSE(loop.RunUntil([&] { return fs::exists(met.Path()); }, 25ms));
	// Takes over the place of "old" as the current file with this hash, while the writer may not
	// have reached it yet.
	ASSERT_TRUE(Add(list, SmallFile("new", 0xFE)));
	ASSERT_TRUE(loop.RunUntil([&] { return fs::exists(met.Path()); }));
	EXPECT_TRUE(Knows(CKnownFileList(met.Dir()), SmallFile("old", 0xFE)));
}

TEST(KnownFileList, FindsAFileAlsoAfterItHasChanged)
{
	const KnownMet met;
	CKnownFileList list(met.Dir());
	ASSERT_TRUE(Add(list, SmallFile("old", 1)));
	CKnownFile& file = *list.FindKnownFileByID(HashOf(1));
	file.SetFileName(CPath("new"));
	file.SetFileDate(7);
	// The lookup must follow the changes made through the file itself, or a renamed file would no
	// longer be found and would count as unknown.
	EXPECT_EQ(list.FindKnownFile(CPath("new"), 7, 5), &file);
	file.SetFileSize(6);
	EXPECT_EQ(list.FindKnownFile(CPath("new"), 7, 6), &file);
	EXPECT_EQ(list.FindKnownFile(CPath("new"), 7, 5), nullptr);
}

/// Somebody's archive may have them. To compare each with all others would take minutes at every start.
TEST(KnownFileList, TensOfThousandsOfCopiesInOtherFoldersHoldNobodyUp)
{
	const KnownMet met;
	CKnownFileList list(met.Dir());
	HashedFile file = SmallFile("LICENSE");
	// The thread's own computing time, so that a busy machine doesn't fail the test.
	const std::chrono::microseconds start = platform::ThreadTime();
	for (uint64_t folder = 1; folder <= 30'000; ++folder) {
		// Name, date, size and hash are the same for all copies and only the origin tells them
		// apart. Comparing each copy with all earlier ones would take about 30,000 * 30,000 / 2,
		// or 450 million, comparisons.
		file.origin = {.changed = static_cast<int64_t>(folder), .folder = folder};
		ASSERT_TRUE(Add(list, file));
		ASSERT_FALSE(Add(list, file));
		ASSERT_TRUE(list.FindOnDisk({file.name, 0x01020304, file.size, file.origin, true}).isSure);
		// The inverted number is far above 30,000, so no copy has this folder, and the search must
		// give up without going through them all.
		const FileOrigin other{.changed = -1, .folder = ~folder};
		ASSERT_EQ(list.FindOnDisk({file.name, 0x01020304, file.size, other, true}).file, nullptr);
	}
	EXPECT_LT(platform::ThreadTime() - start, 10s);
}

TEST(KnownFileList, ASenselessTagCostsOnlyItsRecord)
{
	const KnownMet met;
	{
		CKnownFileList list(met.Dir());
		ASSERT_TRUE(Add(list, SmallFile("good", 2)));
		ASSERT_TRUE(list.SaveAndWait());
	}
	const std::vector<uint8_t> bad = FromHex("01020304 01000000000000000000000000000000 0000000000000000"
	                                         "01 89 23 00000000 05"); // one tag: a name that is a number
	const std::string good = met.Content().substr(5);
	// The count is raised to 2 and the bad record goes first, so "good" is only found if reading
	// goes on at the exact end of the bad one.
	met.SetContent(std::string("\x0F\x02\0\0\0", 5) + std::string(bad.begin(), bad.end()) + good);
	EXPECT_EQ(NameOf(CKnownFileList(met.Dir()), 2), "good");
}

TEST(KnownFileList, ADamagedFileIsReadAsFarAsPossibleAndKept)
{
	const KnownMet met;
	{
		CKnownFileList list(met.Dir());
		ASSERT_TRUE(Add(list, SmallFile("a", 1)));
		ASSERT_TRUE(Add(list, SmallFile("b", 2)));
		ASSERT_TRUE(list.SaveAndWait());
	}
	const std::string whole = met.Content();
	// Three bytes are missing at the end, so the record of "b" is incomplete while that of "a" is
	// whole.
	const std::string cut = whole.substr(0, whole.size() - 3);
	// The count says 1 while two records follow. The list reads one and treats the rest as damage.
	const std::string lowerCount = "\x0F\x01" + whole.substr(2);
	const CapturedLog log;
	for (const std::string& damaged : {cut, lowerCount}) {
		met.SetContent(damaged);
		CKnownFileList list(met.Dir());
		EXPECT_EQ(NameOf(list, 1), "a");
		EXPECT_EQ(NameOf(list, 2), "none");
		ASSERT_TRUE(list.SaveAndWait());
		// The save first puts the damaged bytes aside unchanged, and only then does a new
		// known.met take their place.
		EXPECT_EQ(ReadWholeFile(met.Path() + ".damaged"), damaged);
		fs::remove(met.Path() + ".damaged");
		ASSERT_TRUE(list.SaveAndWait());
		// The damage was dealt with by the first save, so a second one must not put the good file
		// aside.
		EXPECT_FALSE(fs::exists(met.Path() + ".damaged"));
		EXPECT_EQ(NameOf(CKnownFileList(met.Dir()), 1), "a");
	}
	EXPECT_TRUE(log.Contains("IO error while reading known.met file: SafeIO::EOF: "));

	met.SetContent("\x0D" + whole.substr(1));
	CKnownFileList unreadable(met.Dir());
	EXPECT_TRUE(log.Contains("WARNING: Known file list corrupted, contains invalid header."));
	// Header 0E is accepted like 0F, while 0D above is not.
	met.SetContent("\x0E" + whole.substr(1));
	EXPECT_EQ(NameOf(CKnownFileList(met.Dir()), 2), "b");
}

TEST(KnownFileList, ADamagedFileThatCannotBeKeptIsNotReplaced)
{
	const KnownMet met;
	met.SetContent("damaged");
	// A folder that isn't empty can't be replaced by a file, so there is nowhere to put the
	// damaged one.
	fs::create_directories(met.Path() + ".damaged/in the way");
	CKnownFileList list(met.Dir());
	ASSERT_TRUE(Add(list, SmallFile("a", 1)));
	EXPECT_FALSE(list.SaveAndWait());
	EXPECT_EQ(met.Content(), "damaged");
}

TEST(KnownFileList, ADamagedFileOnAFullDiskStaysInItsPlace)
{
	const KnownMet met;
	{
		CKnownFileList list(met.Dir());
		ASSERT_TRUE(Add(list, SmallFile("a", 1)));
		ASSERT_TRUE(list.SaveAndWait());
	}
	// The record of "a" is whole, but the bytes after it make the file count as damaged, so a save
	// has to put it aside first.
	met.SetContent(met.Content() + "noise");
	CKnownFileList list(met.Dir());
	{
		const FullDisk full(10);
		EXPECT_FALSE(list.SaveAndWait());
	}
	// After the failed save the file must still be under its own name, or the next start would
	// find an empty list.
	EXPECT_EQ(NameOf(CKnownFileList(met.Dir()), 1), "a");
}

TEST(KnownFileList, IsSavedAlsoWhenTheUserTookTheDamagedFileAway)
{
	const KnownMet met;
	met.SetContent("noise");
	CKnownFileList list(met.Dir());
	// There is nothing left to put aside, and this must not count as a failure to keep the damaged
	// file.
	fs::remove(met.Path());
	EXPECT_TRUE(list.SaveAndWait());
}

TEST(KnownFileList, SurvivesAnyFile)
{
	const KnownMet met;
	{
		CKnownFileList list(met.Dir());
		// One file with part hashes and one without, so that the mutations reach both forms of a
		// record.
		ASSERT_TRUE(Add(list, FullPart("film.avi")));
		ASSERT_TRUE(Add(list, SmallFile("b", 2)));
		ASSERT_TRUE(list.SaveAndWait());
	}
	ForEachMutation({BytesOf(met.Content())},
	    [&](std::span<const uint8_t> input) {
		    met.SetContent(TextOf(input));
		    // Nothing is expected of the content: loading must come to an end, and no exception
		    // may leave the constructor.
		    const CKnownFileList list(met.Dir());
	    },
	    {.rounds = 200});
}
