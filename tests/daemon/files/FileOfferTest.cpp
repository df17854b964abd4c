/*
 * Writes three files, one of them above 4 GiB, into an offer in memory and checks how many the
 * byte limit and the reader's abilities let in.
 */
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
	const std::vector<CKnownFile*> files{&small, &large, &other};
	const auto write = [&](const OfferReader& reader, std::size_t limit) {
		CMemFile out;
		WriteFileOffer(out, files, reader, limit);
		out.Rewind();
		return std::pair(out.ReadUInt32(), out.GetLength());
	};
	const auto [count, size] = write({}, 2'000);
	EXPECT_EQ(count, 3U);
	EXPECT_EQ(write({}, size), std::pair(count, size));
	EXPECT_EQ(write({}, size - 1).first, 2U);
	// The four-byte count is written even where it exceeds the limit, so a limit of 3 gives count
	// 0 and length 4.
	EXPECT_EQ(write({}, 3), (std::pair<uint32_t, uint64_t>(0, 4)));
	EXPECT_EQ(write({.acceptsLargeFiles = false}, 2'000).first, 2U);
}
