/*
 * Exercises a list of hashes that lives in memory and is kept in canceled.met. Each Load builds a
 * new list from the same folder, so what it knows must have gone through the file. The fixture
 * also captures the log, because damage and failed saves show up there.
 */
#include "daemon/files/CanceledFileList.h"

#include <gtest/gtest.h>

#include "KnownFiles.h"
#include "support/CapturedLog.h"
#include "support/FullDisk.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

struct CanceledFileList : testing::Test {
	[[nodiscard]] CCanceledFileList Load() const
	{
		return CCanceledFileList(wxString::FromUTF8(dir.File("")));
	}

	[[nodiscard]] CCanceledFileList LoadFrom(const std::string& hex) const
	{
		const std::vector<uint8_t> content = FromHex(hex);
		WriteWholeFile(dir.File("canceled.met"), {content.begin(), content.end()});
		return Load();
	}

	TempDir dir;
	CapturedLog log;
};

const std::string ONE = "01 000000 00000000 00000000 00000000";
const std::string TWO = "02 000000 00000000 00000000 00000000";
const std::string NONE = "00 000000 00000000 00000000 00000000";

} // namespace

TEST_F(CanceledFileList, RemembersFilesInTheOrderOfTheirHashes)
{
	CCanceledFileList list = Load();
	for (const CMD4Hash& hash : {HashOf(2), HashOf(1), HashOf(3), HashOf(1), CMD4Hash()}) {
		list.Add(hash);
	}
	list.Remove(HashOf(3));
	list.SaveChanges();
	const std::string content = ReadWholeFile(dir.File("canceled.met"));
	// After the byte 21 comes the count, 2 in little-endian order, then 16 bytes for each hash. Of
	// five additions the repeated 1, the empty hash and the removed 3 don't count.
	EXPECT_EQ(std::vector<uint8_t>(content.begin(), content.end()), FromHex("21 02000000" + ONE + TWO));
	EXPECT_TRUE(Load().IsCanceledFile(HashOf(1)));
	EXPECT_FALSE(Load().IsCanceledFile(HashOf(3)));
	EXPECT_TRUE(log.Lines().empty());
}

TEST_F(CanceledFileList, IsSavedAsSoonAsThereIsRoom)
{
	CCanceledFileList list = Load();
	list.Add(HashOf(1));
	{
		const FullDisk full(1);
		list.SaveChanges();
		list.SaveChanges();
	}
	// Two failed saves in a row give one message, and the change stays pending for the next save.
	EXPECT_EQ(log.Lines().size(), 1U);
	list.SaveChanges();
	EXPECT_TRUE(Load().IsCanceledFile(HashOf(1)));
}

TEST_F(CanceledFileList, ADamagedFileIsReadAsFarAsPossible)
{
	EXPECT_FALSE(LoadFrom("20 01000000" + ONE).IsCanceledFile(HashOf(1)));
	EXPECT_TRUE(log.Contains("WARNING: Canceled file list corrupted, contains invalid header."));
	// Four entries are promised but three follow. The two real ones are kept, and the empty one is
	// skipped.
	CCanceledFileList list = LoadFrom("21 04000000" + NONE + ONE + TWO);
	EXPECT_TRUE(list.IsCanceledFile(HashOf(1)) && list.IsCanceledFile(HashOf(2)));
	EXPECT_FALSE(list.IsCanceledFile(CMD4Hash()));
	EXPECT_TRUE(log.Contains("IO error while reading canceled.met file: "));
	const std::string damaged = ReadWholeFile(dir.File("canceled.met"));
	// Without a change nothing is written, so the damaged file needs no copy yet.
	list.SaveChanges();
	EXPECT_FALSE(std::filesystem::exists(dir.File("canceled.met.damaged")));
	list.Remove(HashOf(1));
	list.SaveChanges();
	EXPECT_EQ(ReadWholeFile(dir.File("canceled.met.damaged")), damaged);
}
