#include "libs/i2p/DatagramSender.h"

#include <algorithm>
#include <ranges>
#include <string>

#include "libs/common/RandomPool.h"
#include "libs/i2p/SamCommands.h"
#include "libs/i2p/SamLogger.h"
#include "libs/i2p/SamSession.h"
#include "libs/platform/Clock.h"
#include "libs/platform/Socket.h"

using std::chrono::milliseconds;

namespace {

constexpr std::size_t MAX_WAITING = 1'048'576; // bytes

constexpr unsigned MAX_CHECKS = 20; // the first ones are lost while the router looks for the way
constexpr milliseconds CHECK_INTERVAL{500};
/// Some routers need ten minutes until anybody finds the way to a new destination, even we ourselves.
constexpr milliseconds LATER_CHECK_INTERVAL{30'000};

// Routers lose large datagrams that come too close together, and some of a great many small ones.
constexpr std::size_t SMALL = 1000;
constexpr std::size_t BYTES_PER_MILLISECOND = 150;
constexpr milliseconds LOOK_INTERVAL{500};

/// Each router reads them one by one when they are so far apart.
constexpr milliseconds PAUSE_ON_CONNECTION{50};
/// One that reads all: time for what is written to leave.
constexpr milliseconds SHORT_PAUSE{1};
/// A busy one reads several at once, and takes the second only when more bytes come.
constexpr unsigned MAX_PUSHES = 5;
constexpr milliseconds FIRST_PUSH{100};
constexpr milliseconds PUSH_INTERVAL{1000};

constexpr unsigned MAX_QUESTIONS = 6;
milliseconds g_longestSilence = std::chrono::minutes(3);

} // namespace

CDatagramSender::CDatagramSender(CSam& session) : m_session(session), m_waiting(MAX_WAITING)
{
	m_session.TryTwoAtOnce();
	m_pause.CallAfter(PAUSE_ON_CONNECTION);
	FillRandom(m_check);
	std::error_code error;
	m_port = CSam::OpenDatagramPort(error);
	if (error) {
		SAM_LOG(datagramSocket, Warning,
		    "No way to the I2P router's port for datagrams: " + wxString(error.message()));
	} else {
		Check();
	}
}

void CDatagramSender::Check()
{
	SendOverPort(m_session.GetPublicDest(), m_check);
	m_nextCheck.CallAfter(m_checks < MAX_CHECKS ? CHECK_INTERVAL : LATER_CHECK_INTERVAL);
	if (++m_checks == MAX_CHECKS && !m_session.ReadsAll()) {
		SAM_LOG(datagramSocket, Warning,
		    "The I2P router's port for datagrams seems to be closed: they travel slower");
	}
}

void CDatagramSender::SetLongestSilence(milliseconds length)
{
	g_longestSilence = length;
}

bool CDatagramSender::OnReceived(const SamDatagram& datagram)
{
	m_silence.Stop();
	m_questions = 0;
	if (datagram.from == m_session.GetPublicDest()) {
		if (std::ranges::equal(datagram.data, m_check)) {
			OnCheckReceived();
			return false;
		}
		if (std::ranges::equal(datagram.data, GetPush())) {
			m_push.Stop();
			return false;
		}
	}
	SendFirst(m_ways.OnHeard(datagram.from, platform::MonotonicNow()));
	return true;
}

void CDatagramSender::OnCheckReceived()
{
	if (m_way != Way::Port) {
		SAM_LOG(datagramSocket, Info, "The I2P router's port for datagrams is open");
		m_way = Way::Port;
		m_nextCheck.Stop();
	}
}

/// Only who has heard himself before can tell that he doesn't any more.
void CDatagramSender::OnSilence()
{
	if (m_way != Way::Port) {
		return;
	}
	if (++m_questions > MAX_QUESTIONS) {
		m_session.CallAfter(&CSam::OnIsolation);
		return;
	}
	SendOverPort(m_session.GetPublicDest(), m_check);
	m_silence.CallAfter(g_longestSilence / MAX_QUESTIONS);
}

std::span<const uint8_t> CDatagramSender::GetPush() const
{
	return std::span(m_check).first(m_check.size() - 1);
}

void CDatagramSender::PushSoon()
{
	m_pushes = 0;
	if (!m_session.ReadsAll()) {
		m_push.CallAfter(FIRST_PUSH);
	}
}

void CDatagramSender::Push()
{
	m_session.DatagramSend(m_session.GetPublicDest(), GetPush());
	if (++m_pushes < MAX_PUSHES) {
		m_push.CallAfter(PUSH_INTERVAL);
	}
}

void CDatagramSender::Send(OutgoingDatagram datagram)
{
	const std::scoped_lock lock(m_lock);
	m_waiting.Add(std::move(datagram));
	if (!std::exchange(m_isSending, true)) {
		CallAfter(&CDatagramSender::SendWaiting);
	}
}

void CDatagramSender::LookAtWays()
{
	SendFirst(m_ways.TakeDue(platform::MonotonicNow()));
}

void CDatagramSender::SendFirst(std::vector<OutgoingDatagram> datagrams)
{
	{
		const std::scoped_lock lock(m_lock);
		for (OutgoingDatagram& datagram : datagrams | std::views::reverse) {
			m_waiting.AddFirst(std::move(datagram));
		}
	}
	SendWaiting();
}

void CDatagramSender::SendWaiting()
{
	const std::scoped_lock lock(m_lock);
	if (m_pause.IsRunning()) {
		return;
	}
	milliseconds pause{};
	while (pause == milliseconds(0)) {
		const std::optional<OutgoingDatagram> next = m_waiting.TakeNext();
		if (!next) {
			break;
		}
		if (!m_ways.MayGoOut(*next, platform::MonotonicNow())) {
			continue;
		}
		if (m_way == Way::Port) {
			SendOverPort(next->to, next->payload);
		} else {
			m_session.DatagramSend(next->to, next->payload);
			PushSoon();
		}
		if (!m_silence.IsRunning()) {
			m_silence.CallAfter(g_longestSilence);
		}
		pause = GetPauseAfter(next->payload.size());
	}
	m_isSending = pause != milliseconds(0);
	if (m_isSending) {
		m_pause.CallAfter(pause);
	}
	if (m_ways.IsLooking() && !m_nextLook.IsRunning()) {
		m_nextLook.CallAfter(LOOK_INTERVAL);
	}
}

milliseconds CDatagramSender::GetPauseAfter(std::size_t size) const
{
	const milliseconds pause(size <= SMALL ? 0 : size / BYTES_PER_MILLISECOND);
	if (m_way == Way::Port) {
		return pause;
	}
	return std::max(pause, m_session.ReadsAll() ? SHORT_PAUSE : PAUSE_ON_CONNECTION);
}

/// What the port doesn't take is lost, as on any network.
void CDatagramSender::SendOverPort(const CI2PAddress& to, std::span<const uint8_t> payload)
{
	const std::string bytes =
	    sam_command::PortDatagram(m_session.GetSessionId(), to.GetDestinationText(), payload);
	std::size_t count = 0;
	if (const std::error_code error = platform::Send(m_port, bytes.data(), bytes.size(), count)) {
		SAM_LOG(datagramSocket, Debug, "Datagram dropped: " + wxString(error.message()));
	}
}
