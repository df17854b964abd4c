/*
 * Opens one stream through the SAM bridge and then carries its bytes over the same connection.
 * Connect looks up a ready session, and StartExchange sets m_sam to work on a new m_socket, whose
 * events ProcessParentSocketEvent passes on to m_sam. Once the stream stands, TakeStep drops
 * m_sam, and the events go to the user instead, though not before AnnounceStream has run. An
 * accepted stream enters through Adopt and skips the exchange. Bytes from other threads gather in
 * m_output under m_outputLock until the main thread writes them.
 */
#include "libs/i2p/I2PSocketClient.h"

#include <algorithm>
#include <chrono>

#include <wx/app.h>
#include <wx/evtloop.h>
#include <wx/thread.h>

#include "libs/common/Format.h"
#include "libs/i2p/I2PSocketEvent.h"
#include "libs/i2p/SamLogger.h"
#include "libs/i2p/SamRegistry.h"
#include "libs/i2p/SamSession.h"

namespace {

// Nothing overtakes what is here. On a slow stream the system's own buffers would hold a minute's worth.
constexpr std::size_t MAX_OUTPUT = 262'144;
constexpr int SEND_BUFFER = 65'536;

/// Why no stream can be opened; null when it can.
const char* FindObstacle(const CSam* session, const CI2PAddress& peer)
{
	// The null check has to come first, as the next one asks the session for its state. Each text
	// has one %s, which Connect fills in.
	if (session == nullptr) {
		return "No server is running with local destination %s";
	}
	if (session->GetState() != SAM_STATE_READY) {
		return "A server exists but is not ready at local destination %s";
	}
	return peer.IsValid() ? nullptr : "There is no peer to connect to from local destination %s";
}

/// A private key begins with the destination, which is no secret.
wxString NameOf(const wxString& key)
{
	return "Orvex_" + key.Left(10);
}

} // namespace

wxI2PSocketClient::wxI2PSocketClient(wxSocketFlags flags) : wxI2PSocketBase(flags)
{
	Bind(wxEVT_SOCKET, [this](wxSocketEvent& event) { ProcessParentSocketEvent(event); });
}

wxI2PSocketClient::~wxI2PSocketClient()
{
	ReleaseSam(); // it works on m_socket
}

bool wxI2PSocketClient::Connect(const CI2PAddress& peer, bool wait, const wxString& privateKeyOfSession)
{
	m_peer = peer;
	const std::shared_ptr<CSam> session = sam_registry::FindSession(privateKeyOfSession);
	if (const char* obstacle = FindObstacle(session.get(), peer)) {
		SAM_LOG(socketClient, Error, CFormat(obstacle) % NameOf(privateKeyOfSession));
		m_lastError = wxSOCKET_INVSOCK;
		m_state = State::Closed;
		return false;
	}
	SetLocalDest(session->GetPublicDest());
	SAM_LOG(socketClient, Debug,
	    CFormat("connect to dest=%s,  from dest=%s,   wait=%s") % peer.GetHashCodeText() %
	        NameOf(GetLocal().GetText()) % (wait ? "true" : "false"));
	if (wait) {
		// Replaces the flags of the constructor: wxSOCKET_BLOCK makes Start wait for the outcome,
		// and SetConnected later hands both flags to m_socket.
		m_flags = wxSOCKET_WAITALL | wxSOCKET_BLOCK;
	}
	StartExchange(session->GetDestKey());
	return m_state == State::Connected;
}

void wxI2PSocketClient::StartExchange(const wxString& privateKey)
{
	m_socket = MakeSocket<wxSocketClient>(wxSOCKET_NOWAIT);
	// Has to come before the connection is made; -1 leaves the receive buffer at the system's
	// default.
	m_socket->SetInitialSocketBuffers(-1, SEND_BUFFER);
	UseSocket();
	m_sam = std::make_shared<CSam>(privateKey);
	m_sam->SetOwner(this);
	m_sam->SetSocket(*m_socket);
	Start();
}

void wxI2PSocketClient::RequestStream()
{
	m_sam->StreamConnect(m_peer);
}

void wxI2PSocketClient::UseSocket()
{
	m_socket->SetEventHandler(*this);
	m_socket->SetNotify(
	    wxSOCKET_INPUT_FLAG | wxSOCKET_OUTPUT_FLAG | wxSOCKET_CONNECTION_FLAG | wxSOCKET_LOST_FLAG);
	m_socket->Notify(true);
}

bool wxI2PSocketClient::WaitOnConnect(long seconds, long milliseconds)
{
	const auto limit = std::chrono::seconds(seconds == -1 ? m_timeout : seconds);
	// The milliseconds come on top: with the default time-out, (-1, 500) waits up to 600.5
	// seconds. Without an active event loop there is no wait at all.
	const auto end = std::chrono::steady_clock::now() + limit + std::chrono::milliseconds(milliseconds);
	wxEventLoopBase* const loop = wxEventLoopBase::GetActive();
	while (loop != nullptr && m_state == State::Starting && std::chrono::steady_clock::now() < end) {
		wxTheApp->ProcessPendingEvents();
		// Returns after 10 ms at the latest, so that the state and the deadline are looked at
		// again even when nothing happens.
		loop->DispatchTimeout(10);
	}
	return m_state == State::Connected;
}

bool wxI2PSocketClient::Close()
{
	wxI2PSocketBase::Close();
	if (m_socket) {
		// The last chance for bytes of other threads, since m_socket closes next. Who needs them
		// all to go out calls FlushOutput until it is true, and closes then.
		WriteOutput();
		m_socket->Close();
	}
	return true;
}

void wxI2PSocketClient::SessionStateChanged()
{
	if (state_machine()) {
		return;
	}
	if (m_sam && m_sam->GetResult() == I2PError::SessionGone) {
		if (const std::shared_ptr<CSam> session = sam_registry::FindSession(m_sam->GetDestKey())) {
			// Posted, so that the session deals with its end from the event loop and not inside
			// this call.
			session->CallAfter(&CSam::OnSessionDied); // nobody else would notice
		}
	}
	OnStreamRefused();
}

bool wxI2PSocketClient::TakeStep()
{
	switch (m_samStep) {
	case SAM_STATE_HELLO_OK:
		RequestStream();
		m_samStep = SAM_STATE_STREAM_OK;
		return true;
	case SAM_STATE_STREAM_OK:
		// m_socket outlives m_sam here and carries the stream from now on, so m_sam must let go of
		// it before it is released.
		m_sam->ForgetSocket();
		ReleaseSam();
		// Must precede OnStreamOpen: the accepter of a server reads there at once, and Read gives
		// nothing before State::Connected.
		SetConnected();
		OnStreamOpen();
		return true;
	default:
		return false;
	}
}

void wxI2PSocketClient::SetConnected()
{
	// SetTimeout and SetFlags only store their values before the connection; this is where
	// m_socket gets them.
	m_socket->SetTimeout(m_timeout);
	m_socket->SetFlags(m_flags);
	m_lastError = wxSOCKET_NOERROR;
	m_state = State::Connected;
}

void wxI2PSocketClient::OnStreamOpen()
{
	// Posted, so that the user's handler doesn't run in the middle of TakeStep.
	CallAfter(&wxI2PSocketClient::AnnounceStream, true);
}

void wxI2PSocketClient::OnStreamRefused()
{
	Fail();
	m_socket->Close();
}

void wxI2PSocketClient::Adopt(SocketPointer<wxSocketClient> stream, const CI2PAddress& peer)
{
	m_socket = std::move(stream);
	m_peer = peer;
	UseSocket();
	SetConnected();
	// False, because the user took this stream himself and needs no connection event for it.
	CallAfter(&wxI2PSocketClient::AnnounceStream, false);
}

/// The user hears of the stream before he hears of its data.
void wxI2PSocketClient::AnnounceStream(bool isNew)
{
	m_isAnnounced = true;
	if (isNew) {
		Relay(wxSOCKET_CONNECTION);
	}
	Relay(wxSOCKET_OUTPUT);
	// Asked again, since a handler that Relay has just called may have closed the socket.
	if (m_state == State::Connected) {
		// No event tells of bytes that were there before.
		char first = 0;
		m_socket->Peek(&first, 1);
		if (m_socket->LastCount() > 0) {
			Relay(wxSOCKET_INPUT);
		}
	}
}

void wxI2PSocketClient::ProcessParentSocketEvent(wxSocketEvent& event)
{
	const wxSocketNotify kind = event.GetSocketEvent();
	if (m_state == State::Connected && !m_isAnnounced) {
		AddPendingEvent(event); // its turn is after the announcement
	} else if (m_state == State::Connected) {
		if (kind == wxSOCKET_OUTPUT) {
			// Older bytes go first, before the user's handler can write new ones.
			WriteOutput();
		}
		Relay(kind);
	} else if (m_sam) {
		m_sam->OnSocketEvent(event);
	} else {
		SAM_LOG(socketClient, Debug,
		    CFormat("Event %s received by stopped socket (here=%s)") % GetSocketEventName(kind) %
		        GetLocal().GetHashCodeText());
	}
}

void wxI2PSocketClient::Relay(wxSocketNotify kind)
{
	if (m_state == State::Connected && IsWanted(kind)) {
		SAM_LOG(socketClient, Debug,
		    CFormat("Retransmitting event %s to HANDLER     %p (there=%s)") % GetSocketEventName(kind) %
		        static_cast<const void*>(GetEventHandler()) % m_peer.GetHashCodeText());
		CI2PSocketEvent event(GetEventId(), kind, *this);
		// Runs the handler before it returns, so the state may be another one afterwards.
		GetEventHandler()->ProcessEvent(event);
	}
}

uint32_t wxI2PSocketClient::Read(void* buffer, uint32_t size)
{
	m_lastCount = 0;
	m_lastError = wxSOCKET_INVSOCK;
	if (m_state == State::Connected) {
		m_socket->Read(buffer, size);
		m_lastCount = m_socket->LastReadCount();
		m_lastError = m_socket->LastError();
	}
	return m_lastCount;
}

uint32_t wxI2PSocketClient::Write(const void* data, uint32_t size)
{
	m_lastCount = 0;
	m_lastError = wxSOCKET_INVSOCK;
	if (m_state == State::Connected) {
		m_lastCount = wxIsMainThread() ? WriteNow(data, size) : WriteLater(data, size);
	}
	return m_lastCount;
}

uint32_t wxI2PSocketClient::WriteNow(const void* data, uint32_t size)
{
	// Stays outside the lock below: WriteOutput takes the same mutex, which can't be locked twice
	// by one thread.
	WriteOutput();
	const std::scoped_lock lock(m_outputLock);
	// Bytes of other threads are still waiting, and writing now would overtake them. The caller
	// gets 0 and tries again after an output event.
	if (!m_output.empty()) {
		m_lastError = wxSOCKET_WOULDBLOCK;
		return 0;
	}
	m_socket->Write(data, size);
	m_lastError = m_socket->LastError();
	return m_socket->LastWriteCount();
}

bool wxI2PSocketClient::FlushOutput()
{
	WriteOutput(); // some may only have waited for this thread
	const std::scoped_lock lock(m_outputLock);
	return m_output.empty();
}

/// The toolkit's sockets are for the main thread only, so the bytes go there.
uint32_t wxI2PSocketClient::WriteLater(const void* data, uint32_t size)
{
	const std::scoped_lock lock(m_outputLock);
	// Takes what fits: with 250,000 bytes waiting, 12,144 of 20,000 are accepted. As m_output
	// never grows beyond MAX_OUTPUT, the difference can't wrap around.
	const std::size_t taken = std::min<std::size_t>(size, MAX_OUTPUT - m_output.size());
	// One call is enough. If bytes are there already, either that call is still on its way or the
	// stream was full, and its next output event leads to WriteOutput.
	if (m_output.empty()) {
		CallAfter(&wxI2PSocketClient::WriteOutput);
	}
	m_output.append(static_cast<const char*>(data), taken);
	m_lastError = taken == 0 ? wxSOCKET_WOULDBLOCK : wxSOCKET_NOERROR;
	return static_cast<uint32_t>(taken);
}

void wxI2PSocketClient::WriteOutput()
{
	const std::scoped_lock lock(m_outputLock);
	if (!m_output.empty()) {
		m_socket->Write(m_output.data(), static_cast<wxUint32>(m_output.size()));
		// Removes only what m_socket took; the rest keeps its order and waits for the next
		// attempt.
		m_output.erase(0, m_socket->LastWriteCount());
	}
}

void wxI2PSocketClient::SetTimeout(long seconds)
{
	m_timeout = seconds;
	if (m_state == State::Connected) {
		m_socket->SetTimeout(seconds);
	}
}

void wxI2PSocketClient::SetFlags(wxSocketFlags flags)
{
	m_flags = flags;
	if (m_state == State::Connected) {
		m_socket->SetFlags(flags);
	}
}

bool wxI2PSocketClient::GetPeer(CI2PAddress& destination) const
{
	// Copied even when it is not valid, so look at the result before using it.
	destination = m_peer;
	return destination.IsValid();
}
