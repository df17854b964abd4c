/*
 * Brings up two endpoints in the I2P network, one for datagrams and one for streams, and starts
 * again when either fails. An attempt runs through m_stage: the router's name is looked up on a
 * worker thread, both endpoints are opened at once, and when the second one is up the user is told
 * and gets their events. A failure on the way closes both and usually waits, with short pauses
 * first and longer ones later. One timer serves the pauses and the time limits. CloseAll comes
 * before each new attempt and leaves the counters of pauses and losses alone, so they span
 * attempts.
 */
#include "daemon/net/I2PConnectionManager.h"

#include <utility>

#include <wx/intl.h>

#include "daemon/net/ClientUDPSocket.h"
#include "daemon/net/I2PLogger.h"
#include "daemon/net/Network.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"
#include "libs/i2p/I2PSocketEvent.h"
#include "libs/i2p/PrivateKey.h"
#include "libs/platform/HostLookUp.h"
#include "prefs/Preferences.h"

namespace {

enum : int { TIMER_ID = 1, LISTEN_SOCKET_ID, DATAGRAM_SOCKET_ID };

/// A router that builds tunnels for longer than so many delays has forgotten us.
constexpr unsigned MAX_TUNNEL_WAITS = 10;
// Reopen answers this many early losses in a row at once; from the next one on it waits.
constexpr unsigned MAX_EARLY_LOSSES = 3;

/// Nobody ever reaches us under such a key, so we get a new one.
void DropUselessKeys()
{
	bool hasDropped = false;
	for (wxString* const key : {&CPreferences::udpPrivKey, &CPreferences::tcpPrivKey}) {
		if (!private_key::CanSign(key->utf8_string())) {
			key->clear();
			hasDropped = true;
		}
	}
	if (hasDropped) {
		AddLogLine(
		    _("The stored key of Orvex's address is damaged: its halves don't belong together, and nobody "
		      "in the I2P network believes what it signs. Orvex gets a new address."),
		    LOG_CRITICAL);
	}
}

/// Keeps the key under which an endpoint has come up, so that it comes back under the same destination.
void KeepKey(wxString& stored, const wxString& key)
{
	// An unchanged key returns here, so a reconnection doesn't write the preferences again.
	if (key.empty() || stored == key) {
		return;
	}
	if (stored.empty()) { // nodes that get the same verify key from it would know it for the old one
		CPreferences::CryptoKadUDPKey = GetRandomUint32();
	}
	// Has to come after the test for an empty key above, which would otherwise never be true.
	stored = key;
	if (!CPreferences::SavePreferences()) {
		AddLogLine(_("Cannot save the private key of an I2P destination"), LOG_CRITICAL);
	}
}

void UseSessionOptions(const CPreferences::Properties& options, const wxString& routerAddress)
{
	// The options are set for the socket class and not for one socket, so OpenUDP and OpenTCP each
	// set their own just before they open.
	CPreferences::Properties router = CPreferences::GetI2PRouterProperties();
	router["sam.host"] = routerAddress;
	wxI2PSocketBase::SetSamOptions(options, router);
}

} // namespace

I2PConnectionManager::I2PConnectionManager(
    Network& network, I2PEndpointUser user, std::chrono::milliseconds retryDelay)
    : m_own(network.own), m_endpoints(network.endpoints), m_datagrams(*network.clientudp),
      m_user(std::move(user)), m_retryDelay(retryDelay), m_timer(this, TIMER_ID), m_news(retryDelay)
{
	InstallI2PLoggers();
	Bind(EVT_VARK_TIMER, [this](CTimerEvent&) { OnTimer(); });
	Bind(wxEVT_I2P_SOCKET, &I2PConnectionManager::OnDatagramSocketEvent, this, DATAGRAM_SOCKET_ID);
	Bind(wxEVT_I2P_SOCKET, &I2PConnectionManager::OnListenSocketEvent, this, LISTEN_SOCKET_ID);
}

void I2PConnectionManager::Connect()
{
	// While waiting for the next try this cuts the pause short. After ShutDown the stage is Ended,
	// and nothing happens.
	if (m_stage == Stage::Closed || m_stage == Stage::Waiting) {
		m_news.OnJoining();
		DropUselessKeys();
		Open();
	}
}

void I2PConnectionManager::Disconnect()
{
	if (m_stage != Stage::Closed && m_stage != Stage::Ended) {
		CloseAll();
		m_news.OnLeft();
	}
}

void I2PConnectionManager::Reopen(I2PError reason)
{
	if (m_stage == Stage::Ended) {
		return;
	}
	if (reason == I2PError::NobodyAnswers) {
		m_news.OnIsolation(std::chrono::steady_clock::now());
	} else {
		m_news.OnLost();
	}
	// With a delay of 60 seconds, a loss after 45 seconds is early and one after 70 sets the count
	// back to 0. Three early ones in a row are followed by Open at once, the fourth by OpenLater.
	const bool wasStable = std::chrono::steady_clock::now() - m_readySince >= m_retryDelay;
	m_earlyLosses = wasStable ? 0 : m_earlyLosses + 1;
	if (m_earlyLosses > MAX_EARLY_LOSSES) {
		OpenLater();
	} else {
		Open();
	}
}

void I2PConnectionManager::ShutDown()
{
	// Ended is final: the entry points and event handlers test for it, and a tick that is still
	// queued meets a deadline that never comes.
	StopTimer();
	m_lookUp.Stop();
	m_stage = Stage::Ended;
}

void I2PConnectionManager::Open()
{
	// Must come first, as it resets the stage and the connecting flag that are set next.
	CloseAll();
	m_stage = Stage::FindingRouter;
	m_endpoints.m_networkConnecting = true;
	// The copy goes along with the question, so that OnRouterFound can tell whether the setting
	// has changed since.
	const wxString host = CPreferences::GetI2PServerHost();
	const std::error_code error = m_lookUp.Start([this, host](const std::stop_token& stop) {
		const wxString address = wxString::FromUTF8(platform::FindAddress(host.utf8_string(), stop));
		if (!stop.stop_requested()) {
			// The look-up runs on its own thread, and this brings its answer back to the thread of
			// the event loop.
			CallAfter([this, host, address] { OnRouterFound(host, address); });
		}
	});
	if (error) {
		OnUDPLost(ErrorText(error));
	} else {
		// Limits the look-up: without an answer in time, OnTimer calls Open again. That also
		// happens when the answer was dropped because the host had changed.
		StartTimer();
	}
}

void I2PConnectionManager::OnRouterFound(const wxString& host, const wxString& address)
{
	if (m_stage != Stage::FindingRouter || host != CPreferences::GetI2PServerHost()) {
		return; // the answer to an older question
	}
	m_routerAddress = address;
	if (address.empty()) {
		m_news.OnUnknownHost(host);
		OnUDPLost(GetSocketErrorText(wxSOCKET_NOHOST));
	} else {
		OpenEndpoints();
	}
}

void I2PConnectionManager::OpenEndpoints()
{
	m_stage = Stage::Opening;
	OpenUDP();
	OpenTCP();
	// Starts the time limit anew, so that the endpoints get the whole delay however long the
	// look-up took.
	StartTimer();
	m_nextLook.CallAfter(m_retryDelay / 20); // a quick router needs no words
}

void I2PConnectionManager::OpenUDP()
{
	AddLogLine(LogCategory::General, _("Opening port for UDP communications (kademlia distributed index)"));
	UseSessionOptions(CPreferences::GetI2PUdpSessionProperties(), m_routerAddress);
	// The datagram socket object outlives a reconnection, and OnConnected may have given its
	// events to the user. They are taken back here for the time of opening.
	m_datagrams.SetEventHandler(*this, DATAGRAM_SOCKET_ID);
	m_datagrams.Open(CPreferences::udpPrivKey);
}

void I2PConnectionManager::OpenTCP()
{
	AddLogLine(LogCategory::General, _("Opening port for TCP communications (file transfers)"));
	UseSessionOptions(CPreferences::GetI2PTcpSessionProperties(), m_routerAddress);
	m_endpoints.listensocket = MakeSocket<wxI2PSocketServer>(CPreferences::tcpPrivKey);
	if (m_endpoints.listensocket->Error()) {
		AddLogLine(CFormat(_("Failed to open TCP server. Retrying in %d seconds")) %
		               std::chrono::duration_cast<std::chrono::seconds>(m_retryDelay).count(),
		    LOG_CRITICAL);
	}
	m_endpoints.listensocket->SetEventHandler(*this, LISTEN_SOCKET_ID);
	// Input is not asked for yet; OnConnected adds it when the user takes over.
	m_endpoints.listensocket->SetNotify(wxSOCKET_CONNECTION_FLAG | wxSOCKET_LOST_FLAG);
	m_endpoints.listensocket->Notify(true);
}

void I2PConnectionManager::OpenLater()
{
	CloseAll();
	m_stage = Stage::Waiting;
	// CloseAll has cleared it, but a pause counts as connecting too.
	m_endpoints.m_networkConnecting = true;
	const std::chrono::milliseconds pause = TakePause();
	LogOnce(CFormat(_("Next connection try in %d seconds")) %
	        std::chrono::duration_cast<std::chrono::seconds>(pause).count());
	StartTimer(pause);
}

/// A router may be away for days, and each minute would say the same.
void I2PConnectionManager::LogOnce(const wxString& text)
{
	if (m_told.insert(text).second) {
		AddLogLine(text);
	}
}

/// A router that was restarted is back after some seconds.
std::chrono::milliseconds I2PConnectionManager::TakePause()
{
	constexpr unsigned SHORT_PAUSES = 6;
	constexpr unsigned PART = 12; ///< of the usual delay
	// With a delay of 60 seconds the first six pauses take 5 seconds each, later ones 60. After
	// too many early losses the pause is long at once, and m_pauses isn't counted up then.
	const bool isShort = m_earlyLosses <= MAX_EARLY_LOSSES && m_pauses++ < SHORT_PAUSES;
	return isShort ? m_retryDelay / PART : m_retryDelay;
}

void I2PConnectionManager::CloseAll()
{
	StopTimer();
	m_stage = Stage::Closed;
	m_endpoints.m_networkReady = false;
	m_endpoints.m_networkConnecting = false;
	m_own.streamDest = m_own.datagramDest = CI2PAddress::null;
	m_hasUDP = m_hasTCP = false;
	m_datagrams.Close();
	m_endpoints.listensocket.reset();
}

void I2PConnectionManager::StartTimer(std::chrono::milliseconds time)
{
	m_deadline = std::chrono::steady_clock::now() + time;
	m_timer.Start(time, true);
}

void I2PConnectionManager::StopTimer()
{
	m_timer.Stop();
	m_deadline = std::chrono::steady_clock::time_point::max();
	// Reset here and not in StartTimer, because OnTimer uses StartTimer to prolong the same
	// attempt.
	m_tunnelWaits = 0;
}

/// It is time to open the endpoints, or one of them has not answered.
void I2PConnectionManager::OnTimer()
{
	if (std::chrono::steady_clock::now() < m_deadline) {
		return;
	}
	const wxI2PSessionSocket* const opening = GetOpening();
	// The tenth tick in one attempt gives up: nine times the delay is granted again, so with 60
	// seconds the tunnels have ten minutes. The count goes on when the datagram endpoint comes up
	// and the other still waits.
	if (opening != nullptr && opening->IsWaitingForTunnels() && ++m_tunnelWaits < MAX_TUNNEL_WAITS) {
		StartTimer();
		return;
	}
	Open();
}

const wxI2PSessionSocket* I2PConnectionManager::GetOpening() const
{
	if (m_stage != Stage::Opening) {
		return nullptr;
	}
	if (!m_hasUDP) {
		return m_datagrams.GetSocket();
	}
	return m_endpoints.listensocket.get();
}

/// The user wants to know why it takes so long.
void I2PConnectionManager::LookAtOpening()
{
	if (const wxI2PSessionSocket* const opening = GetOpening()) {
		// The deadline less the delay is when the present delay began, since StartTimer was last
		// called with the whole of it.
		m_news.OnWaiting(*opening, m_deadline - m_retryDelay, std::chrono::steady_clock::now());
		m_nextLook.CallAfter(m_retryDelay / 20);
	}
}

void I2PConnectionManager::OnDatagramSocketEvent(CI2PSocketEvent& event)
{
	if (m_stage == Stage::Ended) {
		return;
	}
	if (event.GetSocketEvent() == wxSOCKET_CONNECTION) {
		OnUDPReady();
	} else if (event.GetErrorCode() == I2PError::DuplicatedID) {
		Open(); // under another id
	} else {
		// Has to precede OnUDPLost, which closes the socket that is looked at here.
		if (const wxI2PSessionSocket* const socket = m_datagrams.GetSocket()) {
			m_news.OnFailure(*socket, "udpPrivKey");
		}
		OnUDPLost(event.GetErrorText());
	}
}

void I2PConnectionManager::OnListenSocketEvent(CI2PSocketEvent& event)
{
	// An event may still come from a listen socket that has been replaced since; it says nothing
	// about the present one.
	if (m_stage == Stage::Ended || event.GetSocket() != m_endpoints.listensocket.get()) {
		return;
	}
	if (event.GetSocketEvent() == wxSOCKET_LOST && event.GetErrorCode() == I2PError::DuplicatedID) {
		Open(); // under another id
	} else if (event.GetSocketEvent() == wxSOCKET_LOST) {
		m_news.OnFailure(*m_endpoints.listensocket, "tcpPrivKey");
		OnTCPLost(event.GetErrorText());
	} else if (!m_hasTCP) { // else it is a stream, of which the user hears too
		OnTCPReady();
	}
}

void I2PConnectionManager::OnUDPReady()
{
	m_hasUDP = true;
	const CI2PAddress own = m_datagrams.GetLocal();
	AddLogLine(LogCategory::General,
	    CFormat(_("*** Server socket (UDP) listening on %s : %s\n")) % own.GetText() % own.GetHashCodeText());
	// Kept as soon as this endpoint is up, even if the other one fails afterwards.
	KeepKey(CPreferences::udpPrivKey, m_datagrams.GetPrivKeyText());
	// Either endpoint may be first; whichever comes second calls OnConnected.
	if (m_hasTCP) {
		OnConnected();
	}
}

void I2PConnectionManager::OnTCPReady()
{
	m_hasTCP = true;
	const wxI2PSocketServer& socket = *m_endpoints.listensocket;
	AddLogLine(LogCategory::General, CFormat(_("*** Server socket (TCP) listening on %s : %s\n")) %
	                                     socket.GetLocal().GetText() % socket.GetLocal().GetHashCodeText());
	KeepKey(CPreferences::tcpPrivKey, socket.GetPrivKey());
	if (m_hasUDP) {
		OnConnected();
	}
}

void I2PConnectionManager::OnUDPLost(const wxString& reason)
{
	// Must be read before OpenLater, which clears it. A vain attempt is logged once until the next
	// success, a real loss each time.
	if (!m_hasUDP) {
		LogOnce(CFormat(_("UDP server cannot connect to the I2P network (%s)")) % reason);
	} else {
		AddLogLine(CFormat(_("UDP server has lost its connection to I2P network (%s)")) % reason);
	}
	OpenLater();
}

void I2PConnectionManager::OnTCPLost(const wxString& reason)
{
	if (!m_hasTCP) {
		LogOnce(CFormat(_("TCP server cannot connect to the I2P network (%s)")) % reason);
	} else {
		AddLogLine(CFormat(_("TCP server has lost its connection to I2P network (%s)")) % reason);
	}
	OpenLater();
}

void I2PConnectionManager::OnConnected()
{
	wxI2PSocketServer& streams = *m_endpoints.listensocket;
	// The endpoint that came up first may have failed while the other was still opening, so both
	// are tested again.
	if (!m_datagrams.Ok()) {
		OnUDPLost(m_datagrams.GetSocket()->GetErrorText());
		return;
	}
	if (!streams.IsOk()) {
		OnTCPLost(streams.GetErrorText());
		return;
	}
	// Otherwise the time limit would run out and OnTimer would close two working endpoints.
	StopTimer();
	m_news.OnReady();
	m_told.clear();
	m_stage = Stage::Ready;
	m_readySince = std::chrono::steady_clock::now();
	m_pauses = 0;
	m_own.streamDest = streams.GetLocal();
	m_own.datagramDest = m_datagrams.GetLocal();
	m_endpoints.m_networkReady = true;
	m_endpoints.m_networkConnecting = false;
	if (m_user.handler != nullptr) {
		// From here on a loss is reported to the user and no longer to this class, so he has to
		// call Reopen. Without a handler the events stay here.
		streams.SetEventHandler(*m_user.handler, m_user.listenSocketId);
		streams.SetNotify(wxSOCKET_INPUT_FLAG | wxSOCKET_CONNECTION_FLAG | wxSOCKET_LOST_FLAG);
		m_datagrams.SetEventHandler(*m_user.handler, m_user.udpSocketId);
	}
	// Comes last, so that the user finds the addresses and flags set, and may call back into this
	// class.
	if (m_user.onReady) {
		m_user.onReady();
	}
}
