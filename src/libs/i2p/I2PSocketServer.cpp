#include "libs/i2p/I2PSocketServer.h"

#include <algorithm>

#include "libs/common/Format.h"
#include "libs/i2p/I2PSocketEvent.h"
#include "libs/i2p/SamLogger.h"
#include "libs/i2p/SamRegistry.h"
#include "libs/i2p/SamSession.h"
#include "libs/platform/Socket.h"

namespace {

constexpr std::chrono::milliseconds PAUSE_AFTER_FAILURE{200};
constexpr std::size_t PEER_LINE = CI2PAddress::TEXT_SIZE + 1;
/// How many accepters have greeted the router before it is their turn. A router keeps only 128 callers
/// waiting, and who comes is seldom alone.
constexpr unsigned SPARES = 3;

} // namespace

/// Waits at the router for one stream. The router then writes the peer's destination as a line of its own,
/// and behind it comes what the peer sends.
class wxI2PSocketServer::Accepter : public wxI2PSocketClient {
public:
	/// Greets the router and does no more.
	Accepter(wxI2PSocketServer& server, const wxString& privateKey) : m_server(server), m_key(privateKey)
	{
		StartExchange(privateKey);
	}

	/// The router gives streams to one accepter at a time.
	void Listen();
	[[nodiscard]] bool IsListening() const { return m_isListening; }
	/// Those whose turn comes after this one.
	void AddSpares(unsigned count);
	/// Null when there is none. Routers end connections that are silent for long.
	[[nodiscard]] SocketPointer<Accepter> TakeSpare();

	[[nodiscard]] bool HasCaller() const
	{
		return m_peerLine.size() == PEER_LINE || m_peerLine.ends_with('\n');
	}
	[[nodiscard]] bool HasStream() const { return GetPeer().IsValid() && m_socket->IsConnected(); }
	[[nodiscard]] SocketPointer<wxSocketClient> TakeStream() { return std::move(m_socket); }

private:
	void RequestStream() override;
	void OnStreamOpen() override;
	void OnStreamRefused() override;
	void ProcessParentSocketEvent(wxSocketEvent& event) override;
	void ReadPeerLine();

	wxI2PSocketServer& m_server;
	wxString m_key;
	SocketPointer<Accepter> m_next;
	bool m_hasGreeted = false;
	bool m_isListening = false;
	bool m_isLost = false;
	std::string m_peerLine;
};

void wxI2PSocketServer::Accepter::Listen()
{
	m_isListening = true;
	if (m_hasGreeted) {
		m_sam->StreamAccept();
	}
}

void wxI2PSocketServer::Accepter::AddSpares(unsigned count)
{
	if (count == 0) {
		return;
	}
	if (!m_next) {
		m_next = MakeSocket<Accepter>(m_server, m_key);
	}
	m_next->AddSpares(count - 1);
}

SocketPointer<wxI2PSocketServer::Accepter> wxI2PSocketServer::Accepter::TakeSpare()
{
	while (m_next && m_next->m_isLost) {
		m_next = m_next->TakeSpare();
	}
	return std::move(m_next);
}

void wxI2PSocketServer::Accepter::RequestStream()
{
	m_hasGreeted = true;
	if (m_isListening) {
		m_sam->StreamAccept();
	}
}

void wxI2PSocketServer::Accepter::OnStreamRefused()
{
	m_isLost = true;
	if (m_isListening) {
		m_server.OnAccepterEvent(false);
	}
}

void wxI2PSocketServer::Accepter::ProcessParentSocketEvent(wxSocketEvent& event)
{
	if (m_state != State::Connected) {
		wxI2PSocketClient::ProcessParentSocketEvent(event);
		return;
	}
	const wxSocketNotify kind = event.GetSocketEvent();
	SAM_LOG(socketClient, Debug, CFormat("Accepter received event %s ") % GetSocketEventName(kind));
	if (kind == wxSOCKET_LOST) {
		m_server.OnAccepterEvent(false);
	} else if (kind == wxSOCKET_INPUT) {
		ReadPeerLine();
	}
}

void wxI2PSocketServer::Accepter::OnStreamOpen()
{
	platform::AcknowledgeNow(m_socket->GetSocket()); // until then the router holds the peer's line back
	ReadPeerLine();                                  // it may have come together with the router's answer
}

/// Reads no byte behind the line: those are for whoever takes the stream.
void wxI2PSocketServer::Accepter::ReadPeerLine()
{
	if (HasCaller()) {
		return;
	}
	char bytes[PEER_LINE];
	m_socket->Peek(bytes, static_cast<wxUint32>(PEER_LINE - m_peerLine.size()));
	const std::string_view seen(bytes, m_socket->LastCount());
	const std::size_t size = std::min(seen.find('\n'), seen.size() - 1) + 1;
	m_peerLine.append(bytes, Read(bytes, static_cast<uint32_t>(size)));
	if (!HasCaller()) {
		return;
	}
	m_peer = CI2PAddress::FromDestinationText(std::string_view(m_peerLine).substr(0, m_peerLine.find('\n')));
	m_server.OnAccepterEvent(m_peer.IsValid());
}

wxI2PSocketServer::wxI2PSocketServer(const wxString& privateKey, wxSocketFlags flags, const wxString& options)
    : wxI2PSessionSocket(privateKey, flags)
{
	m_sam = sam_registry::NewServerSession(*this, privateKey, GetSessionOptions() + ' ' + options);
	if (!m_sam) {
		SAM_LOG(socketServer, Error, "There is a server with this key already");
		m_lastError = wxSOCKET_INVSOCK;
		m_state = State::Closed;
		return;
	}
	m_lastError = wxSOCKET_NOERROR;
	Start();
}

wxI2PSocketServer::~wxI2PSocketServer() = default;

bool wxI2PSocketServer::Close()
{
	m_accepter.reset();
	return wxI2PSessionSocket::Close();
}

void wxI2PSocketServer::SetNotify(wxSocketEventFlags kinds)
{
	wxI2PSessionSocket::SetNotify(kinds);
	StartAccepter();
}

void wxI2PSocketServer::Notify(bool on)
{
	wxI2PSessionSocket::Notify(on);
	StartAccepter();
}

void wxI2PSocketServer::CreateSession()
{
	m_sam->SessionCreateStream();
}

void wxI2PSocketServer::SessionStateChanged()
{
	if (!state_machine()) {
		m_accepter.reset();
		Fail();
	} else if (IsOk()) {
		AddwxConnectEvent();
		StartAccepter();
	}
}

void wxI2PSocketServer::StartAccepter()
{
	if (m_accepter && m_accepter->IsListening()) {
		AnnounceStream();
	} else if (IsOk() && IsWanted(wxSOCKET_CONNECTION)) {
		m_announcedTo = nullptr;
		if (!m_accepter) {
			m_accepter = MakeSocket<Accepter>(*this, m_sam->GetDestKey());
		}
		m_accepter->Listen();
	}
}

void wxI2PSocketServer::OnAccepterEvent(bool hasArrived)
{
	if (hasArrived) {
		AnnounceStream();
		return;
	}
	if (m_accepter->HasCaller()) { // he must not keep others waiting
		m_accepter = m_accepter->TakeSpare();
		StartAccepter();
	} else {
		m_accepter.reset();
		m_pause.CallAfter(PAUSE_AFTER_FAILURE);
	}
}

/// Once to each handler: one that comes later must hear of the stream too.
void wxI2PSocketServer::AnnounceStream()
{
	if (m_accepter->HasStream() && IsWanted(wxSOCKET_CONNECTION) && m_announcedTo != GetEventHandler()) {
		m_announcedTo = GetEventHandler();
		AddwxConnectEvent();
	}
}

bool wxI2PSocketServer::AcceptWith(wxI2PSocketClient& client)
{
	if (!m_accepter || !m_accepter->HasStream()) {
		return false;
	}
	client.SetLocalDest(GetLocal());
	client.Adopt(m_accepter->TakeStream(), m_accepter->GetPeer());
	m_accepter = m_accepter->TakeSpare();
	StartAccepter();
	if (m_accepter) {
		m_accepter->AddSpares(SPARES);
	}
	return true;
}

SocketPointer<wxI2PSocketClient> wxI2PSocketServer::Accept()
{
	SocketPointer<wxI2PSocketClient> client = MakeSocket<wxI2PSocketClient>();
	return AcceptWith(*client) ? std::move(client) : nullptr;
}
