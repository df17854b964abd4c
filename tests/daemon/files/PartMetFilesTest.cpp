/*
 * Checks the records that lie beside the data of downloads: how they are numbered, listed, loaded,
 * saved and removed. CPartMetSaver takes records with Save and writes them in the background;
 * Finish waits for them and tells whether all were written. Many tests therefore make a .part file
 * first, because a record without data isn't saved. The later tests take away the disk, the space
 * or the whole program and look at what a restart would find.
 */
#include "daemon/files/PartMetFiles.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include <gtest/gtest.h>

#include "FlushedFiles.h"
#include "daemon/files/PartData.h"
#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetSaver.h"
#include "daemon/files/PartWritingTask.h"
#include "daemon/files/SourceSeeds.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"
#include "support/FullDisk.h"
#include "support/KillAfter.h"
#include "support/Patience.h"
#include "support/TempDir.h"

namespace fs = std::filesystem;

namespace {

struct PartMetFiles : testing::Test {
	[[nodiscard]] CPath Path(const std::string& name) const
	{
		return CPath(wxString::FromUTF8(dir.File(name)));
	}
	[[nodiscard]] std::string Content(const std::string& name) const { return ReadWholeFile(dir.File(name)); }

	void MakeFiles(const std::vector<std::string>& names) const
	{
		for (const std::string& name : names) {
			WriteWholeFile(dir.File(name), "");
		}
	}

	// A download of 100 bytes of which nothing is there yet.
	static PartMet Met(const wxString& name = "film.avi")
	{
		PartMet met;
		met.fileHash[0] = 1;
		met.name = name;
		met.size = 100;
		met.gaps = {{0, 99}};
		return met;
	}

	static std::string Record(const wxString& name)
	{
		const std::vector<uint8_t> content = WritePartMet(Met(name));
		return {content.begin(), content.end()};
	}

	/// The name that the download has after a start.
	[[nodiscard]] wxString Load() const
	{
		const std::optional<PartMet> met = LoadPartMet(Path("001.part.met"));
		return !met ? wxString("nothing") : met->name + (met->gaps ? "" : " in parts");
	}

	TempDir dir;
	CapturedLog log;
};

} // namespace

TEST_F(PartMetFiles, ANumberIsFreeWhenNoFileOfItIsLeft)
{
	CPartMetNumbers numbers;
	const auto next = [&] { return numbers.FindFree(Path("")).GetFullName().GetRaw(); };
	EXPECT_EQ(next(), "001.part.met");
	// Each of these leftovers blocks its number, whichever file it is.
	MakeFiles({"001.part", "002.part.met.bak", "003.part.met", "004.part.met.seeds"});
	EXPECT_EQ(next(), "005.part.met");
	MakeFiles({"006.part.met"});
	EXPECT_EQ(next(), "007.part.met");
	fs::remove(dir.File("001.part")); // its disk has gone, but the download is still listed
	fs::remove(dir.File("003.part.met"));
	numbers.LookAgain();
	// 001 was given out and not released, so it stays taken without a file. 003 was blocked by its
	// file alone.
	EXPECT_EQ(next(), "003.part.met");
	numbers.Release(Path("001.part.met"));
	// Releasing a number doesn't turn the search back; LookAgain does.
	EXPECT_EQ(next(), "008.part.met");
	numbers.LookAgain();
	EXPECT_EQ(next(), "001.part.met");
	for (int number = 3; number < 1000; ++number) {
		// Adding 1000 and cutting off the first digit pads with zeros: 3 becomes 1003 and then
		// 003.
		MakeFiles({std::to_string(1000 + number).substr(1) + ".part"});
	}
	EXPECT_EQ(next(), "1000.part.met");
	fs::create_directory(dir.File("other"));
	// Each folder has its own numbers.
	EXPECT_EQ(numbers.FindFree(Path("other")).GetFullName().GetRaw(), "001.part.met");
	// The number has 16 bits: 70000 - 65536 = 4464.
	EXPECT_EQ(GetPartMetNumber(CPath("70000.part.met")), 4464);
	EXPECT_EQ(GetPartMetNumber(CPath("abc.part.met")), 0);
}

TEST_F(PartMetFiles, ADownloadIsListedAlsoWhenOnlyACopyIsLeft)
{
	// 010 has two files but is listed once. 002 and 003 have only a copy, but also their data. 004
	// has a copy without data and has ended; 005 has data without a record.
	MakeFiles({"010.part.met", "010.part.met.bak", "002.part.met.bak", "002.part", "003.part.met.backup",
	    "003.part", "004.part.met.bak", "005.part"});
	fs::create_directory(dir.File("006.part.met"));
	wxString names;
	for (const CPath& metFile : ListPartMets(Path(""))) {
		names += metFile.GetFullName().GetRaw() + " ";
	}
	EXPECT_EQ(names, "002.part.met 003.part.met 010.part.met ");
	EXPECT_EQ(ListEndedPartMets(Path("")), std::vector{Path("004.part.met")});
}

TEST_F(PartMetFiles, TheFirstWholeRecordCounts)
{
	const std::string good = Record("good");
	// The cut takes the end of the record, so the name can still be read but the gaps can't. Load
	// shows this as "in parts".
	const std::string cut = Record("cut").substr(0, good.size() - 5);
	WriteWholeFile(dir.File("001.part.met"), good);
	EXPECT_EQ(Load(), "good");
	EXPECT_TRUE(log.Lines().empty());

	WriteWholeFile(dir.File("001.part.met.bak"), Record("copy"));
	// Even the cut record, which could be read in parts, must give way to a whole copy.
	for (const std::string& damaged : {std::string(), std::string(300, '\0'), cut, std::string("\xE0")}) {
		WriteWholeFile(dir.File("001.part.met"), damaged);
		EXPECT_EQ(Load(), "copy");
	}
	fs::remove(dir.File("001.part.met"));
	EXPECT_EQ(Load(), "copy");

	// With no whole record left, the readable part of a damaged one is better than nothing.
	WriteWholeFile(dir.File("001.part.met"), cut);
	WriteWholeFile(dir.File("001.part.met.bak"), std::string(300, '\0'));
	EXPECT_EQ(Load(), "cut in parts");
	WriteWholeFile(dir.File("001.part.met"), "");
	EXPECT_EQ(Load(), "nothing");
}

TEST_F(PartMetFiles, AreSavedWithACopyAndRemovedTogether)
{
	MakeFiles({"001.part", "001.part.met.seeds"});
	CPartMetSaver saver;
	saver.Save(Path("001.part.met"), Met());
	EXPECT_TRUE(saver.Finish());
	EXPECT_EQ(Load(), "film.avi");
	EXPECT_EQ(Content("001.part.met.bak"), Content("001.part.met"));
	saver.RemoveFiles(Path("001.part.met"));
	EXPECT_TRUE(saver.Finish());
	EXPECT_TRUE(fs::is_empty(dir.Path()));
}

TEST_F(PartMetFiles, ARecordIsWrittenWhenTheDataThatItSpeaksOfIsOnTheDisk)
{
	// Forgets what was flushed so far, so that the list begins with StorePartMet.
	MakeFiles({"001.part"});
	(void)TakeFlushedFiles();
	ASSERT_FALSE(StorePartMet(Path("001.part.met"), WritePartMet(Met())));
	const std::vector<std::string> flushed = TakeFlushedFiles();
	ASSERT_GE(flushed.size(), 2U);
	// If the record came first, a crash between the two could leave a record that calls bytes
	// complete which never reached the disk.
	EXPECT_EQ(flushed[0], "001.part");
	EXPECT_EQ(flushed[1], ".001.part.met.new");
}

TEST_F(PartMetFiles, AreNobodyElsesBusiness)
{
	MakeFiles({"001.part", "002.part"});
	ASSERT_FALSE(StorePartMet(Path("001.part.met"), WritePartMet(Met("how to leave my job.pdf"))));
	(void)NoteCopy(Path("001.part.met"), Path("how to leave my job.pdf"));
	SaveSourceSeeds(Path("001.part.met"), "", std::vector<NamedSource>(1), 0);
	CPartMetSaver saver;
	saver.Save(Path("002.part.met"), Met("how to leave my job.pdf"));
	EXPECT_TRUE(saver.Finish());
	// This one wasn't written by the program; loading it has to leave it to its owner alone.
	WriteWholeFile(dir.File("003.part.met"), Record("how to leave my job.pdf")); // from a backup
	EXPECT_TRUE(LoadPartMet(Path("003.part.met")));
	int records = 0;
	for (const fs::directory_entry& file : fs::directory_iterator(dir.Path())) {
		// The extension is what follows the last dot, so this skips the data but not 001.part.met.
		if (file.path().extension() != ".part") {
			++records;
			EXPECT_EQ(file.status().permissions(), fs::perms::owner_read | fs::perms::owner_write) << file;
		}
	}
	// Makes sure that the loop has seen the records and didn't pass for want of files.
	EXPECT_EQ(records, 7);
}

TEST_F(PartMetFiles, HundredsAreSavedTogether)
{
	// The first run creates the records and the second replaces them. The third waits until the
	// saver is done by itself, before Finish could push it.
	for (const std::string run : {"first ", "second ", "in the background "}) {
		CPartMetSaver saver;
		for (int number = 100; number < 500; ++number) {
			const std::string name = std::to_string(number) + ".part";
			MakeFiles({name});
			saver.Save(Path(name + ".met"), Met(run + name));
		}
		EXPECT_TRUE(run != "in the background " || ComesTrue([&] { return !saver.HasRecords(); }));
		EXPECT_TRUE(saver.Finish());
		for (int number = 100; number < 500; ++number) {
			const std::string name = std::to_string(number) + ".part";
			const std::optional<PartMet> met = LoadPartMet(Path(name + ".met"));
			ASSERT_TRUE(met);
			EXPECT_EQ(met->name, run + name);
			EXPECT_TRUE(fs::exists(dir.File(name + ".met.bak")));
		}
	}
}

TEST_F(PartMetFiles, AreSavedInTheBackgroundAndAgainAfterAFullDisk)
{
	MakeFiles({"001.part"});
	EventLoop loop;
	CPartMetSaver saver(std::chrono::milliseconds(10));
	{
		// The record is longer than 20 bytes, so it can't be written. No cut file may remain under
		// its name.
		const FullDisk full(20);
		saver.Save(Path("001.part.met"), Met("old"));
		EXPECT_TRUE(loop.RunUntil([&] { return log.Contains("IO failure while saving partfile: "); }));
		EXPECT_FALSE(fs::exists(dir.File("001.part.met")));
	}
	// Nobody calls Save again: the saver has kept the record and tries once more when there is
	// room.
	EXPECT_TRUE(loop.RunUntil([&] { return fs::exists(dir.File("001.part.met.bak")); }));
	saver.Save(Path("001.part.met"), Met("new"));
	EXPECT_TRUE(loop.RunUntil([&] { return Load() == "new"; }));
}

TEST_F(PartMetFiles, AreSavedWhenTheirDiskIsBack)
{
	MakeFiles({"001.part"});
	EventLoop loop;
	CPartMetSaver saver(std::chrono::milliseconds(10));
	// The name is extended and not a path below it, so the folder moves to a place beside itself.
	const fs::path away = dir.Path().string() + " away";
	fs::rename(dir.Path(), away);
	saver.Save(Path("001.part.met"), Met("renamed meanwhile"));
	EXPECT_TRUE(loop.RunUntil([&] { return log.Contains("IO failure while saving partfile: "); }));
	fs::rename(away, dir.Path());
	EXPECT_TRUE(loop.RunUntil([&] { return Load() == "renamed meanwhile"; }));
}

TEST_F(PartMetFiles, ADiskThatIsAwayIsToldOnceWhileAnotherWorks)
{
	MakeFiles({"001.part"});
	CPartMetSaver saver;
	for (const wxString name : {"first", "second"}) {
		saver.Save(Path("away/001.part.met"), Met(name));
		EXPECT_FALSE(saver.Finish());
		saver.Save(Path("001.part.met"), Met(name));
		// Finish still fails because of the record for the missing folder, but that must not hold
		// up this one, as Load shows.
		EXPECT_FALSE(saver.Finish());
		EXPECT_EQ(Load(), name);
	}
	// Four calls of Finish have failed, and two records went to the missing folder, yet there is
	// one message.
	EXPECT_EQ(std::ranges::count_if(log.Lines(),
	              [](const std::string& line) { return line.starts_with("IO failure while saving"); }),
	    1);
}

TEST_F(PartMetFiles, MoveWhenTheRecordIsWritten)
{
	MakeFiles({"001.part"});
	const CPath metFile = Path("001.part.met");
	CPartMetSaver saver;
	saver.Save(metFile, Met());
	// There is no Finish here: once IsAtWorkOn denies it, the record must already be on the disk
	// and its files may be moved.
	EXPECT_TRUE(ComesTrue([&] { return !saver.IsAtWorkOn(metFile); }));
	EXPECT_EQ(Load(), "film.avi");
}

TEST_F(PartMetFiles, ACompletedDownloadDoesNotComeBack)
{
	CPartMetSaver saver;
	saver.Save(Path("001.part.met"), Met());
	EXPECT_TRUE(saver.Finish());
	// With neither data nor record, the download is taken as completed: the late save is dropped
	// without a word and isn't a failure.
	EXPECT_TRUE(fs::is_empty(dir.Path()));
	const std::string lost = "ERROR while saving partfile: .part file not found (001.part.met ==> film.avi)";
	EXPECT_FALSE(log.Contains(lost));

	// A record without its data is a loss, so this time it is told. Finish succeeds all the same,
	// as there is nothing left to write.
	MakeFiles({"001.part.met"});
	saver.Save(Path("001.part.met"), Met());
	EXPECT_TRUE(saver.Finish());
	EXPECT_TRUE(log.Contains(lost));
}

TEST_F(PartMetFiles, OnlyTheDataBringsAnEndedDownloadBack)
{
	WriteWholeFile(dir.File("001.part"), "data");
	WriteWholeFile(dir.File("001.part.met"), Record("new"));
	WriteWholeFile(dir.File("001.part.met.bak"), Record("old"));
	// The record survives only as a copy. While the data is there, the copy still counts; without
	// it, the download is no longer listed, as a .part.met would be.
	EndPartMet(Path("001.part.met"));
	EXPECT_EQ(ListPartMets(Path("")), std::vector{Path("001.part.met")});
	EXPECT_EQ(Load(), "new");
	fs::remove(dir.File("001.part"));
	EXPECT_TRUE(ListPartMets(Path("")).empty());
}

TEST_F(PartMetFiles, ANoteThatCameWithDownloadsDeletesNothingElse)
{
	// A note holds two paths with a zero byte between them. The names have a leading dot, a
	// trailing .new or neither, but not both; such files must stay, while the note itself goes.
	for (const char* other : {"letter", ".letter", "letter.new"}) {
		WriteWholeFile(dir.File(other), "dear");
		WriteWholeFile(dir.File("001.part.met.copy"), dir.File("film") + '\0' + dir.File(other));
		ForgetCopy(Path("001.part.met"));
		EXPECT_EQ(Content(other), "dear");
		EXPECT_FALSE(fs::exists(dir.File("001.part.met.copy")));
	}
}

TEST_F(PartMetFiles, OnlyDataKeepsADownloadWithoutARecord)
{
	MakeFiles({"001.part", "002.part", "003.part", "003.part.met.bak", "somebody else's.part"});
	fs::resize_file(dir.File("002.part"), 1'000'000); // a hole
	WriteWholeFile(dir.File("004.part"), "data");
	const std::vector<CPath> found = ListUnbornPartMets(Path(""));
	// An empty file and one that is a hole hold no data. 003 has a copy of its record, 004 has
	// data, and the last name has no number. The set leaves the order open.
	EXPECT_EQ(std::set(found.begin(), found.end()), (std::set{Path("001.part.met"), Path("002.part.met")}));
}

TEST_F(PartMetFiles, TellTheTruthAfterAKill)
{
	constexpr uint64_t SIZE = 1'000'000;
	// The kills come after 14 to 140 steps of the 500 that the loop would take, each time in a new
	// folder.
	for (unsigned steps = 1; steps <= 10; ++steps) {
		const TempDir temp;
		const CPath metFile(wxString::FromUTF8(temp.File("001.part.met")));
		KillAfter(steps * 14, [&](const std::function<void()>& onStep) {
			// Saver and data live only in the function that is killed, so the checks below know
			// nothing but what reached the disk.
			CPartMetSaver saver;
			CPartData data;
			PartMet met = Met();
			WriteWholeFile(temp.File("001.part"), "");
			data.Begin(SIZE);
			data.OnCreated(PartDataPath(metFile), 0);
			for (uint64_t start = 0; start < SIZE; start += 2000) { // every second thousand
				data.Take(start, std::vector<uint8_t>(1000, 'x'));
				// Write, store, then save: the record may lag behind the data, but must not run
				// ahead of it.
				data.OnWritten(WriteToDisk(data.BeginToWrite({})));
				data.StoreIn(met);
				saver.Save(metFile, met);
				onStep();
			}
		});
		const std::optional<PartMet> met = LoadPartMet(metFile);
		if (!met) {
			continue; // killed before the first save
		}
		CPartData data;
		const CPath dataFile = PartDataPath(metFile);
		(void)data.GoOnWith(dataFile, *met, FindPartData(dataFile, *met));
		const std::string bytes = ReadWholeFile(temp.File("001.part"));
		for (uint64_t start = 0; start < SIZE; start += 1000) {
			// Only what the record calls complete is compared. Data that lies in a gap is merely
			// loaded again.
			if (data.GetGaps().IsComplete(start, start + 999)) {
				EXPECT_EQ(bytes.substr(start, 1000), std::string(1000, 'x')) << start;
			}
		}
	}
}
