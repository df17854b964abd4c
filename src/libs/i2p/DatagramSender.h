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

#include "libs/i2p/I2PAddress.h"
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
	/// Tells whether it is one that was sent to ourselves, and not for the user.
	[[nodiscard]] bool IsCheck(const SamDatagram& datagram);

private:
	struct Waiting {
		CI2PAddress to;
		std::vector<uint8_t> payload;
	};

	void Check();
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

	std::mutex m_lock; ///< guards what follows
	std::deque<Waiting> m_waiting;
	std::size_t m_waitingSize = 0;
	bool m_isSending = false; ///< SendWaiting will be called
};
