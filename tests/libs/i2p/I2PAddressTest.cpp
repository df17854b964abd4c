/*
 * Checks that an address keeps the same identity as bytes and as text, and how input that is no
 * destination is sorted. Text of exactly 516 characters is decoded as a destination and may be
 * refused with an exception; other lengths give a name, and empty text or all zero bytes give the
 * null address.
 */
#include <gtest/gtest.h>

#include "libs/i2p/I2PAddress.h"

namespace {

CI2PAddress::Raw SomeBytes()
{
	// FF at index 3 begins a base64 group, which puts the special character ~ into the text.
	CI2PAddress::Raw raw{0x12, 0x34, 0xFB, 0xFF};
	for (std::size_t i = 4; i < 384; ++i) {
		raw[i] = static_cast<uint8_t>(i * 7);
	}
	return raw;
}

std::string FailureOf(const std::string& text)
{
	try {
		(void)CI2PAddress::FromString(wxString::FromUTF8(text));
		return "";
	} catch (const CI2PAddress::DataFormatException& error) {
		return error.what().utf8_string();
	}
}

} // namespace

TEST(I2PAddress, TextAndBytesAreTwoFormsOfOneDestination)
{
	const CI2PAddress fromBytes = CI2PAddress::FromBinary(SomeBytes());
	const wxString text = fromBytes.GetText();
	EXPECT_EQ(text.length(), CI2PAddress::TEXT_SIZE);
	EXPECT_EQ(text.substr(0, 8), "EjT7~xwj");

	const CI2PAddress fromText = CI2PAddress::FromString(text);
	EXPECT_TRUE(fromText.IsValid());
	EXPECT_EQ(fromText.GetRaw(), SomeBytes());
	EXPECT_EQ(fromText, fromBytes);
	// The first four bytes, lowest first, make the hash: 12 34 FB FF gives 0xFFFB3412.
	EXPECT_EQ(fromText.hashCode(), 0xFFFB3412);
	EXPECT_EQ(fromText.GetHashCodeText(), "3412");
}

TEST(I2PAddress, ForgedFirstBytesDontMakeTwoPeersOne)
{
	CI2PAddress::Raw forged = SomeBytes();
	// The hash covers only the first bytes, so a change in the last one leaves it equal, while
	// equality and order must still tell the two apart.
	forged[383] ^= 1;
	const CI2PAddress victim = CI2PAddress::FromBinary(SomeBytes());
	const CI2PAddress forger = CI2PAddress::FromBinary(forged);
	EXPECT_EQ(victim.hashCode(), forger.hashCode());
	EXPECT_FALSE(victim == forger);
	EXPECT_NE(victim < forger, forger < victim);
}

TEST(I2PAddress, AnyOtherTextIsAName)
{
	const CI2PAddress named = CI2PAddress::FromString("forum.i2p");
	EXPECT_TRUE(named.IsNamed());
	EXPECT_FALSE(named.IsValid());
	EXPECT_EQ(named.GetText(), "forum.i2p");
	EXPECT_EQ(named, CI2PAddress::FromString("forum.i2p"));
	EXPECT_FALSE(named == CI2PAddress::FromString("other.i2p"));
	// One character more than a destination has, so it isn't decoded.
	EXPECT_TRUE(CI2PAddress::FromString(wxString('A', 517)).IsNamed());
	EXPECT_EQ(CI2PAddress::FromString(""), CI2PAddress::null);
}

TEST(I2PAddress, ZeroBytesAreNoDestination)
{
	const CI2PAddress zeros = CI2PAddress::FromString(wxString('A', 516));
	EXPECT_FALSE(zeros.IsValid());
	EXPECT_EQ(zeros, CI2PAddress::null);
}

TEST(I2PAddress, WhatIsNoDestinationIsRefusedWithItsReason)
{
	// With the five characters of each ending this makes 516, the length at which text is decoded
	// instead of taken as a name. The closing BQAE decodes to 05 00 04: type 5, length 4.
	const std::string start(511, 'A');
	for (const auto& [end, reason] : std::vector<std::pair<const char*, const char*>>{
	         {"AAAA ", "bad base64 character"},
	         {"AAAA\xC3\xA9", "bad base64 character"},
	         {"ABQAE", "Invalid address : hashCode=0 certType=5 certLength=4"},
	     }) {
		EXPECT_EQ(FailureOf(start + end),
		    std::string("CInvalidPacket: CI2PAddress::DataFormatException : ") + reason);
	}
}
