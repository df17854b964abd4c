#include "daemon/files/SourceExchange.h"

#include <set>

#include <gtest/gtest.h>

#include "KnownFiles.h"
#include "data/BitVector.h"
#include "data/ProtocolNumbers.h"

namespace {

BitVector Parts(std::size_t size, std::initializer_list<std::size_t> parts)
{
	BitVector bits(size, false);
	for (const std::size_t part : parts) {
		bits.set(part, true);
	}
	return bits;
}

constexpr std::size_t PARTS = 11;
constexpr std::size_t MUCH = 100'000;

CKnownFile& File()
{
	static CKnownFile file(SmallFile("a", 1, 0, PARTS * PARTSIZE));
	return file;
}

SourceCandidate Candidate(const BitVector& parts)
{
	const CI2PAddress dest = CI2PAddress::FromBinary(CI2PAddress::Raw{0xDD});
	return {{.dest = dest, .userHash = HashOf(0xCC), .connectOptions = 7}, parts};
}

std::string HexOfHash(uint8_t first)
{
	return HexOf({HashOf(first).GetHash(), MD4HASH_LENGTH});
}

} // namespace

TEST(SourceExchange, TheFormOfTheAnswerFollowsTheRequest)
{
	const BitVector none = Parts(PARTS, {});
	const BitVector all = Parts(PARTS, {0, 10});
	struct Case {
		SourceRequest request;
		uint8_t opcode;
		std::string head;
		std::size_t entrySize;
	};
	for (const Case& c : std::vector<Case>{
	         {{none, true, 2, 7, 5}, OP_ANSWERSOURCES2, "04 " + HexOfHash(1) + " 01 00 DD", 404},
	         {{none, true, 2, 3, 0}, OP_ANSWERSOURCES2, "03 " + HexOfHash(1) + " 01 00 DD", 403},
	         {{none, true, 2, 0, 0}, OP_ANSWERSOURCES, HexOfHash(1) + " 01 00 DD", 403},
	         {{none, false, 1, 4, 0}, OP_ANSWERSOURCES, HexOfHash(1) + " 01 00 DD", 387},
	     }) {
		std::optional<CPacket> answer =
		    CreateSrcInfoPacket(File(), c.request, std::vector{Candidate(all)}, 0);
		ASSERT_TRUE(answer);
		EXPECT_EQ(answer->GetOpCode(), c.opcode);
		EXPECT_EQ(answer->GetProtocol(), OP_PACKEDPROT); // 387 bytes are mostly zeros here
		const auto header = answer->GetHeader();
		CPacket received(header, {answer->GetPayload().begin(), answer->GetPayload().end()});
		ASSERT_TRUE(received.UnPackPacket(1000, true));
		const std::string payload = HexOf(received.GetPayload());
		EXPECT_EQ(payload.substr(0, c.head.size()), c.head);
		EXPECT_EQ(received.GetPacketSize(), (c.head.size() + 1) / 3 - 1 + c.entrySize);
	}
}

TEST(SourceExchange, NamesOnlyClientsWithSomethingNew)
{
	const BitVector asker = Parts(PARTS, {0, 9});
	const SourceRequest request{.parts = asker, .sourceExchangeVersion = 1};
	const auto isNamed = [&](const BitVector& parts) {
		return CreateSrcInfoPacket(File(), request, std::vector{Candidate(parts)}, MUCH).has_value();
	};
	EXPECT_FALSE(isNamed(Parts(PARTS, {0, 9})));
	EXPECT_TRUE(isNamed(Parts(PARTS, {0, 1})));
	EXPECT_TRUE(isNamed(Parts(PARTS, {10})));
	EXPECT_TRUE(isNamed(BitVector()));
	EXPECT_FALSE(isNamed(Parts(PARTS + 1, {1})));

	const BitVector otherFile = Parts(3, {});
	EXPECT_FALSE(
	    CreateSrcInfoPacket(File(), {.parts = otherFile}, std::vector{Candidate(BitVector())}, MUCH));
}

TEST(SourceExchange, OfThousandsAFewAreNamedAndNotAlwaysTheSame)
{
	const BitVector none = Parts(PARTS, {});
	const BitVector all = Parts(PARTS, {0, 10});
	std::vector<SourceCandidate> candidates(2'000, Candidate(none)); // who has nothing takes nobody's place
	for (uint8_t i = 0; i < 200; ++i) {
		candidates.push_back({{.dest = CI2PAddress::FromBinary(CI2PAddress::Raw{i})}, all});
	}
	std::set<char> named;
	for (int asker = 0; asker < 10; ++asker) {
		std::optional<CPacket> answer =
		    CreateSrcInfoPacket(File(), {.parts = none, .sourceExchangeVersion = 1}, candidates, MUCH);
		ASSERT_TRUE(answer);
		CPacket received(answer->GetHeader(), {answer->GetPayload().begin(), answer->GetPayload().end()});
		ASSERT_TRUE(received.UnPackPacket(250'000, true));
		const auto payload = received.GetPayload();
		ASSERT_EQ(payload.size(), 18U + 50 * 387);
		for (std::size_t i = 18; i < payload.size(); i += 387) {
			named.insert(static_cast<char>(payload[i]));
		}
	}
	EXPECT_GT(named.size(), 100U);
}
