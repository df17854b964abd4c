/*
 * Checks tags and lists of tags in their binary form. A written tag has a type byte with its
 * highest bit set, a name id of one byte, four further bytes and then the value; a list puts its
 * count before them in a single byte. ReadOne turns bytes into a tag and Written turns a list into
 * bytes, so that tests can compare both directions. Input that makes no sense ends in
 * CInvalidPacket or CEOFException.
 */
#include "data/TagList.h"

#include <gtest/gtest.h>

#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "support/Asserts.h"
#include "support/CapturedLog.h"
#include "support/Hex.h"
#include "support/Mutate.h"

namespace {

CTag ReadOne(const std::vector<uint8_t>& bytes, bool optUTF8 = true)
{
	CMemFile file(bytes);
	CTag tag(file, optUTF8);
	// A tag that leaves bytes over would shift all that follow it in a list.
	EXPECT_TRUE(file.Eof()) << HexOf(bytes);
	return tag;
}

std::string RefusalOf(const std::string& hex)
{
	try {
		(void)ReadOne(FromHex(hex));
	} catch (const CInvalidPacket& error) {
		return error.what().utf8_string();
	}
	return "none";
}

/// One tag of every kind that has a written form.
TagList AllKinds()
{
	// The two integers need different widths, and 40 letters are too many for the string types
	// that carry their length in the type byte.
	return {CTagInt64(TAG_FILESIZE, 300), CTagInt64(TAG_FILESIZE, uint64_t{1} << 40),
	    CTagString(TAG_FILENAME, "short"), CTagString(TAG_FILENAME, wxString('n', 40)),
	    CTagString(TAG_FILENAME, wxString::FromUTF8("имя"), EncodingUtf8Bom), CTagFloat(TAG_PARTS, 1.5F),
	    CTagHash(TAG_PART_HASH, CMD4Hash(FromHex("01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 10").data())),
	    CTagBlob(TAG_CORRUPTEDPARTS, {1, 2, 3}), CTagCouple(TAG_GAP_START, 1, 70000),
	    CTagAddress(CT_DEST, CI2PAddress::null)};
}

std::vector<uint8_t> Written(const TagList& tags)
{
	CMemFile file;
	tags.WriteTo(file);
	return {file.GetData().begin(), file.GetData().end()};
}

} // namespace

TEST(Tag, EveryKindHasItsBytesInBothDirections)
{
	const CMD4Hash hash(FromHex("01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 10").data());
	const wxString sixteen = "0123456789ABCDEF";
	// Integers take the fewest of 1, 2, 4 or 8 bytes that hold the value, even if 64 bits were
	// asked for. Strings of 1 to 16 bytes have their length in the type, 0x11 to 0x20; an empty
	// one or one of 17 bytes uses type 2 with a length field. The mark counts, too: 3 + 13 = 16
	// still fits, 3 + 14 does not.
	const std::vector<std::pair<CTag, const char*>> cases{
	    {CTagInt64(0x24, 0), "89 24 01 00 00 00 00"},
	    {CTagIntSized(0x24, 5, 64), "89 24 01 00 00 00 05"},
	    {CTagInt64(0x24, 0xFF), "89 24 01 00 00 00 FF"},
	    {CTagInt64(0x24, 300), "88 24 01 00 00 00 2C 01"},
	    {CTagInt64(0x24, 0x10000), "83 24 01 00 00 00 00 00 01 00"},
	    {CTagInt64(0x24, 0xFFFFFFFF), "83 24 01 00 00 00 FF FF FF FF"},
	    {CTagInt64(0x24, 0x100000000), "A9 24 01 00 00 00 00 00 00 00 01 00 00 00"},
	    {CTagFloat(0x24, 1.0F), "84 24 01 00 00 00 00 00 80 3F"},
	    {CTagHash(0x24, hash), "81 24 01 00 00 00 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 10"},
	    {CTagBlob(0x24, {0xAB, 0xCD}), "87 24 01 00 00 00 02 00 00 00 AB CD"},
	    {CTagBlob(0x24, {}), "87 24 01 00 00 00 00 00 00 00"},
	    {CTagCouple(0x24, 1, 70000), "A8 24 01 00 00 00 89 24 01 00 00 00 01 83 24 01 00 00 00 70 11 01 00"},
	    {CTagString(0x23, ""), "82 23 01 00 00 00 00 00"},
	    {CTagString(0x23, "a"), "91 23 01 00 00 00 61"},
	    {CTagString(0x23, sixteen), "A0 23 01 00 00 00 30 31 32 33 34 35 36 37 38 39 41 42 43 44 45 46"},
	    {CTagString(0x23, sixteen + "G"),
	        "82 23 01 00 00 00 11 00 30 31 32 33 34 35 36 37 38 39 41 42 43 44 45 46 47"},
	    {CTagString(0x23, sixteen.Left(13), EncodingUtf8Bom),
	        "A0 23 01 00 00 00 EF BB BF 30 31 32 33 34 35 36 37 38 39 41 42 43"},
	    {CTagString(0x23, sixteen.Left(14), EncodingUtf8Bom),
	        "82 23 01 00 00 00 11 00 EF BB BF 30 31 32 33 34 35 36 37 38 39 41 42 43 44"},
	};
	for (const auto& [tag, expected] : cases) {
		CMemFile file;
		EXPECT_TRUE(tag.WriteTo(file, tag.GetEncoding()));
		EXPECT_EQ(HexOf(file.GetData()), expected);

		const CTag read = ReadOne(FromHex(expected));
		EXPECT_EQ(read.GetNameId(), tag.GetNameId());
		EXPECT_EQ(read.IsInt(), tag.IsInt());
		// The description of an integer names a width, and a tag made with 64 bits may be written
		// with 8, so integers are compared by value.
		if (tag.IsInt()) {
			EXPECT_EQ(read.GetInt(), tag.GetInt());
		} else {
			EXPECT_EQ(read.DescribeValue(), tag.DescribeValue());
		}
	}
}

TEST(Tag, NoneTellsWhatWasWrittenBefore)
{
	// The four bytes after the name id must not count up from tag to tag or from call to call, so
	// writing the same tags twice gives the same bytes.
	const std::vector<uint8_t> first = Written(AllKinds());
	EXPECT_EQ(Written(AllKinds()), first);
}

TEST(Tag, AnAddressComesBack)
{
	CI2PAddress::Raw raw{0x42};
	CMemFile file;
	CTagAddress(CT_DEST, CI2PAddress::FromBinary(raw)).WriteTo(file, EncodingUtf8);
	// The 6 are the type, the name id and the four bytes after it.
	EXPECT_EQ(file.GetLength(), 6 + CI2PAddress::RAW_SIZE);
	file.Rewind();
	EXPECT_EQ(CTag(file, true).GetAddress().GetRaw(), raw);
}

TEST(Tag, FormsThatWeOnlyReadAreUnderstood)
{
	// Without the highest bit in the type, a 2-byte length and the name itself follow. A name of
	// one byte, here 24, counts as a name id.
	EXPECT_EQ(ReadOne(FromHex("03 01 00 24 00 00 00 00 2A 00 00 00")).DescribeValue(),
	    CTagIntSized(0x24, 42, 32).DescribeValue());
	EXPECT_EQ(ReadOne(FromHex("09 03 00 61 62 63 00 00 00 00 2A")).GetInt(), 42U);
	// The value has two bytes, but the tag reports the 32-bit type once it is read.
	EXPECT_EQ(ReadOne(FromHex("88 24 00 00 00 00 2A 00")).GetType(), TAGTYPE_UINT32);
	EXPECT_EQ(ReadOne(FromHex("85 24 00 00 00 00 01")).GetType(), TAGTYPE_BOOL);
	// Nine flags are followed by two bytes, which have to be consumed as well.
	EXPECT_EQ(ReadOne(FromHex("86 24 00 00 00 00 09 00 FF FF")).GetType(), TAGTYPE_BOOLARRAY);
}

TEST(Tag, OthersAreRefusedWithTheirReason)
{
	// The blob claims 3 bytes and has 2. The two halves of a couple must be integers, and the
	// nested couple is refused by its type, before the values it lacks could end in a
	// CEOFException.
	for (const auto& [bytes, reason] : std::vector<std::pair<const char*, const char*>>{
	         {"8A 24 00 00 00 00 00", "Unknown tag type encounted 0xa, cannot proceed!"},
	         {"A1 24 00 00 00 00 00", "Unknown tag type encounted 0x21, cannot proceed!"},
	         {"80 24 00 00 00 00 00", "Unknown tag type encounted 0x0, cannot proceed!"},
	         {"87 24 00 00 00 00 03 00 00 00 AB CD", "Malformed tag"},
	         {"A8 24 00 00 00 00 91 24 00 00 00 00 61", "Integer tag expected, but found TAGTYPE_STR1"},
	         {"A8 24 00 00 00 00 A8 24 00 00 00 00 A8 24 00 00 00 00",
	             "Integer tag expected, but found TAGTYPE_UINT64UINT64"},
	     }) {
		EXPECT_EQ(RefusalOf(bytes), std::string("CInvalidPacket: ") + reason) << bytes;
	}
	try {
		(void)CTagString(0x23, "abc").GetInt();
		FAIL();
	} catch (const CInvalidPacket& error) {
		EXPECT_TRUE(error.what().Matches("CInvalidPacket: Integer tag expected, but found *=\"abc\""));
	}
}

TEST(Tag, ATextKeepsItsCharactersWhenARecordIsSavedAgain)
{
	// Stored as UTF-8 without a mark, which a reader has to be told with true.
	const std::vector<uint8_t> stored = Written({CTagString(TAG_FILENAME, wxString::FromUTF8("имя"))});
	CMemFile first(stored);
	const std::vector<uint8_t> again = Written(first.ReadTagList(true));
	CMemFile second(again);
	// Read with false, the letters survive only if the second writing has added the mark;
	// otherwise each byte would become a character.
	EXPECT_EQ(second.ReadTagList(false).Find(TAG_FILENAME).GetStr(), wxString::FromUTF8("имя"));
}

TEST(Tag, IsDescribedInTheLogOnlyWhenAskedFor)
{
	CapturedLog log;
	// The four bytes after the name id hold 5, which the log shows as #5.
	const std::vector<uint8_t> bytes = FromHex("88 24 05 00 00 00 2C 01");
	(void)ReadOne(bytes);
	EXPECT_TRUE(log.Lines().empty());
	const EnabledCategory on(LogCategory::Tag);
	(void)ReadOne(bytes);
	EXPECT_TRUE(log.Contains("Received #5, type TAGTYPE_UINT32 , name TAG_FILESIZE : "));
	EXPECT_TRUE(log.Contains("=(Int32)300"));
}

TEST(TagList, LeavesOutWhatHasNoWrittenForm)
{
	// The first can be read but not written, and the second has no value. The count must therefore
	// say 1, not 3, or a reader would look for tags beyond the end.
	const TagList tags{ReadOne(FromHex("85 24 00 00 00 00 01")), CTag(), CTagCouple(0x24, 1, 2)};
	const std::vector<uint8_t> bytes = Written(tags);
	EXPECT_EQ(bytes[0], 1);
	CMemFile file(bytes);
	EXPECT_EQ(file.ReadTagList(true).Find(0x24).GetCouple(), CTag::Couple(1, 2));
	EXPECT_TRUE(file.Eof());
	EXPECT_EQ(HexOf(Written({})), "00");
	EXPECT_FALSE(TagList().Find(0x24).IsValid());
}

TEST(TagList, WritesNothingWhenItsCountWouldWrap)
{
	TagList tags(TagList::MAX_TAGS, CTagInt64(0x24, 1));
	EXPECT_EQ(Written(tags)[0], 254);
	// One tag more than MAX_TAGS is refused before the count is written, so the file stays empty
	// instead of holding part of a list.
	tags.push_back(tags.front());
	CMemFile file;
	EXPECT_THROW(file.WriteTagList(tags), CInvalidParamsEx);
	EXPECT_NE(TakeLastAssertion(), "");
	EXPECT_EQ(file.GetLength(), 0U);
}

TEST(TagList, AStreamCanWriteATagWithoutItsMark)
{
	CMemFile file;
	const std::string expected = "91 23 01 00 00 00 61";
	// The tag asks for a mark, but WriteTag without an encoding leaves it out, and one byte of
	// text gives type 0x11.
	file.WriteTag(CTagString(0x23, "a", EncodingUtf8Bom));
	EXPECT_EQ(HexOf(file.GetData()), expected);
	// The name is the single byte 41, and the value 2A is 42.
	const std::vector<uint8_t> plain = FromHex("03 01 00 41 2A 00 00 00");
	CMemFile plainFile(plain);
	EXPECT_EQ(plainFile.ReadIntTagValue(), 42U);
}

TEST(TagList, DamagedListsAreReadOrRefused)
{
	ForEachMutation({Written(AllKinds())}, [](std::span<const uint8_t> input) {
		try {
			CMemFile file(std::vector(input.begin(), input.end()));
			// Describing each tag makes use of its value, so the test covers not only the reading
			// but also what was read.
			for (const CTag& tag : file.ReadTagList(true)) {
				(void)tag.DescribeValue();
			}
		} catch (const CEOFException&) {
		} catch (const CInvalidPacket&) {
		}
	});
}
