/*
 * Checks how numbers, hashes, addresses, texts and blobs are written to a file and read back, with
 * CMemFile as the storage. Numbers are little-endian. A text may follow a length field of 2 or 4
 * bytes, which counts encoded bytes, not characters, and includes the mark of EncodingUtf8Bom.
 * Wrong use and lengths beyond the end are tested by the exceptions they raise.
 */
#include "data/SafeFile.h"

#include <functional>

#include <gtest/gtest.h>

#include "data/MD4Hash.h"
#include "data/MemFile.h"
#include "kademlia/utils/UInt128.h"
#include "libs/common/Exceptions.h"
#include "libs/i2p/I2PAddress.h"
#include "support/Asserts.h"
#include "support/Hex.h"
#include "support/Mutate.h"

namespace {

std::string Written(const wxString& text, StringEncoding encoding, unsigned sizeLen)
{
	CMemFile file;
	file.WriteString(text, encoding, sizeLen);
	return HexOf(file.GetData());
}

/// What the operation throws, without the type that stands before it.
std::string FailureOf(const std::function<void()>& operation)
{
	try {
		operation();
	} catch (const CVarkException& error) {
		return error.what().AfterFirst(' ').utf8_string();
	}
	return "none";
}

} // namespace

TEST(SafeFile, EveryFieldHasItsBytesInBothDirections)
{
	CUInt128 id;
	// Four different chunks make a wrong chunk order visible in the expected bytes.
	for (unsigned chunk = 0; chunk < 4; ++chunk) {
		id.Set32BitChunk(chunk, chunk + 1);
	}
	const CMD4Hash hash(FromHex("00 11 22 33 44 55 66 77 88 99 AA BB CC DD EE FF").data());
	struct Case {
		const char* bytes;
		std::function<void(CFileDataIO&)> write;
		std::function<bool(CFileDataIO&)> reads;
	};
	const std::vector<Case> cases{
	    {"F2", [](auto& f) { f.WriteUInt8(0xF2); }, [](auto& f) { return f.ReadUInt8() == 0xF2; }},
	    {"34 F2", [](auto& f) { f.WriteUInt16(0xF234); }, [](auto& f) { return f.ReadUInt16() == 0xF234; }},
	    {"78 56 34 F2", [](auto& f) { f.WriteUInt32(0xF2345678); },
	        [](auto& f) { return f.ReadUInt32() == 0xF2345678; }},
	    {"08 07 06 05 04 03 02 F1", [](auto& f) { f.WriteUInt64(0xF102030405060708); },
	        [](auto& f) { return f.ReadUInt64() == 0xF102030405060708; }},
	    {"01 00 00 00 02 00 00 00 03 00 00 00 04 00 00 00", [&](auto& f) { f.WriteUInt128(id); },
	        [&](auto& f) { return f.ReadUInt128() == id; }},
	    {"00 11 22 33 44 55 66 77 88 99 AA BB CC DD EE FF", [&](auto& f) { f.WriteHash(hash); },
	        [&](auto& f) { return f.ReadHash() == hash; }},
	    {"00 00 80 3F", [](auto& f) { f.WriteFloat(1.0F); }, [](auto& f) { return f.ReadFloat() == 1.0F; }},
	    {"02 AB CD", [](auto& f) { f.WriteBsob(FromHex("AB CD")); },
	        [](auto& f) { return f.ReadBsob() == FromHex("AB CD"); }},
	    {"00", [](auto& f) { f.WriteBsob({}); }, [](auto& f) { return f.ReadBsob().empty(); }},
	};
	for (const Case& c : cases) {
		CMemFile file;
		c.write(file);
		EXPECT_EQ(HexOf(file.GetData()), c.bytes);
		file.Rewind();
		// Being at the end shows that reading took exactly as many bytes as writing produced.
		EXPECT_TRUE(c.reads(file) && file.Eof()) << c.bytes;
	}
}

TEST(SafeFile, AnAddressIsItsRawForm)
{
	std::vector<uint8_t> raw(CI2PAddress::RAW_SIZE);
	raw[0] = 0x42;
	CMemFile file(raw);
	const CI2PAddress address = file.ReadAddress();
	EXPECT_TRUE(address.IsValid());
	CMemFile copy;
	copy.WriteAddress(address);
	copy.WriteAddress(CI2PAddress::null);
	// The added bytes are zero, which is the written form of the null address.
	raw.resize(2 * CI2PAddress::RAW_SIZE);
	EXPECT_EQ(HexOf(copy.GetData()), HexOf(raw));
}

TEST(SafeFile, TextsAreWrittenInTheirEncoding)
{
	const wxString cyrillic = wxString::FromUTF8("я");
	const wxString umlaut = wxString::FromUTF8("ü");
	EXPECT_EQ(Written("abc", EncodingUtf8, 4), "03 00 00 00 61 62 63");
	EXPECT_EQ(Written("abc", EncodingUtf8, 0), "61 62 63");
	EXPECT_EQ(Written("", EncodingUtf8Bom, 2), "03 00 EF BB BF");
	// Three bytes of mark and two for the umlaut make a length of 5.
	EXPECT_EQ(Written(umlaut, EncodingUtf8Bom, 2), "05 00 EF BB BF C3 BC");
	EXPECT_EQ(Written(umlaut, EncodingUtf8, 2), "02 00 C3 BC");
	// EncodingNone writes one byte per character, FC for this one. The Cyrillic letter below has
	// no such byte, and the whole text becomes empty.
	EXPECT_EQ(Written(umlaut, EncodingNone, 2), "01 00 FC");
	EXPECT_EQ(Written(cyrillic, EncodingNone, 2), "00 00");
	// The string has three characters, but its written form ends before the zero.
	EXPECT_EQ(Written(wxString("a\0b", 3), EncodingUtf8, 2), "01 00 61");
}

TEST(SafeFile, ATextThatIsTooLongIsCutBetweenTwoCharacters)
{
	// A 2-byte length holds at most 65535. The Cyrillic letter takes 2 bytes, so the first one,
	// the 65531 letters x and one more Cyrillic letter fill it exactly: 2 + 65531 + 2.
	const wxString text = wxString::FromUTF8("я") + wxString('x', 65531) + wxString::FromUTF8("яяя");
	for (const StringEncoding encoding : {EncodingUtf8, EncodingUtf8Bom}) {
		CMemFile file;
		file.WriteString(text, encoding, 2);
		EXPECT_EQ(TakeLastAssertion(), "") << "strangers have such texts, too";
		file.Rewind();
		// That is 1 + 65531 + 1 = 65533 characters. The mark takes 3 bytes and leaves 65532,
		// enough for the first letter and 65530 times x, which are 65531 characters.
		const std::size_t expected = encoding == EncodingUtf8 ? 65533 : 65531;
		EXPECT_EQ(file.ReadString(true), text.Left(expected));
		EXPECT_TRUE(file.Eof());
	}
	CMemFile file;
	// A 4-byte length has room for the whole text, so nothing is cut.
	file.WriteString(text, EncodingUtf8, 4);
	file.Rewind();
	EXPECT_EQ(file.ReadString(true, 4), text);
}

TEST(SafeFile, TextsAreReadWithAndWithoutMark)
{
	struct Case {
		const char* bytes;
		bool optUTF8;
		const char* text;
	};
	// After a mark the bytes are read as UTF-8 whatever optUTF8 says, and invalid ones give an
	// empty text. Without a mark, optUTF8 tries UTF-8 first and falls back to one character per
	// byte, as for FF 41. EF BB is only part of a mark and is read that way, too. A zero byte ends
	// the text.
	for (const Case& c : std::vector<Case>{
	         {"EF BB BF C3 A9", false, "é"},
	         {"EF BB BF FF", true, ""},
	         {"EF BB BF", true, ""},
	         {"EF BB", true, "ï»"},
	         {"FF 41", true, "ÿA"},
	         {"F4 90 80 80", true, "ô\u0090\u0080\u0080"}, // would be a character beyond the last one
	         {"C3 A9", true, "é"},
	         {"C3 A9", false, "Ã©"},
	         {"41 00 42", true, "A"},
	     }) {
		std::vector<uint8_t> bytes = FromHex(c.bytes);
		CMemFile file(bytes);
		EXPECT_EQ(file.ReadStringBody(c.optUTF8, bytes.size()).utf8_string(), c.text) << c.bytes;
	}
}

TEST(SafeFile, ALengthBeyondTheEndIsRefusedOrCutShort)
{
	// The length field says 0x64, which is 100, but only three bytes follow.
	const std::vector<uint8_t> bytes = FromHex("64 00 00 00 61 62 63");
	CMemFile file(bytes);
	// The third argument accepts what is there; without it the same bytes end in an exception,
	// with the position at the end.
	EXPECT_EQ(file.ReadString(false, 4, true), "abc");
	file.Rewind();
	EXPECT_THROW((void)file.ReadString(false, 4), CEOFException);
	EXPECT_TRUE(file.Eof());
}

TEST(SafeFile, MisuseHasItsReason)
{
	CMemFile file;
	file.WriteUInt64(0);
	// The file has 8 bytes, so 8 back from the end is the start, and the 9 tried below would lead
	// to -1.
	EXPECT_EQ(file.Seek(-8, wxFromEnd), 0U);
	EXPECT_EQ(file.Seek(3, wxFromCurrent), 3U);
	struct Case {
		std::function<void()> operation;
		const char* reason;
	};
	// A null buffer is refused even for a length of 0, and the length field of 1 or 3 bytes is
	// refused before it is used.
	for (const Case& c : std::vector<Case>{
	         {[&] { file.Seek(-9, wxFromEnd); }, "Position after seeking would be less than zero!"},
	         {[&] { file.Seek(int64_t{1} << 32); }, "Target position and actual position disagree."},
	         {[&] { file.Seek(0, static_cast<wxSeekMode>(3)); }, "Invalid seek-mode specified."},
	         {[&] { (void)file.ReadString(true, 3); }, "Invalid SizeLen value in ReadString"},
	         {[&] { file.WriteString("a", EncodingUtf8, 1); }, "Invalid length for string-length field."},
	         {[&] { file.Read(nullptr, 0); }, "Attempting to write to NULL buffer."},
	         {[&] { file.Write(nullptr, 0); }, "Attempting to read from NULL buffer."},
	     }) {
		EXPECT_EQ(FailureOf(c.operation), c.reason);
		// Each misuse leaves an assertion besides the exception; taking it here keeps it from
		// being mistaken for that of the next case.
		EXPECT_NE(TakeLastAssertion(), "") << c.reason;
	}
}

TEST(SafeFile, DamagedTextsAndBlobsAreReadOrRefused)
{
	CMemFile good;
	// The three fields use the same widths as the reads below, so that damage can reach a marked
	// text, an unmarked one and a blob.
	good.WriteString(wxString::FromUTF8("Grüße"), EncodingUtf8Bom, 2);
	good.WriteString("plain", EncodingUtf8, 4);
	good.WriteBsob(FromHex("01 02 03"));
	const std::vector<uint8_t> sample(good.GetData().begin(), good.GetData().end());
	ForEachMutation({sample}, [](std::span<const uint8_t> input) {
		// Running out of bytes is a proper answer to damaged input; other exceptions are not
		// caught here.
		try {
			CMemFile file(std::vector(input.begin(), input.end()));
			(void)file.ReadString(true, 2);
			(void)file.ReadString(true, 4);
			(void)file.ReadBsob();
		} catch (const CEOFException&) {
		}
	});
}
