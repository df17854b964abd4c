/*
 * Plays both sides of the handshake that hides a stream, and checks what then passes through it.
 * An End wraps one side: Call gives the first message, Take feeds in bytes and returns the answer,
 * and Hide encrypts a packet. Between peers the called one's user hash enters into the keys; with
 * a server they come from a Diffie-Hellman exchange, whose other half the Server class computes.
 * The ciphers run on from byte to byte, so hidden data must be taken in the order in which it was
 * made.
 */
#include <algorithm>
#include <set>

#include <cryptopp/integer.h>
#include <gtest/gtest.h>

#include "daemon/net/ObfuscationConstants.h"
#include "daemon/net/StreamObfuscation.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/MD5Sum.h"
#include "support/Mutate.h"

namespace {

using Bytes = std::vector<uint8_t>;

// It begins with a protocol byte, so the same packet can also open a plain stream.
const Bytes PACKET = BytesOf("\x02 a packet with the nickname Alice");

HandshakeSettings MakeSettings(uint8_t maxPadding = 254)
{
	HandshakeSettings settings{.maxPadding = maxPadding};
	// Every End has this hash unless a test changes it, so a caller that uses its own hash reaches
	// the other End too.
	settings.userHash[3] = 99;
	return settings;
}

/// One side of a stream, with everything that came out of it.
struct End {
	explicit End(HandshakeSettings ours = MakeSettings()) : settings(ours) {}

	/// Connects to a peer, or to a server. Returns the first message.
	Bytes Call(const CMD4Hash& target, bool isServer = false)
	{
		obfuscation.SetConnectionEncryption(true, target, isServer);
		return obfuscation.StartNegotiation(settings);
	}

	/// Returns what goes back. The bytes come in pieces of this size.
	Bytes Take(Bytes bytes, std::size_t pieceSize = SIZE_MAX)
	{
		Bytes answer;
		// An error ends the loop, and the remaining bytes are never offered, as on a stream that
		// is closed.
		for (std::size_t start = 0; start < bytes.size() && error == ZQS_OK;) {
			const std::span piece =
			    std::span(bytes).subspan(start, std::min(pieceSize, bytes.size() - start));
			const CStreamObfuscation::Received result = obfuscation.Receive(piece, settings);
			// Receive works in place and leaves the payload at the front of the piece; bytes of
			// the handshake are not part of it.
			received.insert(
			    received.end(), piece.begin(), piece.begin() + static_cast<std::ptrdiff_t>(result.payload));
			answer.insert(answer.end(), result.answer.begin(), result.answer.end());
			error = result.error;
			start += piece.size();
		}
		return answer;
	}

	Bytes Hide(Bytes packet)
	{
		EXPECT_TRUE(obfuscation.IsReady());
		// The packet may grow: the first one to a server has the last message of the handshake in
		// front of it.
		obfuscation.CryptPrepareSendData(packet);
		return packet;
	}

	HandshakeSettings settings;
	CStreamObfuscation obfuscation{true};
	Bytes received;
	StreamError error = ZQS_OK;
};

/// A server's part of the handshake, after the bytes of the request.
class Server {
public:
	Server(const Bytes& request, uint8_t padding)
	{
		const CryptoPP::Integer prime(DH_PRIME.data(), DH_PRIME.size());
		// The caller's public number follows the first byte of the request.
		const CryptoPP::Integer theirs(request.data() + 1, DH_PRIME.size());
		const CryptoPP::Integer secret = 12345;
		Bytes material(DH_PRIME.size());
		// Encode fills the whole length with leading zeros where needed. A shorter number would
		// give other keys than the caller's.
		a_exp_b_mod_c(theirs, secret, prime).Encode(material.data(), material.size());
		material.push_back(KEY_MARKER_RESPONDER);
		m_send.SetKey(MD5Sum(material));
		// Only this last byte differs between the two directions, which gives each its own key.
		material.back() = KEY_MARKER_REQUESTER;
		m_receive.SetKey(MD5Sum(material));

		// The sync value takes the bytes 0 to 3, two zeros follow, byte 6 tells the length of the
		// padding, and the padding ends the message.
		Bytes hidden(7 + std::size_t{padding});
		StoreLittleEndian(hidden.data(), STREAM_SYNC_VALUE);
		hidden[6] = padding;
		m_send.RC4Crypt(hidden.data(), hidden.data(), static_cast<uint32_t>(hidden.size()));
		answer.resize(DH_PRIME.size());
		a_exp_b_mod_c(CryptoPP::Integer::Two(), secret, prime).Encode(answer.data(), answer.size());
		answer.insert(answer.end(), hidden.begin(), hidden.end());
	}

	/// Without the last message of the handshake, which comes together with the first packet.
	Bytes Open(Bytes bytes)
	{
		m_receive.RC4Crypt(bytes.data(), bytes.data(), static_cast<uint32_t>(bytes.size()));
		EXPECT_EQ(LoadLittleEndian<uint32_t>(bytes.data()), STREAM_SYNC_VALUE);
		// Byte 5 tells the length of the padding behind it: with 10 bytes of padding the packet
		// starts at 16. This fits only the first data from the caller, since later packets have no
		// such start.
		return {bytes.begin() + 6 + bytes.at(5), bytes.end()};
	}

	Bytes answer;

private:
	CRC4EncryptableBuffer m_send;
	CRC4EncryptableBuffer m_receive;
};

/// The bytes, changed wherever the mask isn't zero, and cut off where it ends.
Bytes Damage(Bytes bytes, std::span<const uint8_t> mask)
{
	// A mask that is longer than the message adds bytes to it, which then have the values of the
	// mask.
	bytes.resize(mask.size());
	std::ranges::transform(bytes, mask, bytes.begin(), std::bit_xor{});
	return bytes;
}

} // namespace

TEST(StreamObfuscation, PeersUnderstandEachOtherHoweverTheirBytesArrive)
{
	// Pieces of one byte put a break at every possible place, and the last size delivers each
	// message whole.
	for (const std::size_t pieceSize : {std::size_t{1}, std::size_t{6}, SIZE_MAX}) {
		for (const uint8_t maxPadding : std::vector<uint8_t>{0, 254, 255}) {
			End called(MakeSettings(maxPadding));
			End caller(MakeSettings(maxPadding));
			const Bytes answer = called.Take(caller.Call(called.settings.userHash), pieceSize);
			EXPECT_FALSE(caller.obfuscation.IsReady());
			EXPECT_EQ(caller.Take(answer, pieceSize), Bytes{});
			// The second round shows that both ciphers are still in step after a packet in each
			// direction.
			for (int i = 0; i < 2; ++i) {
				called.Take(caller.Hide(PACKET), pieceSize);
				caller.Take(called.Hide(PACKET), pieceSize);
			}
			Bytes twice = PACKET;
			twice.insert(twice.end(), PACKET.begin(), PACKET.end());
			EXPECT_EQ(called.received, twice);
			EXPECT_EQ(caller.received, twice);
			EXPECT_TRUE(called.obfuscation.IsStreamObfuscated());
		}
	}
}

/// Recorded: programs of all ages must understand it.
TEST(StreamObfuscation, TheHandshakeNeverChanges)
{
	const Bytes request{0x00, 0x01, 0x02, 0x03, 0x04, 0x21, 0x12, 0x34, 0xBE, 0x1D, 0x67, 0xDE};
	const Bytes answer{0x02, 0x23, 0x4C, 0x7F, 0xA0, 0x36};
	// Without padding nothing in the answer is left to chance, so it can be compared byte for
	// byte. It depends on the hash in MakeSettings; with another one the recorded request is no
	// longer understood.
	End called(MakeSettings(0));
	EXPECT_EQ(called.Take(request), answer);
}

TEST(StreamObfuscation, PacketsRightBehindTheHandshakeAreNotLost)
{
	End called;
	End caller;
	Bytes bytes = called.Take(caller.Call(called.settings.userHash));
	const Bytes packet = called.Hide(PACKET);
	// The answer and the packet arrive as one piece, so the reader has to finish the handshake and
	// deliver the payload in a single call.
	bytes.insert(bytes.end(), packet.begin(), packet.end());
	caller.Take(bytes);
	EXPECT_EQ(caller.received, PACKET);
}

TEST(StreamObfuscation, NothingThatLeavesLooksLikeTheProtocol)
{
	std::set<Bytes> starts;
	for (int i = 0; i < 1'000; ++i) {
		End caller;
		const Bytes request = caller.Call(MakeSettings().userHash, i % 2 == 0);
		// A first byte from 2 to 4 would be taken for a plain stream. Even rounds call a server
		// and odd ones a peer, as both kinds of request must avoid it.
		ASSERT_TRUE(request[0] < 2 || request[0] > 4) << "a protocol byte";
		starts.emplace(request.begin() + 1, request.begin() + 12);
	}
	EXPECT_EQ(starts.size(), 1'000U) << "two streams begin alike";
}

TEST(StreamObfuscation, TheFirstByteTellsWhetherAStreamIsHidden)
{
	for (const auto& [first, isPlain] : std::map<int, bool>{{0, false}, {1, false}, {2, true}, {3, true},
	         {4, true}, {5, false}, {0xF4, false}, {0xF5, false}}) {
		End called;
		// Two bytes are too few for a handshake, so a hidden stream delivers nothing yet and is
		// not ready.
		const Bytes bytes{static_cast<uint8_t>(first), 1};
		called.Take(bytes);
		EXPECT_EQ(called.received, isPlain ? bytes : Bytes{}) << first;
		EXPECT_EQ(called.obfuscation.IsReady(), isPlain) << first;
	}
}

TEST(StreamObfuscation, PlainStreamsCanBeRefusedButNotThoseOfAServersTest)
{
	for (const auto& [isServerTest, error] :
	    {std::pair(false, ZQS_ERR_PLAIN_REFUSED), std::pair(true, ZQS_OK)}) {
		End called;
		called.settings.isPlainRefused = true;
		called.settings.isServerTest = isServerTest;
		called.Take(PACKET);
		EXPECT_EQ(called.error, error);
	}
}

TEST(StreamObfuscation, AnAnswerToAServersTestIsShort)
{
	for (int i = 0; i < 100; ++i) {
		End called;
		called.settings.isServerTest = true;
		End caller;
		// Six bytes and at most 15 of padding, although the settings allow 254. The length is
		// random, hence the many rounds.
		EXPECT_LE(called.Take(caller.Call(called.settings.userHash)).size(), 6U + 15);
	}
}

TEST(StreamObfuscation, WhoDoesNotKnowOurHashIsRefused)
{
	End called;
	End stranger;
	CMD4Hash guess;
	guess[0] = 1;
	// The wrong hash gives the wrong key, so the sync value does not appear, and the stranger gets
	// no answer at all.
	EXPECT_EQ(called.Take(stranger.Call(guess)), Bytes{});
	EXPECT_EQ(called.error, ZQS_ERR_OBFUSCATION);
}

TEST(StreamObfuscation, AMethodThatNobodyKnowsIsRefused)
{
	End called;
	End caller;
	Bytes answer = called.Take(caller.Call(called.settings.userHash));
	answer[4] ^= 1; // the selected method: a changed bit stays one behind the cipher
	caller.Take(answer);
	EXPECT_EQ(caller.error, ZQS_ERR_OBFUSCATION);
}

TEST(StreamObfuscation, WithoutAHashOrWithoutSupportStreamsArePlain)
{
	End caller;
	// Without a hash there is no key to agree on: no request is made, the stream is ready at once,
	// and packets pass unchanged.
	EXPECT_EQ(caller.Call({}), Bytes{});
	EXPECT_EQ(caller.Hide(PACKET), PACKET);

	CStreamObfuscation unsupported(false);
	Bytes bytes = PACKET;
	// This first byte would begin a handshake if it were supported; here all of it counts as
	// payload.
	bytes[0] = 0;
	EXPECT_EQ(unsupported.Receive(bytes, MakeSettings()).payload, PACKET.size());
}

TEST(StreamObfuscation, AServerGetsTheLastMessageWithTheFirstPacket)
{
	for (const uint8_t padding : std::vector<uint8_t>{0, 15, 255}) {
		End caller;
		Server server(caller.Call({}, true), padding);
		// The caller has nothing to send back yet. Its last message waits for the first packet,
		// and the second packet has only its own length again.
		EXPECT_EQ(caller.Take(server.answer, 6), Bytes{});
		EXPECT_EQ(server.Open(caller.Hide(PACKET)), PACKET);
		EXPECT_EQ(caller.Hide(PACKET).size(), PACKET.size());
	}
}

TEST(StreamObfuscation, SurvivesAnyBytes)
{
	const Bytes mask(600); // of zeros: nothing is changed
	ForEachMutation({mask},
	    [](std::span<const uint8_t> damage) {
		    End called;
		    End caller;
		    const Bytes request = caller.Call(called.settings.userHash);
		    // The answer may be empty or cut short if the request was refused; the caller then has
		    // to cope with zeros and the mask.
		    const Bytes answer = called.Take(Damage(request, damage), 7);
		    caller.Take(Damage(answer, damage), 7);

		    End client;
		    const Server server(client.Call({}, true), 20);
		    client.Take(Damage(server.answer, damage), 7);
	    },
	    {.rounds = 1'000});
}
