#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <span>
#include <vector>

#include <wx/event.h>
#include <wx/timer.h>

#include "libs/i2p/PeerWays.h"
#include "libs/platform/Descriptor.h"

class CSam;
struct SamDatagram;

/// Hands the datagrams of one session to the router, in their order.
///
/// The router has a port for them, but nobody hears whether it is open and belongs to the right router. So
/// datagrams to ourselves go there first, and all others wait until one has come back. Where none does, they
/// go over the session's own connection, one at a time: the router mixes up what arrives together.
/// Main thread, except Send.
class CDatagramSender : public wxEvtHandler {
public:
	/// The session is ready, and outlives this object.
	explicit CDatagramSender(CSam& session);

	/// Any thread. When the router doesn't keep up, the oldest that wait are dropped.
	void Send(const CI2PAddress& to, std::span<const uint8_t> payload);
	/// One has arrived. False when we have sent it to ourselves: it is not for the user.
	[[nodiscard]] bool OnReceived(const SamDatagram& datagram);

private:
	void Check();
	void OnCheckReceived();
	/// Puts them in front of all others.
	void SendFirst(std::vector<OutgoingDatagram> datagrams);
	void SendWaiting();
	void SendOverPort(const CI2PAddress& to, std::span<const uint8_t> payload);
	[[nodiscard]] std::chrono::milliseconds GetPauseAfter(std::size_t size) const;

	CSam& m_session;
	platform::Descriptor m_port;
	enum class Way { Unknown, Port, Connection } m_way = Way::Unknown;
	std::array<uint8_t, 16> m_check{};
	unsigned m_checks = 0;
	wxTimer m_nextCheck;
	wxTimer m_pause;
	CPeerWays m_ways;
	wxTimer m_nextLook; ///< at what m_ways holds

	std::mutex m_lock; ///< guards what follows
	std::deque<OutgoingDatagram> m_waiting;
	std::size_t m_waitingSize = 0;
	bool m_isSending = false; ///< SendWaiting will be called
};
