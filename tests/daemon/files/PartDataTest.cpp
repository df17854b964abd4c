/*
 * Checks the buffer between the network and the disk of a download. Bytes go in with Take, leave
 * with BeginToWrite, are put into the file by WriteToDisk and count as stored after OnWritten. Two
 * lists follow them: GetMissing shrinks as soon as bytes are taken, GetGaps only when they are
 * written. The fixture does all of this in one thread, so a test can put other calls between the
 * steps of a write. Reopen plays a restart with a stored record.
 */
#include "daemon/files/PartData.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "daemon/files/PartMet.h"
#include "daemon/files/PartWritingTask.h"
#include "data/PartSize.h"
#include "prefs/Preferences.h"
#include "support/CapturedLog.h"
#include "support/FullDisk.h"
#include "support/TempDir.h"

using std::chrono::milliseconds;
using Outcome = PartWritten::Outcome;

namespace {

// Three full parts and a short one, so that data can cross the border of a part.
constexpr uint64_t SIZE = 3 * PARTSIZE + 100;

std::string Ranges(const CGapList& gaps)
{
	std::string text;
	for (const ByteRange& gap : gaps) {
		text += std::to_string(gap.start) + "-" + std::to_string(gap.end) + " ";
	}
	return text;
}

struct PartData : testing::Test {
	// The file has its full length before OnCreated, but consists of a hole; bytes that were never
	// written read as zero.
	void Create(uint64_t size = SIZE)
	{
		WriteWholeFile(dir.File("001.part"), "");
		std::filesystem::resize_file(dir.File("001.part"), size);
		data.Begin(size);
		data.OnCreated(Path(), size);
	}
	[[nodiscard]] CPath Path() const { return CPath(wxString::FromUTF8(dir.File("001.part"))); }

	/// How many of the bytes were new.
	uint64_t Take(uint64_t start, const std::string& text)
	{
		uint64_t count = 0;
		for (const ByteRange& range :
		    data.Take(start, {reinterpret_cast<const uint8_t*>(text.data()), text.size()})) {
			count += range.GetLength();
		}
		return count;
	}
	// The time is handed in, so tests can let a minute pass without waiting.
	Outcome Write(milliseconds now = milliseconds(1))
	{
		const PartWritten result = WriteToDisk(data.BeginToWrite(now));
		changedParts = data.OnWritten(result);
		return result.outcome;
	}

	[[nodiscard]] std::string OnDisk(uint64_t start, std::size_t count) const
	{
		return ReadWholeFile(dir.File("001.part")).substr(start, count);
	}

	/// As the next start of the program finds it.
	std::string Reopen(const PartMet& met)
	{
		const FoundPartData found = FindPartData(Path(), met);
		const bool isKnown = data.GoOnWith(Path(), met, found);
		return found.state == FoundPartData::State::Missing ? "missing" : isKnown ? "known" : "changed";
	}

	[[nodiscard]] PartMet Stored() const
	{
		PartMet met;
		data.StoreIn(met);
		return met;
	}

	TempDir dir;
	CapturedLog log;
	CPartData data;
	std::set<unsigned> changedParts;
};

} // namespace

TEST_F(PartData, WhatCameInIsAGapUntilItIsOnTheDisk)
{
	Create();
	// Two bytes end part 0 and two begin part 1, so the write changes both.
	EXPECT_EQ(Take(PARTSIZE - 2, "abcd"), 4U);
	const PartWrite write = data.BeginToWrite(milliseconds(1));
	EXPECT_EQ(data.GetGaps().GetGapSize(), SIZE);
	EXPECT_EQ(data.GetMissing().GetGapSize(), SIZE - 4);
	// The stored record follows the disk: after a crash the bytes in memory are gone and must be
	// asked for again.
	EXPECT_EQ(Stored().gaps->size(), 1U);

	EXPECT_EQ(data.OnWritten(WriteToDisk(write)), (std::set<unsigned>{0, 1}));
	EXPECT_EQ(OnDisk(PARTSIZE - 2, 4), "abcd");
	EXPECT_EQ(data.GetGaps().GetGapSize(), SIZE - 4);
	// Writing with nothing in memory succeeds and changes no part.
	EXPECT_EQ(Write(), Outcome::Done);
	EXPECT_TRUE(changedParts.empty());
}

TEST_F(PartData, ALinkLeadsToTheDataOfADownloadOrNowhere)
{
	Create(20);
	const PartMet met = Stored();
	std::filesystem::create_directory(dir.File("big"));
	// Both targets are 10 bytes longer than the download. Only the one named like the data of a
	// download may be touched.
	for (const char* name : {"big/017.part", "big/letter"}) {
		WriteWholeFile(dir.File(name), std::string(30, 'x'));
		std::filesystem::remove(dir.File("001.part"));
		std::filesystem::create_symlink(name, dir.File("001.part"));
		(void)Reopen(met);
	}
	EXPECT_EQ(ReadWholeFile(dir.File("big/017.part")).size(), 20U); // what is too long is cut
	EXPECT_EQ(ReadWholeFile(dir.File("big/letter")).size(), 30U);

	// The link now points nowhere, which must count as missing data and not as a new, empty file.
	std::filesystem::remove_all(dir.File("big")); // as when that disk is away
	std::filesystem::remove(dir.File("001.part"));
	std::filesystem::create_symlink("big/017.part", dir.File("001.part"));
	EXPECT_EQ(Reopen(met), "missing");
	EXPECT_TRUE(log.Contains("Failed to open")) << "it is no link to something else";
}

TEST_F(PartData, NobodyHasItWriteOverAnotherFileByALinkThatComesLater)
{
	Create();
	WriteWholeFile(dir.File("letter"), "Dear Ann");
	std::filesystem::remove(dir.File("001.part"));
	std::filesystem::create_symlink("letter", dir.File("001.part"));
	EXPECT_EQ(Take(0, "abcd"), 4U);
	EXPECT_EQ(Write(), Outcome::Failed);
	EXPECT_EQ(ReadWholeFile(dir.File("letter")), "Dear Ann");
}

TEST_F(PartData, OnlyMissingBytesAreTaken)
{
	Create();
	EXPECT_EQ(Take(10, "abc"), 3U);
	// Of bytes 8 to 14, the three from 10 to 12 are already held. New are 8, 9, 13 and 14, and
	// what came first stays.
	EXPECT_EQ(Take(8, "1234567"), 4U);
	EXPECT_EQ(Take(8, "7654321"), 0U);
	// The block reaches beyond the end, so even its first byte isn't taken.
	EXPECT_EQ(Take(SIZE - 1, "xy"), 0U);
	EXPECT_EQ(Write(), Outcome::Done);
	EXPECT_EQ(OnDisk(8, 7), "12abc67");
	EXPECT_EQ(Take(8, "7654321"), 0U);
	EXPECT_EQ(std::filesystem::file_size(dir.File("001.part")), SIZE);
}

TEST_F(PartData, WhatComesDuringAWriteFollowsIt)
{
	Create(20);
	Take(0, "abcdefgh");
	const PartWrite write = data.BeginToWrite(milliseconds(1));
	Take(8, "ijkl");
	// This hits bytes that are being written at this moment.
	data.Discard({2, 4}); // they were wrong
	Take(3, "D");
	data.OnWritten(WriteToDisk(write));
	EXPECT_EQ(OnDisk(0, 9), std::string("abcdefgh\0", 9));
	EXPECT_EQ(Ranges(data.GetMissing()), "2-2 4-4 12-19 ");
	// The discard touched the running write, so nothing of it is credited, not even the bytes
	// outside of 2 to 4. The next write brings them again.
	EXPECT_TRUE(data.GetGaps().GetGapSize() == 20) << "none of it is what was written";
	EXPECT_EQ(Write(), Outcome::Done);
	// Bytes 2 and 4 still hold the old letters on the disk, but both lists name them as gaps.
	EXPECT_EQ(OnDisk(0, 12), "abcDefghijkl");
	EXPECT_EQ(Ranges(data.GetGaps()), "2-2 4-4 12-19 ");
}

TEST_F(PartData, ADiskThatRefusesLosesNothing)
{
	Create(100);
	Take(0, "abc");
	Take(50, "xyz");
	{
		// Bytes 0 to 2 lie below the limit of 10 and get through; 50 to 52 don't and stay in
		// memory. So they are a gap, but not missing, and the next write needs no new download.
		const FullDisk full(10);
		EXPECT_EQ(Write(), Outcome::Failed);
	}
	EXPECT_TRUE(log.Contains("Error while saving part-file: "));
	EXPECT_EQ(Ranges(data.GetGaps()), "3-99 ");
	EXPECT_EQ(Ranges(data.GetMissing()), "3-49 53-99 ");
	EXPECT_EQ(Write(), Outcome::Done);
	EXPECT_EQ(OnDisk(50, 3), "xyz");
}

TEST_F(PartData, ManyDownloadsShareTheMemoryWhileTheDiskHangs)
{
	Create();
	Take(0, std::string(PARTSIZE, ' '));
	(void)data.BeginToWrite(milliseconds(0));
	// The write began at 0 and doesn't end. After 4 seconds one part in memory is too much if 50
	// share it, but not for a single one.
	EXPECT_FALSE(data.IsBehind(milliseconds(1'000), 50)) << "it is only busy";
	EXPECT_TRUE(data.IsBehind(milliseconds(4'000), 50));
	EXPECT_FALSE(data.IsBehind(milliseconds(4'000), 1));
}

TEST_F(PartData, NothingIsWrittenIntoADeletedFile)
{
	Create(100);
	Take(0, "abc");
	ASSERT_EQ(Write(), Outcome::Done);
	std::filesystem::rename(dir.File("001.part"), dir.File("away"));
	// The bytes must survive the failure, as the file may come back.
	Take(3, "def");
	EXPECT_EQ(Write(), Outcome::Failed);
	std::filesystem::rename(dir.File("away"), dir.File("001.part"));
	EXPECT_EQ(Write(), Outcome::Done);
	EXPECT_EQ(OnDisk(0, 6), "abcdef");
}

TEST_F(PartData, NothingIsWrittenIntoTheSpaceThatTheUserWantsFree)
{
	Create(3);
	Take(0, "abc");
	CPreferences::CheckDiskspace = true;
	CPreferences::MinFreeDiskSpace = UINT32_MAX;
	EXPECT_EQ(Write(), Outcome::NoSpace);
	// The attempt was at 1 ms, and the next is due 10 seconds later. Until then even the urgent
	// flag doesn't help.
	EXPECT_FALSE(data.IsWriteDue(milliseconds(10'000), true)) << "it is not tried all the time";
	EXPECT_TRUE(data.IsWriteDue(milliseconds(10'001), false));
	// These settings are static and would reach into other tests.
	CPreferences::CheckDiskspace = false;
	CPreferences::MinFreeDiskSpace = 0;
	EXPECT_EQ(Write(), Outcome::Done);
}

TEST_F(PartData, IsWrittenWhenItIsMuchOrOldOrTheLast)
{
	Create(100'000);
	CPreferences::FileBufferSizePref = 1;
	const milliseconds last(1000);
	ASSERT_EQ(Write(last), Outcome::Done);
	EXPECT_FALSE(data.IsWriteDue(milliseconds(61'001), true)) << "there is nothing";
	Take(0, "a");
	EXPECT_TRUE(data.IsWriteDue(last, true));
	// A single byte waits until more than 60 seconds have passed since the write at 1000 ms: not
	// yet at 61'000, but at 61'001.
	EXPECT_FALSE(data.IsWriteDue(milliseconds(61'000), false));
	EXPECT_TRUE(data.IsWriteDue(milliseconds(61'001), false));
	Take(1, std::string(15'000, 'a'));
	EXPECT_TRUE(data.IsWriteDue(last, false));
	ASSERT_EQ(Write(last), Outcome::Done);
	CPreferences::FileBufferSizePref = 255;
	EXPECT_FALSE(data.IsWriteDue(last, false));
	// This completes the file, which makes the write due although the buffer may now be much
	// larger.
	Take(0, std::string(100'000, 'a'));
	EXPECT_TRUE(data.IsWriteDue(last, false));
	CPreferences::FileBufferSizePref = 0;
}

TEST_F(PartData, AHashOverrulesWhatWaitsToBeWritten)
{
	Create(100);
	Take(0, "abcdefgh");
	ASSERT_EQ(Write(), Outcome::Done);
	Take(8, "wrong");
	// Of "wrong" in 8 to 12, the three middle bytes are dropped from memory. The disk keeps its
	// own there, here zeros, and they count as stored.
	data.Accept({9, 11}); // the disk has the right ones already
	ASSERT_EQ(Write(), Outcome::Done);
	EXPECT_EQ(OnDisk(8, 5), std::string("w\0\0\0g", 5));
	EXPECT_EQ(Ranges(data.GetGaps()), "13-99 ");

	Take(20, "again");
	// Bytes 2 to 7 are on the disk and 20 to 22 only in memory; both become missing, while 23 and
	// 24 are still written.
	data.Discard({2, 22});
	EXPECT_EQ(Ranges(data.GetMissing()), "2-22 25-99 ");
	ASSERT_EQ(Write(), Outcome::Done);
	EXPECT_EQ(Ranges(data.GetGaps()), "2-22 25-99 ");
}

TEST_F(PartData, GoesOnAfterARestart)
{
	Create(100);
	Take(0, "abc");
	ASSERT_EQ(Write(), Outcome::Done);
	EXPECT_EQ(Reopen(Stored()), "known");
	EXPECT_EQ(Ranges(data.GetMissing()), "3-99 ");
	EXPECT_EQ(OnDisk(0, 3), "abc");
}

TEST_F(PartData, AFileThatSomebodyChangedIsHashedAgain)
{
	Create(100);
	Take(0, std::string(100, 'a'));
	ASSERT_EQ(Write(), Outcome::Done);
	const PartMet met = Stored();

	PartMet other = met;
	other.fileDate = *met.fileDate - 10; // data that came after the state was stored lies in its gaps
	EXPECT_EQ(Reopen(other), "known");
	// A file 100 seconds newer than its record was changed by somebody, and one that is older than
	// its record isn't the file that was recorded.
	for (const int late : {-100, 1}) {
		other.fileDate = static_cast<uint32_t>(static_cast<int>(*met.fileDate) + late);
		EXPECT_EQ(Reopen(other), "changed");
	}
	other.gaps = {{0, 99}};
	EXPECT_EQ(Reopen(other), "known") << "there is nothing to lose";
	other.gaps = met.gaps;
	// Without a date there is nothing to compare, so the gaps are believed. Without gaps, nothing
	// is known to be complete.
	other.fileDate.reset();
	EXPECT_EQ(Reopen(other), "known");
	other.gaps.reset();
	EXPECT_EQ(Reopen(other), "changed");
	EXPECT_EQ(Ranges(data.GetGaps()), "0-99 ");

	other = met;
	other.fileDate.reset();
	// Gaps can't be right behind the end of the file: what was cut off is missing again.
	std::filesystem::resize_file(dir.File("001.part"), 40);
	EXPECT_EQ(Reopen(other), "known");
	EXPECT_EQ(Ranges(data.GetMissing()), "40-99 ");
	std::filesystem::resize_file(dir.File("001.part"), 140);
	EXPECT_EQ(Reopen(other), "known");
	EXPECT_EQ(std::filesystem::file_size(dir.File("001.part")), 100U);
	EXPECT_TRUE(log.Contains("is too large! Truncating 40 bytes."));

	std::filesystem::remove(dir.File("001.part"));
	EXPECT_EQ(Reopen(met), "missing");
}
