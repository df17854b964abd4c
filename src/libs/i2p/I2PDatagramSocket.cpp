/*
 * Ties a datagram session to its user. SessionStateChanged directs everything that the session
 * reports: login steps go to state_machine, an arrived datagram to sam_dgramback, and whatever
 * fits neither ends the socket. Outgoing datagrams go through m_sender, which exists from the end
 * of the login until StopSending; m_sendLock guards it because SendTo may run on another thread.
 */
#include "libs/i2p/I2PDatagramSocket.h"

#include <algorithm>

#include "libs/common/Format.h"
#include "libs/i2p/DatagramSender.h"
#include "libs/i2p/SamLogger.h"
#include "libs/i2p/SamSession.h"

namespace {

constexpr std::size_t MAX_WAITING = 101;

} // namespace

wxI2PDatagramSocket::wxI2PDatagramSocket(
    const wxString& privateKey, wxSocketFlags flags, const wxString& options)
    : wxI2PSessionSocket(privateKey, flags)
{
	m_sam = std::make_shared<CSam>(privateKey, GetSessionOptions() + ' ' + options);
	m_sam->SetOwner(this);
	Start();
}

// Defined here because the unique_ptr needs the complete CDatagramSender to delete it.
wxI2PDatagramSocket::~wxI2PDatagramSocket() = default;

bool wxI2PDatagramSocket::Close()
{
	// The sender holds a reference to the session, so it must go before the base class releases
	// that.
	StopSending();
	return wxI2PSessionSocket::Close();
}

void wxI2PDatagramSocket::StopSending()
{
	const std::scoped_lock lock(m_sendLock);
	m_sender.reset();
}

void wxI2PDatagramSocket::CreateSession()
{
	m_sam->SessionCreateDatagram();
}

void wxI2PDatagramSocket::SessionStateChanged()
{
	// This case has to come first: state_machine waits for another state by now and would take a
	// datagram for a failure.
	if (IsOk() && m_sam->GetState() == SAM_STATE_DATAGRAM) {
		sam_dgramback();
	} else if (!state_machine()) {
		StopSending();
		Fail();
	} else if (IsOk()) {
		m_lastError = wxSOCKET_NOERROR;
		const std::scoped_lock lock(m_sendLock);
		m_sender = std::make_unique<CDatagramSender>(*m_sam);
		AddwxConnectEvent();
	}
}

void wxI2PDatagramSocket::sam_dgramback()
{
	SamDatagram datagram = m_sam->TakeDatagram();
	if (!m_sender->OnReceived(datagram)) {
		return;
	}
	// Making room first keeps the queue at 101 at most. The input event of a dropped datagram
	// stays posted, so a later RecvFrom can find nothing.
	if (m_received.size() >= MAX_WAITING) {
		m_received.pop_front();
	}
	m_received.push_back(std::move(datagram));
	SAM_LOG(datagramSocket, Debug, "message available");
	AddwxInputEvent();
}

wxI2PDatagramSocket& wxI2PDatagramSocket::SendTo(
    const CI2PAddress& to, const void* data, uint32_t size, bool isAnswer)
{
	SAM_LOG(datagramSocket, Debug, CFormat("DATAGRAM SEND SIZE=%d") % size);
	// Held until the sender has taken the datagram, so that StopSending can't destroy it in
	// between.
	const std::scoped_lock lock(m_sendLock);
	m_lastCount = 0;
	if (!m_sender || !to.IsValid()) {
		m_lastError = wxSOCKET_INVSOCK;
		return *this;
	}
	if (size > GetMaxDatagramSize()) {
		SAM_LOG(datagramSocket, Error,
		    CFormat("DATAGRAM to send is too big. limit=%db message=%d") % GetMaxDatagramSize() % size);
	} else if (size == 0) {
		SAM_LOG(datagramSocket, Error, "Invalid data send size (0 bytes)");
	} else {
		const auto* bytes = static_cast<const uint8_t*>(data);
		m_sender->Send({.to = to, .payload = {bytes, bytes + size}, .isAnswer = isAnswer});
	}
	m_lastCount = size;
	m_lastError = wxSOCKET_NOERROR;
	return *this;
}

wxI2PDatagramSocket& wxI2PDatagramSocket::RecvFrom(CI2PAddress& from, void* buffer, uint32_t size)
{
	m_lastError = wxSOCKET_NOERROR;
	m_lastCount = 0;
	if (m_received.empty()) {
		return *this;
	}
	const SamDatagram datagram = std::move(m_received.front());
	m_received.pop_front();
	from = datagram.from;
	const std::size_t copied = std::min<std::size_t>(size, datagram.data.size());
	std::copy_n(datagram.data.data(), copied, static_cast<uint8_t*>(buffer));
	// With 10000 bytes waiting and a buffer of 8000, 8000 are copied and 10000 reported. The rest
	// is lost, since the datagram has already left the queue.
	m_lastCount = static_cast<uint32_t>(datagram.data.size());
	SAM_LOG(datagramSocket, Debug, CFormat("DATAGRAM RECV SIZE=%d") % datagram.data.size());
	return *this;
}
