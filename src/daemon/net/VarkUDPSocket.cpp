#include "daemon/net/VarkUDPSocket.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>

#include "daemon/net/Accounts.h"
#include "daemon/net/BanList.h"
#include "daemon/net/DatagramObfuscation.h"
#include "daemon/net/Network.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/statistics/Statistics.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/i2p/DatagramSize.h"
#include "libs/i2p/I2PSocketEvent.h"
#include "libs/platform/Clock.h"
#include "prefs/Preferences.h"

namespace {

constexpr std::size_t MAX_WAITING = 1'000'000; ///< bytes
/// Bytes that travel with each datagram: who sends it, and his signature.
constexpr std::size_t DATAGRAM_FRAME = 450;

} // namespace

CVarkUDPSocket::CVarkUDPSocket(Network& network, wxString name)
    : m_network(network), m_name(std::move(name)), m_received(MAX_DATAGRAM_RECEIVED), m_queue(MAX_WAITING)
{
	Bind(wxEVT_I2P_SOCKET, &CVarkUDPSocket::OnSocketEvent, this);
}

CVarkUDPSocket::~CVarkUDPSocket()
{
	m_network.throttler->RemoveFromAllQueues(*this);
}

void CVarkUDPSocket::Open(const wxString& privateKey)
{
	m_privKey = privateKey;
	Reopen();
}

void CVarkUDPSocket::Reopen()
{
	Close();
	auto socket = MakeSocket<wxI2PDatagramSocket>(m_privKey);
	socket->SetEventHandler(*this);
	socket->SetNotify(wxSOCKET_INPUT_FLAG | wxSOCKET_CONNECTION_FLAG | wxSOCKET_LOST_FLAG);
	socket->Notify(true);
	const std::scoped_lock lock(m_mutex);
	m_socket = std::move(socket);
}

void CVarkUDPSocket::Close()
{
	if (m_socket != nullptr) {
		LOG_DEBUG(LogCategory::VarkUDPSocket, "Shutting down " + m_name);
		const std::scoped_lock lock(m_mutex);
		m_socket.reset();
	}
}

void CVarkUDPSocket::SetEventHandler(wxEvtHandler& handler, int id)
{
	m_handler = &handler;
	m_eventId = id;
}

bool CVarkUDPSocket::Ok() const
{
	return m_socket != nullptr && m_socket->IsOk();
}

CI2PAddress CVarkUDPSocket::GetLocal() const
{
	return m_socket != nullptr ? m_socket->GetLocal() : CI2PAddress::null;
}

void CVarkUDPSocket::OnSocketEvent(CI2PSocketEvent& event)
{
	if (event.GetSocket() != m_socket.get()) {
		return; // it is closed meanwhile
	}
	if (event.GetSocketEvent() == wxSOCKET_INPUT) {
		OnReceive();
		return;
	}
	if (event.GetSocketEvent() == wxSOCKET_CONNECTION) {
		m_privKey = m_socket->GetPrivKey();
	}
	if (m_handler != nullptr) {
		CI2PSocketEvent forwarded(event);
		forwarded.SetId(m_eventId);
		m_handler->ProcessEvent(forwarded);
	}
}

void CVarkUDPSocket::SendPacket(CPacket packet, const CI2PAddress& to, const DatagramKey& key)
{
	const std::span<const uint8_t> payload = packet.GetPayload();
	if (payload.size() > CPacket::GetMaxUDPDataSize()) {
		AddLogLine(LogCategory::VarkUDPSocket,
		    CFormat("Not sending packet. Reason: too large (%ub, max: %ub)") % payload.size() %
		        CPacket::GetMaxUDPDataSize(),
		    LOG_CRITICAL);
		return;
	}
	if (!to.IsValid() || !Ok()) {
		LOG_DEBUG(
		    LogCategory::VarkUDPSocket, CFormat("%s: Packet discarded (socket not Ok) from %s (size=%db)") %
		                                    m_name % to.GetHashCodeText() % payload.size());
		return;
	}
	LOG_DEBUG(LogCategory::VarkUDPSocket, CFormat("%s: Packet queued to %s (size=%db, hash=%x)") % m_name %
	                                          to.GetHashCodeText() % payload.size() %
	                                          std::accumulate(payload.begin(), payload.end(), uint16_t{0}));
	const std::array<uint8_t, CPacket::UDP_HEADER_SIZE> header = packet.GetUDPHeader();
	std::vector<uint8_t> datagram(header.begin(), header.end());
	datagram.insert(datagram.end(), payload.begin(), payload.end());
	const std::size_t plainSize = datagram.size();
	datagram = EncryptSendClient(std::move(datagram), key, GetLocal().hashCode(),
	    key.isKad ? GetUDPVerifyKey(to, CPreferences::CryptoKadUDPKey) : 0);
	m_network.statistics.AddUpCryptOverhead(static_cast<uint32_t>(datagram.size() - plainSize));
	const bool isAnswer = m_network.accounts->OnSent(to, datagram.size() + DATAGRAM_FRAME);
	if (!isAnswer) {
		m_network.accounts->Expect(to, platform::MonotonicNow());
	}
	{
		const std::scoped_lock lock(m_mutex);
		m_queue.Add({to, std::move(datagram), platform::MonotonicNow(), isAnswer});
	}
	m_network.throttler->QueueControlSocket(*this, true);
}

SendResult CVarkUDPSocket::SendControlData(
    uint32_t maxBytes, uint32_t /*minFragSize*/, std::chrono::milliseconds now)
{
	SendResult result;
	const std::scoped_lock lock(m_mutex);
	while (result.controlBytes < maxBytes) {
		const std::optional<OutgoingDatagram> datagram = m_queue.TakeNext();
		if (!datagram) {
			break;
		}
		if (now - datagram->queuedAt >= QUEUE_TIMEOUT || m_socket == nullptr || !m_socket->IsOk()) {
			continue;
		}
		const auto size = static_cast<uint32_t>(datagram->payload.size());
		m_socket->SendTo(datagram->to, datagram->payload.data(), size, datagram->isAnswer);
		result.controlBytes += size;
		LOG_DEBUG(LogCategory::VarkUDPSocket,
		    CFormat("%s: Packet sent (%s): %ub") % m_name % datagram->to.GetHashCodeText() % size);
	}
	result.hasMoreControl = !m_queue.IsEmpty();
	return result;
}

void CVarkUDPSocket::OnReceive()
{
	CI2PAddress sender;
	std::size_t size = 0;
	{
		const std::scoped_lock lock(m_mutex); // a datagram that is sent meanwhile would change the count
		m_socket->RecvFrom(sender, m_received.data(), static_cast<uint32_t>(m_received.size()));
		size = std::min<std::size_t>(m_socket->LastCount(), m_received.size());
	}
	if (m_network.isEnding) {
		return;
	}
	if (size < CPacket::UDP_HEADER_SIZE) {
		LOG_DEBUG(LogCategory::VarkUDPSocket, m_name + ": Invalid Packet received");
	} else if (!sender.IsValid()) {
		LOG_DEBUG(LogCategory::VarkUDPSocket,
		    CFormat("Unknown dest receiving on UDP packet! Ignoring: '%s'") % sender.GetHashCodeText());
	} else if (m_network.bans->IsBannedClient(sender)) {
		LOG_DEBUG(LogCategory::VarkUDPSocket,
		    m_name + ": Dropped packet from banned dest " + sender.GetHashCodeText());
	} else {
		Admit(sender, std::span(m_received).first(size));
	}
}

void CVarkUDPSocket::Admit(const CI2PAddress& sender, std::span<uint8_t> datagram)
{
	CAccounts& accounts = *m_network.accounts;
	const std::chrono::milliseconds now = platform::MonotonicNow();
	const CAccounts::Kind kind = accounts.GetKindOfSender(sender, now);
	if (accounts.GetPause(kind, sender, now) > std::chrono::milliseconds(0)) {
		LOG_DEBUG(LogCategory::VarkUDPSocket,
		    m_name + ": Dropped packet from somebody who sends too many: " + sender.GetHashCodeText());
		return;
	}
	LOG_DEBUG(LogCategory::VarkUDPSocket,
	    CFormat("%s: Packet received (%s): %ub") % m_name % sender.GetHashCodeText() % datagram.size());
	const CAccounts::Visit visit(accounts, sender, kind, now);
	OnPacketReceived(sender, datagram);
}
