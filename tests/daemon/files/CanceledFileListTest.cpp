#include "daemon/files/CanceledFileList.h"

#include <gtest/gtest.h>

#include "KnownFiles.h"
#include "support/CapturedLog.h"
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
	EXPECT_TRUE(list.Add(HashOf(2)));
	EXPECT_TRUE(list.Add(HashOf(1)));
	EXPECT_TRUE(list.Add(HashOf(3)));
	EXPECT_FALSE(list.Add(HashOf(1)));
	EXPECT_FALSE(list.Add(CMD4Hash()));
	EXPECT_TRUE(list.Remove(HashOf(3)));
	EXPECT_FALSE(list.Remove(HashOf(3)));
	list.Save();
	const std::string content = ReadWholeFile(dir.File("canceled.met"));
	EXPECT_EQ(std::vector<uint8_t>(content.begin(), content.end()), FromHex("21 02000000" + ONE + TWO));
	EXPECT_TRUE(Load().IsCanceledFile(HashOf(1)));
	EXPECT_FALSE(Load().IsCanceledFile(HashOf(3)));
	EXPECT_TRUE(log.Lines().empty());
}

TEST_F(CanceledFileList, ADamagedFileIsReadAsFarAsPossible)
{
	EXPECT_FALSE(LoadFrom("20 01000000" + ONE).IsCanceledFile(HashOf(1)));
	EXPECT_TRUE(log.Contains("WARNING: Canceled file list corrupted, contains invalid header."));
	CCanceledFileList list = LoadFrom("21 04000000" + NONE + ONE + TWO);
	EXPECT_TRUE(list.IsCanceledFile(HashOf(1)) && list.IsCanceledFile(HashOf(2)));
	EXPECT_FALSE(list.IsCanceledFile(CMD4Hash()));
	EXPECT_TRUE(log.Contains("IO error while reading canceled.met file: "));
	const std::string damaged = ReadWholeFile(dir.File("canceled.met"));
	list.Save();
	EXPECT_EQ(ReadWholeFile(dir.File("canceled.met.damaged")), damaged);
}
