#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

class CFileDataIO;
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

/// A destination that a signature of the second version binds.
enum class IdentBinding : uint8_t {
	None = 0,      ///< a signature of the first version
	Verifier = 10, ///< that of whoever reads it
	Signer = 20,
};

struct IdentSignature {
	std::vector<uint8_t> bytes;
	IdentBinding binding = IdentBinding::None;
};

[[nodiscard]] std::optional<IdentSignature> ReadSignature(CMemFile& in);
void WriteSignature(CFileDataIO& out, const IdentSignature& signature);

/// The bytes that are signed.
/// @param verifierKey public key of whoever reads the signature
/// @param dest hash code of the destination that is bound
[[nodiscard]] std::vector<uint8_t> GetSignedBytes(
    std::span<const uint8_t> verifierKey, uint32_t challenge, IdentBinding binding, uint32_t dest);
