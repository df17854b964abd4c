/*
 * Checks how datagrams are hidden for clients and servers and opened again, without a socket or a
 * network. Fixed byte samples pin the format down, round trips cover the ways to choose a key, and
 * damaged input must come back unchanged or at least no longer than it was. Receiver() holds the
 * secrets of the node that opens, and Open() turns the outcome into one string, so that content
 * and verify keys are compared together.
 */
#include "daemon/net/DatagramObfuscation.h"

#include <set>

#include <gtest/gtest.h>

#include "daemon/net/PacketSender.h"
#include "libs/i2p/I2PAddress.h"
#include "support/CapturedLog.h"
#include "support/Hex.h"
#include "support/Mutate.h"

namespace {

constexpr uint32_t SENDER = 0x44332211;
constexpr uint32_t SERVER_KEY = 0xBEEF0001;
// Its lowest byte, 2E, is what Open() shows of it.
constexpr uint32_t RECEIVER_KEY = 0x6017202E;

const CMD4Hash USER(FromHex("10 11 12 13 14 15 16 17 18 19 1A 1B 1C 1D 1E 1F").data());
const CUInt128 KAD_ID(FromHex("00 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F").data());

NodeSecrets Receiver()
{
	return {.userHash = USER, .kadId = KAD_ID, .keyForSender = RECEIVER_KEY};
}

/// What was hidden, and the two numbers of Kad.
std::string Open(std::vector<uint8_t> received, const NodeSecrets& own = Receiver(), uint32_t sender = SENDER)
{
	const OpenedDatagram opened = DecryptReceivedClient(received, sender, own);
	std::string text(TextOf(opened.bytes));
	// A receiver key of 0 means that the datagram brought no Kad keys. Otherwise the low byte of
	// both is appended: 0x6017202E and 7 give " 2E 07".
	if (opened.receiverVerifyKey != 0) {
		text += " " + HexOf(std::vector<uint8_t>{
		                  uint8_t(opened.receiverVerifyKey), uint8_t(opened.senderVerifyKey)});
	}
	return text;
}

std::string OpenFromServer(std::vector<uint8_t> received, uint32_t key)
{
	return std::string(TextOf(DecryptReceivedServer(received, key)));
}

} // namespace

// These bytes were made by another program from the description of the format: peers rely on it.
TEST(DatagramObfuscation, OpensWhatOthersHaveHidden)
{
	// The eighth byte hides the length of the padding. 9C and 9F in the first two samples differ
	// by 3, and the second is 3 bytes longer: 18 instead of 15. The " 2E 04" of the Kad samples
	// isn't content but the keys that Open() appends.
	for (const auto& [name, bytes, content] : std::vector<std::array<const char*, 3>>{
	         {"user hash", "81 CD AB 19 EE 02 2B 9C E6 B8 6E 61 5B 27 4A", "\x04`reask"},
	         {"with padding", "81 CD AB 19 EE 02 2B 9F 9A A1 66 00 5A 26 44 3B C2 70", "\x04`reask"},
	         {"Kad id", "80 34 12 99 AE 09 9B 53 93 C5 3A D6 8D 40 20 61 C8 E1 FB C5 B3 BD 5F 0F",
	             "\x05\x11search 2E 04"},
	         {"receiver key", "82 34 12 F4 75 DF D4 FC 7B C8 70 D4 A9 B2 24 8A B7 80 EB 73 EE 1C 06 7D 2C",
	             "\x05\x11search 2E 04"},
	     }) {
		EXPECT_EQ(Open(FromHex(bytes)), content) << name;
	}
	const char* fromServer = "7F 34 12 40 E7 20 3B 58 C8 CE 85 7F 50 67 49 1C 64 B8 57"; // only 4 bits count
	EXPECT_EQ(OpenFromServer(FromHex(fromServer), SERVER_KEY), "\x02\x97status");
}

TEST(DatagramObfuscation, EachReceiverOpensWhatWasMeantForHim)
{
	// The space also ends the escape \x11, which would otherwise take the "a" for another hex
	// digit.
	const std::string content = "\x05\x11 a datagram";
	const CMD4Hash kadTarget = CryptValueOf(KAD_ID);
	for (const auto& [key, keysInIt] : std::vector<std::pair<DatagramKey, const char*>>{
	         {{.target = USER}, ""},
	         {{.target = kadTarget, .isKad = true, .receiverKey = RECEIVER_KEY}, " 2E 07"},
	         {{.target = {}, .isKad = true, .receiverKey = RECEIVER_KEY}, " 2E 07"},
	     }) {
		std::set<uint8_t> markers;
		// The first byte varies from one datagram to the next, so a single round would prove
		// little about it.
		for (int i = 0; i < 500; ++i) {
			const std::vector<uint8_t> hidden = EncryptSendClient(BytesOf(content), key, SENDER, 7);
			ASSERT_EQ(Open(hidden), content + keysInIt);
			ASSERT_EQ(std::string(TextOf(hidden)).find("datagram"), std::string::npos);
			markers.insert(hidden[0]);
		}
		EXPECT_GT(markers.size(), 40U) << "the first byte tells nothing";
		// A receiver takes a datagram that starts with such a byte for a plain one and wouldn't
		// try to open it.
		for (const uint8_t plain : FromHex("03 04 05 06 A3 B2")) {
			EXPECT_FALSE(markers.contains(plain));
		}
		const std::vector<uint8_t> hidden = EncryptSendClient(BytesOf(content), key, SENDER, 7);
		// His user hash equals the Kad target on purpose: a datagram hidden for a Kad id must not
		// open by a user hash of the same value.
		NodeSecrets stranger{.userHash = kadTarget, .kadId = CUInt128(1), .keyForSender = 2};
		EXPECT_EQ(Open(hidden, stranger), TextOf(hidden));
	}
	// With neither target nor receiver key there is nothing to hide it with, so it goes out as it
	// is.
	const DatagramKey none{.target = {}, .isKad = true};
	EXPECT_EQ(TextOf(EncryptSendClient(BytesOf(content), none, SENDER, 7)), content);
}

TEST(DatagramObfuscation, WhoHasTheFirstBytesOfAnotherDestinationDoesntKnowItsVerifyKey)
{
	CI2PAddress::Raw raw{1, 2, 3, 4};
	const uint32_t key = GetUDPVerifyKey(CI2PAddress::FromBinary(raw), 7);
	// Changes one byte far behind the first four, so the verify key has to depend on more than the
	// start of the destination.
	raw[100] = 1;
	EXPECT_NE(GetUDPVerifyKey(CI2PAddress::FromBinary(raw), 7), key);
}

TEST(DatagramObfuscation, AServerAndWeUseDifferentKeysForEachDirection)
{
	const std::vector<uint8_t> hidden = EncryptSendServer(BytesOf("\x02\x96ping"), SERVER_KEY);
	EXPECT_EQ(OpenFromServer(hidden, SERVER_KEY), TextOf(hidden)) << "that is for him";
	// 6 bytes of content behind a header of 8: nothing is padded on the way to a server.
	EXPECT_EQ(hidden.size(), 6 + 8U);
}

TEST(DatagramObfuscation, WhatCannotBeOpenedStaysAsItCame)
{
	const CapturedLog log;
	const EnabledCategory crypto(LogCategory::Crypto);
	// An empty second string means that no log line is looked for. The "2211" is the end of
	// SENDER, and the last sample is a good one cut to 16 bytes, which leaves no content behind
	// header and keys.
	for (const auto& [bytes, line] : std::vector<std::pair<const char*, const char*>>{
	         {"", ""},
	         {"81 CD AB 19 EE 02 2B 9C", ""},                      // a header and no more
	         {"04 CD AB 19 EE 02 2B 9C E6 B8 6E 61 5B 27 4A", ""}, // plain
	         {"81 CD AB 19 EE 02 2C 9C E6 B8 6E 61 5B 27 4A", "mismatch on UDP packet from client dst: 2211"},
	         {"81 CD AB 19 EE 02 2B 63 E6 B8 6E 61 5B 27 4A", ""}, // more padding than bytes
	         {"80 34 12 99 AE 09 9B 53 93 C5 3A D6 8D 40 20 61", "(verify keys missing)"},
	     }) {
		EXPECT_EQ(Open(FromHex(bytes)), TextOf(FromHex(bytes))) << bytes;
		EXPECT_TRUE(*line == '\0' || log.Contains(line)) << line;
	}
	// The same bytes open for a node that has this Kad id, so only the missing id makes the
	// difference.
	NodeSecrets withoutKad = Receiver();
	withoutKad.kadId.reset();
	const auto toKad = FromHex("80 34 12 99 AE 09 9B 53 93 C5 3A D6 8D 40 20 61 C8 E1 FB C5 B3 BD 5F 0F");
	EXPECT_EQ(Open(toKad, withoutKad), TextOf(toKad));
}

TEST(DatagramObfuscation, NoBytesOfAStrangerDoHarm)
{
	const std::vector<std::vector<uint8_t>> samples{
	    EncryptSendClient(BytesOf("\x04`reask"), {.target = USER}, SENDER, 0),
	    EncryptSendClient(
	        BytesOf("\x05\x11 12345"), {.target = CryptValueOf(KAD_ID), .isKad = true}, SENDER, 9),
	    FromHex("7F 34 12 40 E7 20 3B 48 C8 CE 85 7F 50 67 49 1C 64 B8 57"),
	};
	// Both functions get every mutation, whichever of them the sample was made for. What they
	// return doesn't matter as long as it isn't longer than the input.
	ForEachMutation(samples, [](std::span<const uint8_t> input) {
		std::vector<uint8_t> bytes(input.begin(), input.end());
		EXPECT_LE(DecryptReceivedClient(bytes, SENDER, Receiver()).bytes.size(), bytes.size());
		EXPECT_LE(DecryptReceivedServer(bytes, SERVER_KEY).size(), bytes.size());
	});
}
