#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <unordered_map>

#include "kademlia/utils/UInt128.h"

class CI2PAddress;

namespace Kademlia {

/// Remembers what was asked of whom, so that only answers count that somebody was asked for, and how often
/// others ask us. Peers go by the hash codes of their destinations.
class CPacketTracking {
public:
	using Time = std::chrono::milliseconds;

	// --- What we have sent
	void AddTrackedOutPacket(const CI2PAddress& to, uint8_t opcode, Time now);
	/// True once for each request of the last three minutes.
	[[nodiscard]] bool IsOnOutTrackList(const CI2PAddress& from, uint8_t request, Time now);
	/// The same, and the request still waits for its answer.
	[[nodiscard]] bool HasAsked(const CI2PAddress& from, uint8_t request, Time now) const;

	// --- Questions that only the owner of a destination can answer
	/// @param challenge what the answer repeats; 0 for a question whose answer is empty
	void AddLegacyChallenge(const CUInt128& contactId, const CUInt128& challenge, const CI2PAddress& to,
	    uint8_t opcode, Time now);
	[[nodiscard]] bool HasActiveLegacyChallenge(const CI2PAddress& to, Time now) const;
	/// The contact who has proved himself, once.
	[[nodiscard]] std::optional<CUInt128> IsLegacyChallenge(
	    const CUInt128& challenge, const CI2PAddress& from, uint8_t opcode, Time now);

	// --- What others ask of us
	enum class Verdict { Allowed, Drop, Ban };
	[[nodiscard]] Verdict InTrackListIsAllowedPacket(const CI2PAddress& from, uint8_t opcode, Time now);

private:
	struct Request {
		uint64_t key;
		Time time;
	};
	struct Challenge {
		uint32_t dest;
		uint8_t opcode;
		Time time;
		CUInt128 contactId;
		CUInt128 challenge;
	};
	struct Counter {
		uint32_t count = 0;
		Time firstAdded{0};
		bool isLogged = false;
	};
	void InTrackListCleanup(Time now);

	std::deque<Request> m_requests; ///< the oldest first
	std::unordered_map<uint64_t, std::deque<Time>>
	    m_open;                             ///< those that wait for an answer, by receiver and opcode
	std::deque<Challenge> m_challenges;     ///< the oldest first
	std::map<uint64_t, Counter> m_incoming; ///< by sender and opcode
	Time m_nextCleanup{0};
};

} // namespace Kademlia
