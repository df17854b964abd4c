/*
 * Wraps datagrams in an RC4 layer and opens them again, for peers and Kad nodes as well as for
 * servers. The sender makes a key from something the receiver knows and a random part, puts a
 * header in front and encrypts all from the sync value on. The receiver makes the same key, and
 * the right sync value tells him that it fits. RC4 is a stream cipher, so the bytes must be read
 * in exactly the order in which they were written: sync value, padding length, padding, Kad's
 * verify keys, datagram.
 */
#include "daemon/net/DatagramObfuscation.h"

#include <algorithm>
#include <array>

#include "daemon/net/ObfuscationConstants.h"
#include "daemon/net/PacketSender.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "data/RC4Encrypt.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/MD5Sum.h"
#include "libs/common/RandomPool.h"
#include "libs/i2p/I2PAddress.h"

namespace {

// marker byte, random part of the key, sync value, length of the padding
constexpr std::size_t RANDOM_PART = 1;
// Byte 0 is the marker, 1 and 2 are the random part, 3 to 6 the sync value, 7 the length of the
// padding. Encryption begins here; what stands before must stay readable, as the receiver needs it
// to make the key.
constexpr std::size_t SYNC = 3;
constexpr std::size_t DATAGRAM_CRYPT_HEADER = 8;
// Two numbers of four bytes, first the receiver's key, then the sender's. Only Kad datagrams carry
// them.
constexpr std::size_t VERIFY_KEYS = 8;
static_assert(DATAGRAM_CRYPT_HEADER + VERIFY_KEYS == CPacket::MAX_UDP_CRYPT_HEADER);

/// In the low bits of the marker: what the key was made of.
enum class KeyKind : uint8_t { KadId = 0, UserHash = 1, ReceiverKey = 2 };
constexpr uint8_t KEY_KINDS = 3;

/// First bytes of datagrams that are not hidden; two more are kept free for them.
bool IsPlainClientMarker(uint8_t marker)
{
	constexpr std::array<uint8_t, 6> PLAIN{
	    OP_PACKEDPROT, OP_PELDAPROT, OP_KADEMLIAHEADER, OP_KADEMLIAPACKEDPROT, 0xA3, 0xB2};
	return std::ranges::find(PLAIN, marker) != PLAIN.end();
}

uint8_t DrawClientMarker(KeyKind kind)
{
	for (;;) {
		const uint8_t random = GetRandomUint8();
		// An odd marker means the user hash, whatever its second bit is; the other kinds take both
		// low bits. From the random byte 0xB7 come 0xB7 for UserHash, 0xB4 for KadId and 0xB6 for
		// ReceiverKey.
		const uint8_t marker = kind == KeyKind::UserHash
		                           ? random | 1U
		                           : static_cast<uint8_t>((random & ~3U) | static_cast<uint8_t>(kind));
		// With a plain marker DecryptReceivedClient would hand the datagram on without opening it.
		if (!IsPlainClientMarker(marker)) {
			return marker;
		}
	}
}

uint8_t DrawServerMarker()
{
	// Starts with the one forbidden value so that the loop runs at least once.
	// DecryptReceivedServer takes that value for a plain datagram.
	uint8_t marker = OP_EDONKEYPROT;
	while (marker == OP_EDONKEYPROT) {
		marker = GetRandomUint8();
	}
	return marker;
}

/// The key of one datagram comes from what both sides know and the random part in front of it.
template <std::size_t SIZE>
void SetKey(CRC4EncryptableBuffer& cipher, std::array<uint8_t, SIZE> known, uint16_t randomPart)
{
	// Each caller makes its array two bytes longer than what it fills in, to leave room for this.
	StoreLittleEndian(&known[SIZE - sizeof(randomPart)], randomPart);
	// FindKey tries several keys on the same cipher, so nothing of the one before may remain.
	cipher.FullReset();
	cipher.SetKey(MD5Sum(known), true);
}

void SetUserHashKey(
    CRC4EncryptableBuffer& cipher, const CMD4Hash& receiver, uint32_t senderDest, uint16_t randomPart)
{
	// Bytes 0 to 15 are the hash, 16 to 19 the sender's destination, 20 the marker, 21 and 22 the
	// random part. As the sender is part of the key, the receiver must pass the hash code of the
	// destination that the datagram came from.
	std::array<uint8_t, 23> known{};
	std::copy_n(receiver.GetHash(), MD4HASH_LENGTH, known.begin());
	StoreLittleEndian(&known[MD4HASH_LENGTH], senderDest);
	known[20] = KEY_MARKER_DATAGRAM;
	SetKey(cipher, known, randomPart);
}

void SetKadIdKey(CRC4EncryptableBuffer& cipher, const CMD4Hash& id, uint16_t randomPart)
{
	std::array<uint8_t, 18> known{};
	std::copy_n(id.GetHash(), MD4HASH_LENGTH, known.begin());
	SetKey(cipher, known, randomPart);
}

void SetReceiverKey(CRC4EncryptableBuffer& cipher, uint32_t receiverKey, uint16_t randomPart)
{
	std::array<uint8_t, 6> known{};
	StoreLittleEndian(known.data(), receiverKey);
	SetKey(cipher, known, randomPart);
}

void SetServerKey(CRC4EncryptableBuffer& cipher, uint32_t baseKey, uint8_t direction, uint16_t randomPart)
{
	std::array<uint8_t, 7> known{};
	StoreLittleEndian(known.data(), baseKey);
	// Gives each direction its own key, though both are made from the same base key.
	known[4] = direction;
	SetKey(cipher, known, randomPart);
}

uint32_t ReadNumber(CRC4EncryptableBuffer& cipher, const uint8_t* encrypted)
{
	// Decrypts into a copy and moves the cipher on by four bytes. So a key that doesn't fit leaves
	// the received datagram as it was.
	std::array<uint8_t, sizeof(uint32_t)> bytes{};
	cipher.RC4Crypt(encrypted, bytes.data(), bytes.size());
	return LoadLittleEndian<uint32_t>(bytes.data());
}

/// The datagram behind a header in which the sync value stands and all else is zero, so without padding.
std::vector<uint8_t> AddHeader(
    std::span<const uint8_t> datagram, std::size_t size, uint8_t marker, uint16_t randomPart, uint32_t sync)
{
	std::vector<uint8_t> result(size);
	result.reserve(size + datagram.size());
	result[0] = marker;
	StoreLittleEndian(&result[RANDOM_PART], randomPart);
	StoreLittleEndian(&result[SYNC], sync);
	result.insert(result.end(), datagram.begin(), datagram.end());
	return result;
}

/// The cipher has read the sync value. Returns where the padding ends, and nothing when there is none of the
/// datagram left.
std::optional<std::size_t> SkipPadding(
    CRC4EncryptableBuffer& cipher, std::span<const uint8_t> received, uint8_t mask)
{
	uint8_t padding = received[DATAGRAM_CRYPT_HEADER - 1];
	cipher.RC4Crypt(std::span(&padding, 1));
	padding &= mask;
	// Callers have checked that there is more than the header, else the subtraction would wrap. Of
	// 50 bytes 42 are behind the header: a padding of 41 leaves one byte of datagram, one of 42
	// leaves nothing.
	if (padding >= received.size() - DATAGRAM_CRYPT_HEADER) {
		return std::nullopt;
	}
	if (padding > 0) {
		// Nobody needs the padding, but the cipher has to pass it to be in step with what follows.
		cipher.RC4Crypt(nullptr, nullptr, padding);
	}
	return DATAGRAM_CRYPT_HEADER + padding;
}

/// As CI2PAddress::GetHashCodeText has it.
wxString TagOf(uint32_t dest)
{
	return CFormat("%x") % (dest & 0xFFFF);
}

/// The first kind to try is what the marker says.
KeyKind FirstKind(uint8_t marker)
{
	return (marker & 1U) != 0 ? KeyKind::UserHash : static_cast<KeyKind>(marker & 3U);
}

/// Tries all our keys. The cipher stands behind the sync value when one fits.
std::optional<KeyKind> FindKey(
    CRC4EncryptableBuffer& cipher, std::span<const uint8_t> received, uint32_t sender, const NodeSecrets& own)
{
	const auto randomPart = LoadLittleEndian<uint16_t>(&received[RANDOM_PART]);
	// Each call takes four bytes from the cipher, so it may be called only once after a key is
	// set.
	const auto fits = [&] { return ReadNumber(cipher, &received[SYNC]) == DATAGRAM_SYNC_CLIENT; };
	if (!own.kadId) {
		SetUserHashKey(cipher, own.userHash, sender, randomPart);
		return fits() ? std::optional(KeyKind::UserHash) : std::nullopt;
	}
	const auto first = static_cast<uint8_t>(FirstKind(received[0]));
	// The marker only decides the order. When it says ReceiverKey, which is 2, the kinds are tried
	// as 2, 0, 1.
	for (uint8_t i = 0; i < KEY_KINDS; ++i) {
		const auto kind = static_cast<KeyKind>((first + i) % KEY_KINDS);
		switch (kind) {
		case KeyKind::KadId:
			SetKadIdKey(cipher, CryptValueOf(*own.kadId), randomPart);
			break;
		case KeyKind::UserHash:
			SetUserHashKey(cipher, own.userHash, sender, randomPart);
			break;
		case KeyKind::ReceiverKey:
			SetReceiverKey(cipher, own.keyForSender, randomPart);
			break;
		}
		if (fits()) {
			return kind;
		}
	}
	return std::nullopt;
}

} // namespace

CMD4Hash CryptValueOf(const CUInt128& kadId)
{
	CMD4Hash value;
	kadId.StoreCryptValue(value.GetHash());
	return value;
}

uint32_t GetUDPVerifyKey(const CI2PAddress& target, uint32_t kadUDPKey)
{
	std::array<uint8_t, CI2PAddress::RAW_SIZE + sizeof(kadUDPKey)> bytes{};
	std::ranges::copy(target.GetRaw(), bytes.begin());
	StoreLittleEndian(&bytes[CI2PAddress::RAW_SIZE], kadUDPKey);
	const MD5Sum sum(bytes);
	const uint8_t* digest = sum.GetRawHash().data();
	uint32_t folded = 0;
	// Folds the 16 bytes of the digest into four by XOR.
	for (std::size_t i = 0; i < MD4HASH_LENGTH; i += sizeof(folded)) {
		folded ^= LoadLittleEndian<uint32_t>(digest + i);
	}
	// The result lies between 1 and 0xFFFFFFFE: 0 becomes 1, and 0xFFFFFFFF becomes 2.
	// EncryptSendClient takes a receiver key of 0 as none.
	return folded % 0xFFFFFFFE + 1;
}

std::vector<uint8_t> EncryptSendClient(
    std::vector<uint8_t> datagram, const DatagramKey& key, uint32_t ownDest, uint32_t senderVerifyKey)
{
	CRC4EncryptableBuffer cipher;
	const uint16_t randomPart = GetRandomUint16();
	KeyKind kind = KeyKind::UserHash;
	// A known target comes first: a Kad id or a user hash, depending on isKad. Without one, only
	// Kad can still hide the datagram, by the receiver's verify key. If that is missing too, it
	// goes out plain.
	if (!key.target.IsEmpty() && key.isKad) {
		kind = KeyKind::KadId;
		SetKadIdKey(cipher, key.target, randomPart);
	} else if (!key.target.IsEmpty()) {
		SetUserHashKey(cipher, key.target, ownDest, randomPart);
	} else if (key.isKad && key.receiverKey != 0) {
		kind = KeyKind::ReceiverKey;
		SetReceiverKey(cipher, key.receiverKey, randomPart);
	} else {
		return datagram;
	}
	// A datagram of 100 bytes becomes 116 for Kad and 108 for a peer.
	std::vector<uint8_t> result = AddHeader(datagram, DATAGRAM_CRYPT_HEADER + (key.isKad ? VERIFY_KEYS : 0),
	    DrawClientMarker(kind), randomPart, DATAGRAM_SYNC_CLIENT);
	if (key.isKad) {
		// Goes along whatever the key was made of, even when it is 0: the receiver compares it
		// with the number he gave us.
		StoreLittleEndian(&result[DATAGRAM_CRYPT_HEADER], key.receiverKey);
		StoreLittleEndian(&result[DATAGRAM_CRYPT_HEADER + 4], senderVerifyKey);
	}
	cipher.RC4Crypt(std::span(result).subspan(SYNC));
	return result;
}

OpenedDatagram DecryptReceivedClient(std::span<uint8_t> received, uint32_t sender, const NodeSecrets& own)
{
	// Set first, so that each early return below hands back all bytes with both verify keys 0.
	// Until the last step nothing is written into them.
	OpenedDatagram opened{.bytes = received};
	if (received.size() <= DATAGRAM_CRYPT_HEADER || IsPlainClientMarker(received[0])) {
		return opened;
	}
	CRC4EncryptableBuffer cipher;
	const std::optional<KeyKind> kind = FindKey(cipher, received, sender, own);
	if (!kind) {
		LOG_DEBUG(LogCategory::Crypto,
		    CFormat(
		        "Obfuscated Kad packet expected but magicvalue mismatch on UDP packet from client dst: %s") %
		        TagOf(sender));
		return opened;
	}
	std::optional<std::size_t> start = SkipPadding(cipher, received, 0xFF);
	if (!start) {
		return opened;
	}
	if (*kind != KeyKind::UserHash) {
		// At least one byte must be left behind the verify keys.
		if (received.size() - *start <= VERIFY_KEYS) {
			LOG_DEBUG(LogCategory::Crypto,
			    CFormat("Obfuscated Kad packet with mismatching size (verify keys missing) received from "
			            "client dst: %s") %
			        TagOf(sender));
			return opened;
		}
		opened.receiverVerifyKey = ReadNumber(cipher, &received[*start]);
		opened.senderVerifyKey = ReadNumber(cipher, &received[*start + 4]);
		*start += VERIFY_KEYS;
	}
	opened.bytes = received.subspan(*start);
	cipher.RC4Crypt(opened.bytes);
	return opened;
}

std::vector<uint8_t> EncryptSendServer(std::span<const uint8_t> datagram, uint32_t baseKey)
{
	const uint16_t randomPart = GetRandomUint16();
	CRC4EncryptableBuffer cipher;
	SetServerKey(cipher, baseKey, KEY_MARKER_TO_SERVER, randomPart);
	std::vector<uint8_t> result =
	    AddHeader(datagram, DATAGRAM_CRYPT_HEADER, DrawServerMarker(), randomPart, DATAGRAM_SYNC_SERVER);
	cipher.RC4Crypt(std::span(result).subspan(SYNC));
	return result;
}

std::span<uint8_t> DecryptReceivedServer(std::span<uint8_t> received, uint32_t baseKey)
{
	if (received.size() <= DATAGRAM_CRYPT_HEADER || baseKey == 0 || received[0] == OP_EDONKEYPROT) {
		return received;
	}
	CRC4EncryptableBuffer cipher;
	// The marker for the direction is the other one than in EncryptSendServer, as here the server
	// is the sender.
	SetServerKey(cipher, baseKey, KEY_MARKER_FROM_SERVER, LoadLittleEndian<uint16_t>(&received[RANDOM_PART]));
	if (ReadNumber(cipher, &received[SYNC]) != DATAGRAM_SYNC_SERVER) {
		return received;
	}
	// Only the low four bits count here, so the padding has at most 15 bytes.
	const std::optional<std::size_t> start = SkipPadding(cipher, received, 0x0F);
	if (!start) {
		return received;
	}
	const std::span<uint8_t> datagram = received.subspan(*start);
	cipher.RC4Crypt(datagram);
	return datagram;
}
