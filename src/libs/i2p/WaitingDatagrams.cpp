#include "libs/i2p/WaitingDatagrams.h"

#include <algorithm>
#include <utility>

CWaitingDatagrams::Receiver& CWaitingDatagrams::FindReceiver(const CI2PAddress& dest, Turns::iterator place)
{
	const auto [entry, isNew] = m_byDest.try_emplace(dest);
	if (isNew) {
		entry->second = m_turns.emplace(place);
	}
	return *entry->second;
}

void CWaitingDatagrams::Add(OutgoingDatagram datagram)
{
	Receiver& receiver = FindReceiver(datagram.to, m_turns.end());
	receiver.bytes += datagram.payload.size();
	m_bytes += datagram.payload.size();
	receiver.datagrams.push_back(std::move(datagram));
	MakeRoom();
}

void CWaitingDatagrams::AddFirst(OutgoingDatagram datagram)
{
	Receiver& receiver = FindReceiver(datagram.to, m_turns.begin());
	m_turns.splice(m_turns.begin(), m_turns, m_byDest.at(datagram.to));
	receiver.bytes += datagram.payload.size();
	m_bytes += datagram.payload.size();
	receiver.datagrams.push_front(std::move(datagram));
}

std::optional<OutgoingDatagram> CWaitingDatagrams::TakeNext()
{
	if (m_turns.empty()) {
		return std::nullopt;
	}
	const auto receiver = m_turns.begin();
	m_turns.splice(m_turns.end(), m_turns, receiver);
	return TakeFrom(receiver);
}

OutgoingDatagram CWaitingDatagrams::TakeFrom(Turns::iterator receiver)
{
	OutgoingDatagram datagram = std::move(receiver->datagrams.front());
	receiver->datagrams.pop_front();
	receiver->bytes -= datagram.payload.size();
	m_bytes -= datagram.payload.size();
	if (receiver->datagrams.empty()) {
		m_byDest.erase(datagram.to);
		m_turns.erase(receiver);
	}
	return datagram;
}

void CWaitingDatagrams::MakeRoom()
{
	while (m_bytes > m_maxBytes) {
		(void)TakeFrom(std::ranges::max_element(m_turns, {}, &Receiver::bytes));
	}
}
