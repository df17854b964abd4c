/*
 * Writes search conditions as hex text in their packed form, has them read into a tree, and checks
 * what the tree does. The trees are matched against a file entry or asked for the words that a
 * name must have, and malformed input has to end in an exception. Operators stand before their two
 * operands, so conditions nest by mere concatenation.
 */
#include "kademlia/net/SearchTerm.h"

#include <gtest/gtest.h>

#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Entry.h"
#include "libs/common/Exceptions.h"
#include "support/Hex.h"
#include "support/Mutate.h"

using namespace Kademlia;

namespace {

/// The packed form of a text: its length, and its letters.
std::string Text(const std::string& text)
{
	// The length has two bytes, the low one first. The high one is fixed at 0, so a text may have
	// at most 255 bytes, counted in UTF-8: "SÜDEN" has six.
	return HexOf(BytesOf(std::string{static_cast<char>(text.size()), 0} + text)) + " ";
}

std::unique_ptr<SSearchTerm> Read(const std::string& hex)
{
	const std::vector<uint8_t> bytes = FromHex(hex);
	CMemFile file{std::span<const uint8_t>(bytes)};
	return CreateSearchExpressionTree(file);
}

TEST(KadSearchTerm, FindsWhatFitsAndNothingElse)
{
	CEntry file;
	file.m_size = 200'000'000;
	// Capitals and umlauts are there to show that case doesn't matter: "SÜDEN" and "video" have to
	// fit too.
	file.SetName("Straße im Süden.Part1.AVI");
	file.m_taglist = {CTagString(TAG_FILETYPE, "Video"), CTagInt64(TAG_SOURCES, 7)};

	const std::string south = "01" + Text("SÜDEN");
	const std::string north = "01" + Text("norden");
	const std::string size = " 24";
	// After "00" comes the operator: 00 wants both operands, 01 either, 02 the first without the
	// second. A number condition has its value with the low byte first, then the comparison, then
	// the tag: 00E1F505 is 0x05F5E100, or 100,000,000.
	for (const auto& [condition, isMet] : std::vector<std::pair<std::string, bool>>{
	         {south, true}, {north, false}, {"01" + Text("part1 straße"), true}, {"01" + Text("..."), false},
	         {"00 00" + south + north, false}, {"00 01" + north + south, true},
	         {"00 02" + south + north, true}, {"00 02" + south + south, false},
	         {"02" + Text("video") + "25", true}, {"02" + Text("audio") + "25", false},
	         {"02" + Text("avi") + "26", true}, {"02" + Text("part1") + "26", false},
	         {"03 00E1F505 01" + size, true},          // > 100,000,000
	         {"08 00C2EB0B00000000 00" + size, true},  // = 200,000,000
	         {"08 00C2EB0B00000000 05" + size, false}, // <>
	         {"03 07000000 03 35", true},              // >= 7 sources
	         {"03 07000000 02 35", false},             // < 7 sources
	         {"03 00000000 03 42", false},             // no such tag
	     }) {
		EXPECT_EQ(file.SearchTermsMatch(*Read(condition)), isMet) << condition;
	}
}

TEST(KadSearchTerm, NonsenseAndEndlessConditionsAreRefused)
{
	std::string deep = "01" + Text("word");
	// Each round puts one more operator around the whole, with the old condition as its first
	// operand. 23 nested operators are accepted, and the 24th is refused.
	for (int level = 0; level < 23; ++level) {
		deep = "00 00" + deep + "01" + Text("word");
	}
	EXPECT_NO_THROW(Read(deep));
	EXPECT_THROW(Read("00 00" + deep + "01" + Text("word")), CInvalidPacket);

	std::string words;
	for (int i = 0; i < 100; ++i) {
		words += "a ";
	}
	EXPECT_THROW(Read("01" + Text(words)), CInvalidPacket);
	EXPECT_THROW(Read("04"), CInvalidPacket);
	EXPECT_THROW(Read("00 03"), CInvalidPacket);
	EXPECT_THROW(Read("03 01000000 06 24"), CInvalidPacket);
	// The second operand is missing, so the data ends too early, which is another exception than
	// that for a wrong value.
	EXPECT_THROW(Read("00 00" + ("01" + Text("word"))), CEOFException);
}

TEST(KadSearchTerm, WordsThatANameMustHave)
{
	const std::string a = "01" + Text("aaa");
	const std::string b = "01" + Text("bbb");
	const auto demanded = [](const std::string& condition) { return GetDemandedWords(*Read(condition)); };
	EXPECT_EQ(demanded("00 00" + a + b), (std::vector<wxString>{"aaa", "bbb"}));
	// Either word is enough here, so neither is demanded. With "00 02" only the first is, as the
	// second must be absent.
	EXPECT_EQ(demanded("00 01" + a + b), std::vector<wxString>());
	EXPECT_EQ(demanded("00 02" + a + b), std::vector<wxString>{"aaa"});
}

} // namespace
