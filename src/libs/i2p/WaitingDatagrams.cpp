/*
 * Keeps one queue for each pair of destination and kind, and hands datagrams out fairly. Add and
 * AddFirst get the queue from FindReceiver, TakeNext chooses whose turn it is, and TakeFrom does
 * the removal for both TakeNext and MakeRoom. The map, the lists and both byte counts have to
 * change together. The map keeps iterators into the lists, which stay valid while splice reorders
 * them.
 */
#include "libs/i2p/WaitingDatagrams.h"

#include <algorithm>
#include <utility>

CWaitingDatagrams::Turns::iterator CWaitingDatagrams::FindReceiver(const OutgoingDatagram& datagram)
{
	const auto [entry, isNew] = m_byDest.try_emplace({datagram.to, datagram.isAnswer});
	if (isNew) {
		Turns& turns = m_turns[datagram.isAnswer];
		entry->second = turns.emplace(turns.end());
	}
	return entry->second;
}

void CWaitingDatagrams::Add(OutgoingDatagram datagram)
{
	const auto receiver = FindReceiver(datagram);
	receiver->bytes += datagram.payload.size();
	m_bytes += datagram.payload.size();
	receiver->datagrams.push_back(std::move(datagram));
	MakeRoom();
}

void CWaitingDatagrams::AddFirst(OutgoingDatagram datagram)
{
	const auto receiver = FindReceiver(datagram);
	Turns& turns = m_turns[datagram.isAnswer];
	turns.splice(turns.begin(), turns, receiver);
	receiver->bytes += datagram.payload.size();
	m_bytes += datagram.payload.size();
	// MakeRoom isn't called here: it drops from the front, so it could take this very datagram.
	// The sum may stay above the limit until the next Add.
	receiver->datagrams.push_front(std::move(datagram));
}

std::optional<OutgoingDatagram> CWaitingDatagrams::TakeNext()
{
	if (IsEmpty()) {
		return std::nullopt;
	}
	if (m_turns[m_isAnswerNext].empty()) {
		m_isAnswerNext = !m_isAnswerNext;
	}
	Turns& turns = m_turns[m_isAnswerNext];
	m_isAnswerNext = !m_isAnswerNext;
	const auto receiver = turns.begin();
	// He goes to the end before the datagram is taken, because TakeFrom erases him when it was his
	// last.
	turns.splice(turns.end(), turns, receiver);
	return TakeFrom(receiver);
}

OutgoingDatagram CWaitingDatagrams::TakeFrom(Turns::iterator receiver)
{
	OutgoingDatagram datagram = std::move(receiver->datagrams.front());
	receiver->datagrams.pop_front();
	receiver->bytes -= datagram.payload.size();
	m_bytes -= datagram.payload.size();
	if (receiver->datagrams.empty()) {
		m_byDest.erase({datagram.to, datagram.isAnswer});
		m_turns[datagram.isAnswer].erase(receiver);
	}
	return datagram;
}

void CWaitingDatagrams::MakeRoom()
{
	// A datagram larger than the whole limit is dropped too; the loop ends at the latest when
	// nothing is left.
	while (m_bytes > m_maxBytes) {
		(void)TakeFrom(std::ranges::max_element(m_byDest, {}, [](const auto& entry) {
			return entry.second->bytes;
		})->second);
	}
}
