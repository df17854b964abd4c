/*
 * Checks SHA-1 digests, written in Base32, against the published values, and reads such a text
 * back into a hash.
 */
#include "data/SHA.h"

#include <string_view>

#include <gtest/gtest.h>

namespace {

std::string Digest(CSHA& sha, std::initializer_list<std::string_view> pieces)
{
	sha.Reset();
	for (const std::string_view piece : pieces) {
		sha.Add(piece.data(), static_cast<uint32_t>(piece.size()));
	}
	CAICHHash hash;
	sha.Finish(hash);
	CAICHHash again;
	// Asking again after Finish must give the same digest.
	sha.GetHash(again);
	EXPECT_EQ(hash, again);
	return hash.GetString().utf8_string();
}

} // namespace

TEST(SHA, DigestsAreTheStandardOnes)
{
	CSHA sha;
	EXPECT_EQ(Digest(sha, {"abc"}), "VGMT4NSHA2AWVOR6EVYXQUGCNSONBWE5");
	EXPECT_EQ(Digest(sha, {"a", "", "bc"}), "VGMT4NSHA2AWVOR6EVYXQUGCNSONBWE5");
	EXPECT_EQ(Digest(sha, {}), "3I42H3S6NNFQ2MSVX7XZKYAYSCX5QBYJ");
}

TEST(AICHHash, OnlyItsOwnTextIsRead)
{
	const wxString text = "VGMT4NSHA2AWVOR6EVYXQUGCNSONBWE5";
	CAICHHash hash;
	EXPECT_TRUE(hash.DecodeBase32(text.Lower()));
	EXPECT_EQ(hash.GetString(), text);
	// 160 bits need exactly 32 characters of 5 bits, and 1 is not in the Base32 alphabet. Refused
	// texts must leave the earlier hash in place.
	for (const wxString& bad : {text + "A", text.Left(31), text.Left(31) + "1", wxString()}) {
		EXPECT_FALSE(hash.DecodeBase32(bad)) << bad;
	}
	EXPECT_EQ(hash.GetString(), text);
}
