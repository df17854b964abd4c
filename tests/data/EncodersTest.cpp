/*
 * Checks Base16, Base32 and Base64 in both directions, then how the decoders treat malformed
 * input.
 */
#include "data/Encoders.h"

#include <string>

#include <gtest/gtest.h>

#include "support/Mutate.h"

namespace {

std::string Text(const std::vector<uint8_t>& bytes)
{
	return std::string(TextOf(bytes));
}

} // namespace

TEST(Encoders, BytesBecomeTextAndComeBack)
{
	struct Case {
		std::string bytes, base16, base32, base64;
	};
	const std::vector<Case> cases{
	    {"", "", "", ""},
	    {"f", "66", "MY", "Zg=="},
	    {"fo", "666F", "MZXQ", "Zm8="},
	    {"foo", "666F6F", "MZXW6", "Zm9v"},
	    {"foobar", "666F6F626172", "MZXW6YTBOI", "Zm9vYmFy"},
	    {"\xFF\xFE\xFB\xEF\xBE", "FFFEFBEFBE", "777PX356", "//77774="},
	};
	for (const Case& c : cases) {
		EXPECT_EQ(EncodeBase16(BytesOf(c.bytes)), c.base16);
		EXPECT_EQ(EncodeBase32(BytesOf(c.bytes)), c.base32);
		EXPECT_EQ(EncodeBase64(BytesOf(c.bytes)), c.base64);
		EXPECT_EQ(Text(DecodeBase16(c.base16)), c.bytes);
		// Base32 is written without padding, and lower case must decode like upper case.
		EXPECT_EQ(Text(DecodeBase32(wxString(c.base32).Lower())), c.bytes);
		EXPECT_EQ(Text(DecodeBase64(c.base64)), c.bytes);
	}
}

TEST(Encoders, Base64EndsItsLinesAfter72Characters)
{
	const std::vector<uint8_t> zeros(57);
	const wxString fullLine = wxString('A', 72) + "\n";
	// 54 bytes give 54 / 3 * 4 = 72 characters, so the line break comes even when nothing follows.
	EXPECT_EQ(EncodeBase64(std::span(zeros).first(54)), fullLine);
	EXPECT_EQ(EncodeBase64(zeros), fullLine + "AAAA");
	EXPECT_EQ(DecodeBase64(fullLine + "AAAA"), zeros);
}

TEST(Encoders, DecodersTakeWhatTheyCan)
{
	EXPECT_EQ(DecodeBase16("0aF"), BytesOf(""));
	EXPECT_EQ(DecodeBase16("9:"), BytesOf("\x99"));
	// One character outside the alphabet, padding included, voids the whole text.
	for (const char* bad : {"MZXW6===", "MZXW1", "MZ W6"}) {
		EXPECT_EQ(DecodeBase32(bad), BytesOf("")) << bad;
	}
	// The dashed line and the line breaks are skipped; the padding ends the data, so the last Zm9v
	// is ignored.
	EXPECT_EQ(DecodeBase64("-----BEGIN-----\nZm9v\r\nYg==Zm9v"), BytesOf("foob"));
	EXPECT_EQ(DecodeBase64("Zm9vY"), BytesOf(""));
}
