/*
 * Writes, breaks and moves the file that keeps the transfer totals, and looks at what is read
 * back. Totals opens the file anew, so it shows what was stored and not what another object still
 * holds in memory.
 */
#include "daemon/statistics/StatisticsFile.h"

#include <gtest/gtest.h>

#include "app/ConfigFile.h"
#include "support/CapturedLog.h"
#include "support/TempDir.h"

namespace {

using namespace std::string_literals;

struct Fixture {
	TempDir dir;
	std::string path = dir.File("statistics.dat");
	std::string obstacle = dir.File(".statistics.dat.new"); ///< in the way of new content
	std::unique_ptr<CConfigFile> config = CConfigFile::Open(dir.File("orvex.conf"));

	CStatisticsFile Open() { return {CPath(path), *config}; }
	std::string Totals()
	{
		const auto totals = Open().GetTotals();
		return std::to_string(totals.uploaded) + " " + std::to_string(totals.downloaded);
	}
};

// A zero byte, then both totals as 64-bit numbers, low byte first: E8 03 is 0x3E8, or 1000. The
// suffix s keeps the zero bytes, at which a plain literal would end.
const std::string STORED = "\0\xE8\x03\0\0\0\0\0\0\xD0\x07\0\0\0\0\0\0"s;

} // namespace

TEST(StatisticsFile, KeepsTheTotals)
{
	Fixture f;
	EXPECT_EQ(f.Totals(), "0 0");
	CStatisticsFile file = f.Open();
	file.Save();
	EXPECT_FALSE(std::filesystem::exists(f.path)); // nothing to save
	file.AddUploaded(1000);
	file.AddDownloaded(2000);
	file.Save();
	EXPECT_EQ(ReadWholeFile(f.path), STORED);
	EXPECT_EQ(f.Totals(), "1000 2000");
}

TEST(StatisticsFile, ABrokenFileCountsAsEmptyAndIsKept)
{
	Fixture f;
	const CapturedLog log;
	WriteWholeFile(f.path, "\1" + STORED.substr(1));
	EXPECT_EQ(f.Totals(), "0 0");
	EXPECT_TRUE(log.Lines().empty());
	// One byte short of the 17. This is logged, whereas the different first byte above was not.
	WriteWholeFile(f.path, STORED.substr(0, 16));
	EXPECT_EQ(f.Totals(), "0 0");
	EXPECT_TRUE(log.Contains("Error while reading statistics.dat : "));
	CStatisticsFile file = f.Open();
	file.AddUploaded(5);
	file.Save();
	EXPECT_EQ(f.Totals(), "5 0");
	EXPECT_EQ(ReadWholeFile(f.path + ".damaged"), STORED.substr(0, 16));
}

TEST(StatisticsFile, AFailedSaveIsTriedAgain)
{
	Fixture f;
	const CapturedLog log;
	CStatisticsFile file = f.Open();
	file.AddUploaded(1000);
	file.AddDownloaded(2000);
	// A directory in the place of the new content makes the save fail; the second save must write
	// without any further change.
	std::filesystem::create_directory(f.obstacle);
	file.Save();
	std::filesystem::remove(f.obstacle);
	file.Save();
	EXPECT_EQ(f.Totals(), "1000 2000");
}

TEST(StatisticsFile, OldTotalsMoveOutOfTheConfigurationOnceTheyAreSafe)
{
	Fixture f;
	const CapturedLog log;
	WriteWholeFile(f.path, STORED);
	f.config->Write("/Statistics/TotalUploadedBytes", "5000");
	f.config->Write("/Statistics/TotalDownloadedBytes", "12a");

	std::filesystem::create_directory(f.obstacle);
	EXPECT_EQ(f.Totals(), "1000 2000");
	EXPECT_TRUE(f.config->HasEntry("/Statistics/TotalUploadedBytes"));

	std::filesystem::remove(f.obstacle);
	// 5000 is added to the stored 1000, while 12a is no number and adds nothing. The entries must
	// be gone afterwards, or the next opening would give 11000.
	EXPECT_EQ(f.Totals(), "6000 2000");
	EXPECT_FALSE(f.config->HasGroup("/Statistics"));
	EXPECT_EQ(f.Totals(), "6000 2000");
}
