/*
 * Checks how collections of files are read, be they binary records or lines of text with links.
 * Most tests turn the result back into links and compare the text, so that both forms can be held
 * against the same expectation. Others look at damaged, very long or mutated input, which must
 * neither stop the reader nor cost it much time.
 */
#include "gui/shared/Collection.h"

#include <ctime>

#include <gtest/gtest.h>

#include "libs/common/TextEncoding.h"
#include "support/Hex.h"
#include "support/Mutate.h"

namespace {

const std::string HASH = "0123456789abcdef0123456789abcdef";

// Each link is followed by a space, so a result also shows how many files were read, and an empty
// one that there were none.
std::string Links(const std::vector<uint8_t>& content)
{
	std::string links;
	for (const LinkedFile& file : ReadCollection(content).files) {
		links += CreateED2kLink(file).utf8_string() + " ";
	}
	return links;
}

/// A collection of one file, whose name has one letter.
std::vector<uint8_t> OneFile(const std::string& size, const std::string& name = "91 01 61")
{
	return FromHex("01000000 00000000 01000000 03000000 90 28" + HASH + name + size);
}

} // namespace

TEST(Collection, RecordsAndLinksNameTheSameFiles)
{
	EXPECT_EQ(Links(OneFile("83 02 05000000")), "ed2k://|file|a|5|0123456789ABCDEF0123456789ABCDEF|/ ");
	EXPECT_EQ(Links(BytesOf("x\r\ned2k://|file|a|5|" + HASH + "|/\r\n")),
	    "ed2k://|file|a|5|0123456789ABCDEF0123456789ABCDEF|/ ");
	EXPECT_EQ(Links(BytesOf(std::string(UTF8_MARK) + "ed2k://|file|a|5|" + HASH + "|/")),
	    "ed2k://|file|a|5|0123456789ABCDEF0123456789ABCDEF|/ ")
	    << "as some editors save it";
	// This size is 2^32, the first that doesn't fit into 32 bits. Cut to them it would be 0.
	EXPECT_EQ(Links(OneFile("8B 02 0000000001000000")),
	    "ed2k://|file|a|4294967296|0123456789ABCDEF0123456789ABCDEF|/ ");
}

TEST(Collection, WhatWouldMakeAnotherLinkIsLeftOut)
{
	EXPECT_EQ(Links(OneFile("83 02 00000000")), "");
	// A link separates its fields with this character, so a name that contains it would shift the
	// size and the hash.
	EXPECT_EQ(Links(OneFile("83 02 05000000", "91 01 7C")), ""); // "|"
	EXPECT_EQ(Links(FromHex("01000000 00000000 01000000 02000000 91 01 61 89 02 05")), "");
	EXPECT_EQ(Links(FromHex("01000000 00000000 01040000")), "");
}

TEST(Collection, OneThatEndsTooEarlySaysSo)
{
	const std::string file = "03000000 90 28" + HASH + "91 01 61 83 02 05000000";
	const auto read = [&](const std::string& files) {
		return ReadCollection(FromHex("01000000 00000000 02000000" + files));
	};
	EXPECT_TRUE(read(file + file).isWhole);
	// The second record breaks off within its hash. The first one is kept all the same.
	const Collection half = read(file + "03000000 90 28 0123");
	EXPECT_FALSE(half.isWhole);
	EXPECT_EQ(half.files.size(), 1U);
}

TEST(Collection, MillionsOfLinesThatNameNothingAreReadAtOnce)
{
	std::string lines;
	// A line has 14 characters, so 16 MiB hold about 1.2 million of them.
	while (lines.size() < (std::size_t{16} << 20)) {
		lines += "ed2k://|file|\n";
	}
	// std::clock counts processor time, so waiting for other programs doesn't count against the
	// limit.
	const std::clock_t start = std::clock();
	EXPECT_EQ(Links(BytesOf(lines + "ed2k://|file|a|5|" + HASH + "|p=damaged|/")),
	    "ed2k://|file|a|5|0123456789ABCDEF0123456789ABCDEF|/ ");
	EXPECT_LT(std::clock() - start, 3 * CLOCKS_PER_SEC);
}

TEST(Collection, AnEndlessNameIsShortened)
{
	const std::string link = "ed2k://|file|" + std::string(1'000'000, 'n') + ".avi|5|" + HASH + "|/";
	// 251 letters and the four characters of ".avi" make 255. The name is cut before its
	// extension, so the type of the file stays known.
	EXPECT_EQ(ReadCollection(BytesOf(link)).files.at(0).name.GetNative(), std::string(251, 'n') + ".avi");
}

TEST(Collection, AnyBytesAreRead)
{
	// The result doesn't matter here. The test passes if the reader returns for each input.
	ForEachMutation({OneFile("83 02 05000000"), BytesOf("ed2k://|file|a|5|" + HASH + "|/\n")},
	    [](std::span<const uint8_t> input) { (void)ReadCollection(input); });
}
