#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

class CFileDataIO;
class CI2PAddress;
class CMemFile;

/// What somebody needs from us to know who we are.
enum class IdentNeed : uint8_t { Nothing = 0, Signature = 1, KeyAndSignature = 2 };

struct IdentRequest {
	IdentNeed need = IdentNeed::Nothing;
	uint32_t challenge = 0; ///< that the signature must cover
};

// All three return nothing for a message that makes no sense. It may be dropped: nobody depends on proofs.
[[nodiscard]] std::optional<IdentRequest> ReadIdentRequest(CMemFile& in);
void WriteIdentRequest(CFileDataIO& out, const IdentRequest& request);

[[nodiscard]] std::optional<std::vector<uint8_t>> ReadPublicKey(CMemFile& in);
void WritePublicKey(CFileDataIO& out, std::span<const uint8_t> key);

/// What a signature covers besides the key and the challenge of whoever examines it. Only WholeSigner proves
/// that it comes from the signer: anybody can pass the others on, and find a destination with that hash code.
enum class IdentBinding : uint8_t {
	None = 0,
	Verifier = 10,    ///< the hash code of the verifier's destination
	Signer = 20,      ///< that of the signer's
	WholeSigner = 30, ///< all of the signer's destination
};

// Bits of PeerInfo::secIdentVer: the forms that a peer takes.
constexpr uint8_t TAKES_UNBOUND = 1;
constexpr uint8_t TAKES_HASH_CODE = 2;
constexpr uint8_t TAKES_WHOLE_DESTINATION = 4;
constexpr uint8_t ALL_SIGNATURES = TAKES_UNBOUND | TAKES_HASH_CODE | TAKES_WHOLE_DESTINATION;

struct IdentSignature {
	std::vector<uint8_t> bytes;
	IdentBinding binding = IdentBinding::None;
};

[[nodiscard]] std::optional<IdentSignature> ReadSignature(CMemFile& in);
void WriteSignature(CFileDataIO& out, const IdentSignature& signature);

/// The bytes that are signed.
/// @param verifierKey public key of whoever reads the signature
/// @param dest the destination that is bound
[[nodiscard]] std::vector<uint8_t> GetSignedBytes(
    std::span<const uint8_t> verifierKey, uint32_t challenge, IdentBinding binding, const CI2PAddress& dest);
