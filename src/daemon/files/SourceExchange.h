#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "data/NamedSource.h"
#include "data/Packet.h"

class BitVector;
class CKnownFile;

/// A client that downloads a file from us, as others may learn of it.
struct SourceCandidate {
	NamedSource source;
	const BitVector& parts; ///< what he has; without bits when he never told
};

/// What a client sent and announced when he asked for other sources of a file.
struct SourceRequest {
	const BitVector& parts; ///< what he has of the file
	bool supportsSourceExchange2 = false;
	uint8_t sourceExchangeVersion = 0; ///< that he announced
	uint8_t requestedVersion = 0;      ///< 0 in a request of the first form
	uint16_t requestedOptions = 0;
};

/// The answer to such a request: some of those who have something that the asker lacks.
/// @param candidates the clients that upload the file from us or wait for it, but for the asker
/// @param maxBytes of the answer; a few sources are named in any case
[[nodiscard]] std::optional<CPacket> CreateSrcInfoPacket(const CKnownFile& file, const SourceRequest& request,
    std::span<const SourceCandidate> candidates, std::size_t maxBytes);
