#pragma once

#include <cstddef>
#include <deque>
#include <list>
#include <map>
#include <optional>

#include "libs/i2p/OutgoingDatagram.h"

/// Datagrams that wait for the router. Their receivers take turns, so a long answer to one holds up nobody
/// else. When there are too many, whoever has most of them loses his oldest.
class CWaitingDatagrams {
public:
	explicit CWaitingDatagrams(std::size_t maxBytes) : m_maxBytes(maxBytes) {}

	void Add(OutgoingDatagram datagram);
	/// It goes out next.
	void AddFirst(OutgoingDatagram datagram);
	/// Nothing when none waits.
	[[nodiscard]] std::optional<OutgoingDatagram> TakeNext();
	[[nodiscard]] bool IsEmpty() const { return m_turns.empty(); }

private:
	struct Receiver {
		std::deque<OutgoingDatagram> datagrams; ///< at least one
		std::size_t bytes = 0;
	};
	using Turns = std::list<Receiver>; ///< who is next stands first

	/// Theirs, or a new one before that place.
	Receiver& FindReceiver(const CI2PAddress& dest, Turns::iterator place);
	OutgoingDatagram TakeFrom(Turns::iterator receiver);
	void MakeRoom();

	const std::size_t m_maxBytes;
	std::size_t m_bytes = 0;
	Turns m_turns;
	std::map<CI2PAddress, Turns::iterator> m_byDest;
};
