#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

#include <wx/event.h>

#include "libs/common/LoopTimer.h"
#include "libs/i2p/PeerWays.h"
#include "libs/i2p/WaitingDatagrams.h"
#include "libs/platform/Descriptor.h"

class CSam;
struct SamDatagram;

/// Hands the datagrams of one session to the router.
///
/// The router has a port for them, but nobody hears whether it is open and belongs to the right router. So
/// datagrams to ourselves go there. Until one has come back, all others go over the session's own connection.
/// Some routers mix up what arrives there together, so they get one at a time; the others are those that send
/// nobody what he says to himself.
///
/// When nobody answers for long, a datagram to ourselves shows whether the router still knows the session.
/// Main thread, except Send.
class CDatagramSender : public wxEvtHandler {
public:
	/// The session is ready, and outlives this object.
	explicit CDatagramSender(CSam& session);

	/// After so long without an answer to anything; three minutes, where nobody asks for another length.
	static void SetLongestSilence(std::chrono::milliseconds length);

	/// Any thread. When the router doesn't keep up, some are dropped.
	void Send(OutgoingDatagram datagram);
	/// One has arrived. False when we have sent it to ourselves: it is not for the user.
	[[nodiscard]] bool OnReceived(const SamDatagram& datagram);

private:
	void Check();
	void OnCheckReceived();
	void OnSilence();
	/// A datagram to ourselves that is different from the check.
	[[nodiscard]] std::span<const uint8_t> GetPush() const;
	void PushSoon();
	void Push();
	/// Sends what m_ways has held back for long enough.
	void LookAtWays();
	/// Puts them in front of all others.
	void SendFirst(std::vector<OutgoingDatagram> datagrams);
	void SendWaiting();
	void SendOverPort(const CI2PAddress& to, std::span<const uint8_t> payload);
	[[nodiscard]] std::chrono::milliseconds GetPauseAfter(std::size_t size) const;

	CSam& m_session;
	platform::Descriptor m_port;
	enum class Way { Connection, Port } m_way = Way::Connection;
	std::array<uint8_t, 16> m_check{};
	unsigned m_checks = 0;
	CLoopTimer m_nextCheck{[this] { Check(); }};
	CLoopTimer m_silence{[this] { OnSilence(); }}; ///< since the first datagram that nobody has answered
	unsigned m_questions = 0;                      ///< to ourselves in this silence
	CLoopTimer m_push{[this] { Push(); }};         ///< what the router may have overlooked on the connection
	unsigned m_pushes = 0;                         ///< since the last datagram
	CLoopTimer m_pause{[this] { SendWaiting(); }};
	CPeerWays m_ways;
	CLoopTimer m_nextLook{[this] { LookAtWays(); }};

	std::mutex m_lock; ///< guards what follows
	CWaitingDatagrams m_waiting;
	bool m_isSending = false; ///< SendWaiting will be called
};
