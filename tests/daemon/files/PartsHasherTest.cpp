#include "daemon/files/PartsHasher.h"

#include <gtest/gtest.h>

#include "data/CFile.h"
#include "data/PartSize.h"
#include "libs/common/Exceptions.h"
#include "support/TempDir.h"

namespace {

struct PartsHasher : testing::Test {
	PartsHasher()
	{
		WriteWholeFile(dir.File("file"), "");
		std::filesystem::resize_file(dir.File("file"), 4 * PARTSIZE);
		EXPECT_TRUE(file.Open(CPath(wxString::FromUTF8(dir.File("file")))));
	}

	TempDir dir;
	CFile file;
	std::vector<CMD4Hash> hashes{4};
};

} // namespace

TEST_F(PartsHasher, AStopInTheMiddleEndsAllThreads)
{
	int asked = 0;
	EXPECT_FALSE(CPartsHasher(file, 4 * PARTSIZE, nullptr, hashes).Run([&] { return ++asked > 2; }, 3));
	EXPECT_EQ(asked, 3);
	EXPECT_TRUE(hashes[2].IsEmpty());
}

TEST_F(PartsHasher, AFileThatShrinksMeanwhileIsAnError)
{
	const auto cutOnce = [&] {
		std::filesystem::resize_file(dir.File("file"), PARTSIZE + 1);
		return false;
	};
	EXPECT_THROW((void)CPartsHasher(file, 4 * PARTSIZE, nullptr, hashes).Run(cutOnce, 3), CEOFException);
}
