#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "kademlia/utils/UInt128.h"
#include "libs/i2p/I2PAddress.h"

namespace Kademlia {

/// Remembers what was asked of whom, so that only answers count that somebody was asked for, and how often
/// others ask us and we ask them.
class CPacketTracking {
public:
	using Time = std::chrono::milliseconds;

	// --- What we have sent
	void AddTrackedOutPacket(const CI2PAddress& to, uint8_t opcode, Time now);
	/// True once for each request of the last three minutes.
	[[nodiscard]] bool IsOnOutTrackList(const CI2PAddress& from, uint8_t request, Time now);
	/// The same, and the request still waits for its answer.
	[[nodiscard]] bool HasAsked(const CI2PAddress& from, uint8_t request, Time now) const;

	/// Whether he will take one more request of this kind: everybody has his limits, and bans whoever goes
	/// far beyond them.
	[[nodiscard]] bool MayAsk(const CI2PAddress& to, uint8_t opcode, Time now) const;

	// --- Questions that only the owner of a destination can answer
	/// @param challenge what the answer repeats; 0 for a question whose answer is empty
	void AddLegacyChallenge(const CUInt128& contactId, const CUInt128& challenge, const CI2PAddress& to,
	    uint8_t opcode, Time now);
	[[nodiscard]] bool HasActiveLegacyChallenge(const CI2PAddress& to, Time now) const;
	/// The contact who has proved himself, once.
	[[nodiscard]] std::optional<CUInt128> IsLegacyChallenge(
	    const CUInt128& challenge, const CI2PAddress& from, uint8_t opcode, Time now);

	// --- What others ask of us
	/// Whether others answer it. Each kind has its limit.
	[[nodiscard]] static bool IsRequest(uint8_t opcode);
	enum class Verdict { Allowed, Drop, Ban };
	[[nodiscard]] Verdict InTrackListIsAllowedPacket(const CI2PAddress& from, uint8_t opcode, Time now);

private:
	using Key = std::pair<CI2PAddress, uint8_t>; ///< a peer and an opcode
	struct Challenge {
		CI2PAddress dest;
		uint8_t opcode;
		Time time;
		CUInt128 contactId;
		CUInt128 challenge;
	};
	void InTrackListCleanup(Time now);

	std::map<Key, std::vector<Time>> m_open; ///< requests that wait for an answer, the latest last
	std::map<Key, Time> m_forgotten;         ///< when he will have forgotten all of our requests of a kind
	Time m_nextForgetting{0};
	std::deque<Challenge> m_challenges; ///< the oldest first
	std::map<Key, Time> m_incoming;     ///< when we shall have forgotten all of his requests of a kind
	Time m_nextCleanup{0};
};

} // namespace Kademlia
