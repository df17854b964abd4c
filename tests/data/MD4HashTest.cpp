/*
 * Checks that a hash of 16 bytes and its text of 32 hexadecimal digits turn into each other, that
 * other texts are refused, and how two hashes compare.
 */
#include "data/MD4Hash.h"

#include <gtest/gtest.h>

#include "libs/common/Exceptions.h"
#include "support/Asserts.h"
#include "support/Hex.h"

namespace {

constexpr const char* TEXT = "AB0C000000000000000000000000807F";

CMD4Hash Decoded(const wxString& text)
{
	CMD4Hash hash;
	EXPECT_TRUE(hash.Decode(text));
	return hash;
}

} // namespace

TEST(MD4Hash, ItsTextComesBack)
{
	const CMD4Hash hash = Decoded(TEXT);
	EXPECT_EQ(HexOf({hash.GetHash(), MD4HASH_LENGTH}), "AB 0C 00 00 00 00 00 00 00 00 00 00 00 00 80 7F");
	EXPECT_EQ(hash.Encode(), TEXT);
	EXPECT_EQ(Decoded(wxString(TEXT).Lower()), hash);
	EXPECT_EQ(hash[15], 0x7F);
	EXPECT_THROW((void)hash[16], CInvalidParamsEx);
	EXPECT_NE(TakeLastAssertion(), "");
}

TEST(MD4Hash, OtherTextsAreRefused)
{
	CMD4Hash hash;
	for (const char* text :
	    {"", "AB0C", "AB0C000000000000000000000000807F0", "AB0C0000000000000000000000008é"}) {
		EXPECT_FALSE(hash.Decode(wxString::FromUTF8(text))) << text;
		EXPECT_TRUE(hash.IsEmpty()) << text;
	}
	// Only the g spoils this text; unlike above, nothing is asserted about what the hash holds
	// afterwards.
	EXPECT_FALSE(hash.Decode("AB0CFg00000000000000000000000000"));
}

TEST(MD4Hash, BytesAreOrderedUnsigned)
{
	// As a signed byte 0x80 would be -128 and sort before 0x7F, so this pair tells the two orders
	// apart.
	EXPECT_LT(Decoded("7FFF0000000000000000000000000000"), Decoded("80000000000000000000000000000000"));
	EXPECT_LT(Decoded("01000000000000000000000000000000"), Decoded("01000000000000000000000000000001"));
}
