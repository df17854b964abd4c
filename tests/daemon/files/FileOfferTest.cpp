#include "daemon/files/FileOffer.h"

#include <gtest/gtest.h>

#include "KnownFiles.h"
#include "daemon/files/OfferedFile.h"
#include "data/MemFile.h"

TEST(FileOffer, EverybodyGetsAsManyFilesAsFit)
{
	constexpr uint64_t LARGE = 5'000'000'000;
	const Configuration config;
	CKnownFile small(SmallFile("a.avi"));
	CKnownFile large(SmallFile("b.avi", 2, 0x01020304, LARGE));
	CKnownFile other(SmallFile("c.avi"));
	const auto write = [](const CFileOffer& offer, std::size_t limit) {
		CMemFile out;
		offer.Write(out, limit);
		out.Rewind();
		return std::pair(out.ReadUInt32(), out.GetLength());
	};
	const std::vector<CKnownFile*> files{&small, &large, &other};
	const CFileOffer all(files, {}, 2'000);
	const auto [count, size] = write(all, 2'000);
	EXPECT_EQ(count, 3U);
	EXPECT_EQ(write(all, size), std::pair(count, size));
	EXPECT_EQ(write(all, size - 1).first, 2U);
	EXPECT_EQ(write(all, 3), (std::pair<uint32_t, uint64_t>(0, 4)));
	EXPECT_EQ(write(CFileOffer(files, {}, size - sizeof(uint32_t) - 1), 2'000).first, 2U);
	EXPECT_EQ(write(CFileOffer(files, {.acceptsLargeFiles = false}, 2'000), 2'000).first, 2U);
}
