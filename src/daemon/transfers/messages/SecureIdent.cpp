/*
 * Turns the messages by which peers prove who they are into bytes and back, and builds the bytes
 * that a signature covers. The readers compare the length of a message with what it must be before
 * they take its fields, and return nothing when it doesn't fit. Signer and verifier must get the
 * same bytes from GetSignedBytes, so the order and width of its fields are part of the protocol.
 */
#include "daemon/transfers/messages/SecureIdent.h"

#include <utility>

#include "data/MemFile.h"
#include "libs/i2p/I2PAddress.h"

namespace {

constexpr int64_t MAX_SIZE = 250; ///< of a key or a signature with its length

/// The bytes behind a length byte, when so many others follow them.
std::optional<std::vector<uint8_t>> ReadShortBlob(CMemFile& in, int64_t others = 0)
{
	// Only looks at the length byte, so a failed try leaves the position alone. Of 81 bytes left
	// it must say 80, or 79 when one other follows.
	const int64_t size = in.GetAvailable();
	if (size < 1 || size > MAX_SIZE || in.GetData()[in.GetPosition()] != size - 1 - others) {
		return std::nullopt;
	}
	return in.ReadBsob();
}

} // namespace

std::optional<IdentRequest> ReadIdentRequest(CMemFile& in)
{
	constexpr int64_t SIZE = 5;
	if (in.GetAvailable() != SIZE) {
		return std::nullopt;
	}
	const uint8_t need = in.ReadUInt8();
	if (need > static_cast<uint8_t>(IdentNeed::KeyAndSignature)) {
		return std::nullopt;
	}
	return IdentRequest{.need = static_cast<IdentNeed>(need), .challenge = in.ReadUInt32()};
}

void WriteIdentRequest(CFileDataIO& out, const IdentRequest& request)
{
	out.WriteUInt8(static_cast<uint8_t>(request.need));
	out.WriteUInt32(request.challenge);
}

std::optional<std::vector<uint8_t>> ReadPublicKey(CMemFile& in)
{
	return ReadShortBlob(in);
}

void WritePublicKey(CFileDataIO& out, std::span<const uint8_t> key)
{
	out.WriteBsob(key);
}

std::optional<IdentSignature> ReadSignature(CMemFile& in)
{
	// The two forms can't be confused: the length byte fits either the end of the message or one
	// byte before it.
	if (std::optional<std::vector<uint8_t>> bytes = ReadShortBlob(in)) {
		return IdentSignature{.bytes = std::move(*bytes)};
	}
	if (std::optional<std::vector<uint8_t>> bytes = ReadShortBlob(in, 1)) {
		return IdentSignature{
		    .bytes = std::move(*bytes), .binding = static_cast<IdentBinding>(in.ReadUInt8())};
	}
	return std::nullopt;
}

void WriteSignature(CFileDataIO& out, const IdentSignature& signature)
{
	out.WriteBsob(signature.bytes);
	if (signature.binding != IdentBinding::None) {
		out.WriteUInt8(static_cast<uint8_t>(signature.binding));
	}
}

std::vector<uint8_t> GetSignedBytes(
    std::span<const uint8_t> verifierKey, uint32_t challenge, IdentBinding binding, const CI2PAddress& dest)
{
	CMemFile bytes;
	// With a key of 80 bytes this gives 84 for None, and 89 for a binding by hash code.
	bytes.WriteBytes(verifierKey);
	bytes.WriteUInt32(challenge);
	if (binding == IdentBinding::WholeSigner) {
		bytes.WriteAddress(dest);
	} else if (binding != IdentBinding::None) {
		bytes.WriteUInt32(dest.hashCode());
	}
	if (binding != IdentBinding::None) {
		bytes.WriteUInt8(static_cast<uint8_t>(binding));
	}
	return {bytes.GetData().begin(), bytes.GetData().end()};
}
