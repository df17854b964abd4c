#pragma once

#include <array>
#include <cstddef>
#include <deque>
#include <list>
#include <map>
#include <optional>
#include <utility>

#include "libs/i2p/OutgoingDatagram.h"

/// Datagrams that wait for the router. Every second one is an answer, the others are what we say ourselves.
/// Among both, receivers take turns, so a long answer to one holds up nobody else. When there are too many,
/// whoever has most of them loses his oldest.
class CWaitingDatagrams {
public:
	explicit CWaitingDatagrams(std::size_t maxBytes) : m_maxBytes(maxBytes) {}

	void Add(OutgoingDatagram datagram);
	/// It goes out before all others of its kind.
	void AddFirst(OutgoingDatagram datagram);
	/// Nothing when none waits.
	[[nodiscard]] std::optional<OutgoingDatagram> TakeNext();
	[[nodiscard]] bool IsEmpty() const { return m_byDest.empty(); }

private:
	struct Receiver {
		std::deque<OutgoingDatagram> datagrams; ///< at least one
		std::size_t bytes = 0;
	};
	using Turns = std::list<Receiver>; ///< who is next stands first

	/// His place, or a new one at the end.
	Turns::iterator FindReceiver(const OutgoingDatagram& datagram);
	OutgoingDatagram TakeFrom(Turns::iterator receiver);
	void MakeRoom();

	const std::size_t m_maxBytes;
	std::size_t m_bytes = 0;
	std::array<Turns, 2> m_turns; ///< ours, and answers
	std::map<std::pair<CI2PAddress, bool>, Turns::iterator> m_byDest;
	bool m_isAnswerNext = false;
};
