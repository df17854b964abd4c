/*
 * Finds a server, logs in and keeps that one connection alive. Attempts live in m_attempts until a
 * login answer moves the winner to m_current; failures lead to the next server, a new pass or a
 * stop. Process has to be called regularly, since timeouts, delayed retries and keep-alives all
 * hang on it. A wanted server stands in m_goal, and a start that must wait for the network in
 * m_whenReady. StopConnectionTry clears all of this except m_current, so callers save what they
 * need before it and set new state after it.
 */
#include "daemon/servers/ServerConnect.h"

#include <algorithm>
#include <utility>

#include <wx/intl.h>

#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/ServerPackets.h"
#include "daemon/servers/ServerSocket.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/ContainerHelpers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/StringFunctions.h"
#include "prefs/Obfuscation.h"
#include "prefs/OwnNick.h"

namespace {

bool IsED2KEnabled()
{
	if (!CPreferences::ConnectToED2K) {
		AddLogLine(_("eD2k network disabled on preferences, not connecting."), LOG_CRITICAL);
	}
	return CPreferences::ConnectToED2K;
}

/// When the I2P router ends, our streams may end a little before we hear of it.
constexpr std::chrono::seconds TIME_TO_NOTICE{10};

/// After it the server may have given us up, which we only hear when we send something.
constexpr std::chrono::minutes LONG_SLEEP{5};

wxString Describe(const CServer& server)
{
	return CFormat("%s (%s)") % server.GetShortName() % server.GetDest().GetHashCodeText();
}

} // namespace

CServerConnect::CServerConnect(Servers& servers) : m_servers(servers) {}

CServerConnect::~CServerConnect() = default;

bool CServerConnect::MustWait(std::function<void()> connect)
{
	// Only one start can wait: a later one replaces it. The caller has to return at once when this
	// is true.
	const bool mustWait = !m_servers.network.IsReady();
	if (mustWait) {
		m_whenReady = std::move(connect);
	}
	return mustWait;
}

void CServerConnect::GoOn()
{
	// The member is emptied before the call, since connect may store a new start there or reach
	// StopConnectionTry, which clears it. The local copy keeps the running function and its
	// captured place alive.
	if (const auto connect = std::exchange(m_whenReady, nullptr)) {
		connect();
	}
}

void CServerConnect::ComeBackLater()
{
	if (m_whenReady) {
		return; // nothing else was under way
	}
	// Both are read before Disconnect, which wipes the attempts, the goal and the lost place.
	const Place place = GetPlace();
	const bool isConnecting = IsConnecting();
	Disconnect();
	if (place.server) {
		m_whenReady = [this, place] { GoTo(place); };
	} else if (isConnecting) {
		m_whenReady = [this] { ConnectToAnyServer(); };
	}
}

CServerConnect::Place CServerConnect::GetPlace() const
{
	// The server we are on comes first, then the one the user is heading for, then one lost
	// moments ago. A loss 4 seconds back is still returned; after 12 seconds the place is empty.
	if (m_current) {
		return {m_current->GetServer().shared_from_this(), true};
	}
	if (m_goal.server) {
		return m_goal;
	}
	return m_servers.now() - m_lostPlace.lostAt < TIME_TO_NOTICE ? m_lostPlace : Place();
}

void CServerConnect::ConnectToAnyServer()
{
	if (!IsED2KEnabled() || MustWait([this] { ConnectToAnyServer(); })) {
		return;
	}
	Disconnect();
	m_tryObfuscated = GetOwnObfuscation().isRequested;
	m_servers.serverlist->Rewind(CPreferences::Scoresystem);
	if (GetNextServer(false) == nullptr) {
		AddLogLine(_("No valid servers to which to connect found in server list"), LOG_CRITICAL);
		return;
	}
	m_servers.serverlist->Rewind(false);
	TryAnotherConnectionRequest();
}

CServer* CServerConnect::GetNextServer(bool obfuscatedOnly)
{
	CServer* server = m_servers.serverlist->GetNextServer(obfuscatedOnly);
	// Servers passed over here have used their turn and don't come again before the list is
	// rewound.
	while (server != nullptr && CPreferences::AutoConnectStaticOnly && !server->isStatic) {
		server = m_servers.serverlist->GetNextServer(obfuscatedOnly);
	}
	return server;
}

/// Starts one attempt, when there may be another beside those that run.
void CServerConnect::TryAnotherConnectionRequest()
{
	const std::size_t limit = CPreferences::SafeServerConnect ? 1 : 2;
	// With SafeServerConnect servers are tried one by one; otherwise two may race, and the first
	// to answer the login wins.
	if (m_attempts.size() >= limit) {
		return;
	}
	CServer* const server = GetNextServer(m_tryObfuscated);
	if (server != nullptr && server->threwUsOut && !m_attempts.empty()) {
		m_servers.serverlist->PutBack(); // it would win each race against a slow one that keeps us
	} else if (server != nullptr) {
		StartAttempt(*server, m_tryObfuscated);
	} else if (m_attempts.empty()) {
		// The pass is over only when no attempt is left. If one still runs, its failure leads back
		// here.
		OnPassEnd();
	}
}

void CServerConnect::OnPassEnd()
{
	if (m_tryObfuscated && !GetOwnObfuscation().isRequired) {
		AddLogLine(
		    _("Failed to connect to all obfuscated servers listed. Making another pass without obfuscation."),
		    LOG_CRITICAL);
		m_tryObfuscated = false;
		BeginAnewAfter(std::chrono::seconds(0));
	} else {
		AddLogLine(_("Failed to connect to all servers listed. Making another pass."), LOG_CRITICAL);
		m_servers.serverlist->ForgiveFailures(); // it is rather our own network that fails
		m_tryObfuscated = GetOwnObfuscation().isRequested;
		// A router that reaches nobody refuses a thousand in a second, and each fills two lines of the log.
		constexpr std::size_t CALLS_A_SECOND = 5;
		// The pause grows with the list: 1000 servers give 200 seconds, and 3 give 0 by integer
		// division, before both are held between the two limits.
		const std::chrono::seconds pause(m_servers.serverlist->GetCount() / CALLS_A_SECOND);
		BeginAnewAfter(std::clamp(pause, RETRY_DELAY, LONGEST_RETRY_DELAY));
	}
}

void CServerConnect::BeginAnewAfter(std::chrono::seconds pause)
{
	m_servers.serverlist->Rewind(false);
	m_nextTry = m_servers.now() + pause;
}

void CServerConnect::ConnectToServer(CServer& server)
{
	GoTo({server.shared_from_this()});
}

void CServerConnect::GoTo(const Place& place)
{
	// The place shares ownership of its server, so the object outlives the wait even if the list
	// drops it meanwhile.
	if (!IsED2KEnabled() || MustWait([this, place] { GoTo(place); })) {
		return;
	}
	CServer& server = *place.server;
	const bool isFiltered = m_servers.network.ipfilter->IsFiltered(server.GetDest().hashCode(), true);
	if (isFiltered) {
		AddLogLine(CFormat(_("Server IP %s (%s) is filtered.  Not connecting.")) %
		               server.GetDest().GetHashCodeText() % Shorten(server.GetAddress()),
		    LOG_CRITICAL);
	}
	// Comparing pointers also catches a server that was removed and added again with the same
	// destination, since that is another object. Without mayTryOthers a refusal leaves the present
	// connection as it is.
	if (isFiltered || m_servers.serverlist->GetServerByDest(server.GetDest()) != &server) { // or was deleted
		if (place.mayTryOthers) {
			ConnectToAnyServer();
		}
		return;
	}
	Disconnect();
	m_tryObfuscated = GetOwnObfuscation().isRequested;
	m_servers.serverlist->Rewind(false); // all have their turn when it throws us out
	// Set only after Disconnect, which would clear it.
	m_goal = place;
	StartAttempt(server, true);
}

void CServerConnect::StartAttempt(CServer& server, bool mayHide)
{
	// The attempt is listed before it connects, because callbacks look it up by its socket.
	// OnNoNetwork empties the list, so the reference must not be used after that call.
	Attempt& attempt = m_attempts.emplace_back(
	    MakeSocket<CServerSocket>(m_servers, server.shared_from_this()), m_servers.now());
	if (!attempt.socket->ConnectToServer(mayHide)) {
		OnNoNetwork();
	}
}

void CServerConnect::OnNoNetwork()
{
	AddLogLine(_("Fatal Error while trying to connect. Internet connection might be down"));
	// Read before StopConnectionTry forgets the goal. A server that was chosen by name is not
	// tried again by itself.
	const bool isRetryWanted = CPreferences::Reconnect && !m_goal.server;
	StopConnectionTry();
	if (isRetryWanted) {
		const auto seconds = static_cast<unsigned>(RETRY_DELAY.count());
		AddLogLine(CFormat(wxPLURAL("Automatic connection to server will retry in %d second",
		               "Automatic connection to server will retry in %d seconds", seconds)) %
		           seconds);
		BeginAnewAfter(RETRY_DELAY);
	}
}

void CServerConnect::StopConnectionTry()
{
	// Ends all that is planned or under way but leaves m_current alone. It also forgets the lost
	// place, so whoever records one must do it after this call.
	m_whenReady = nullptr;
	m_attempts.clear();
	m_servers.network.own.serversTestingUs.clear();
	m_goal = {};
	m_nextTry.reset();
	m_lostPlace = {};
}

void CServerConnect::Process()
{
	const std::chrono::milliseconds now = m_servers.now();
	// Process is called regularly, so a gap of five minutes between two calls means that the
	// machine or the program stood still.
	const bool hasSlept = now - std::exchange(m_lastProcess, now) >= LONG_SLEEP;
	// A retry that is due stays set while the network isn't ready, and starts once it is.
	if (m_nextTry && now >= *m_nextTry && m_servers.network.endpoints.m_networkReady) {
		m_nextTry.reset();
		TryAnotherConnectionRequest();
	} else if (!m_attempts.empty()) {
		// Attempts are appended, so the front one is the oldest and the first to run out of time.
		// At most one is given up in each call.
		if (now - m_attempts.front().startedAt > PATIENCE) {
			ConnectionFailed(*m_attempts.front().socket);
		} else if (!m_goal.server && now - m_attempts.back().startedAt > HEAD_START) {
			TryAnotherConnectionRequest();
		}
	}
	KeepConnectionAlive(hasSlept);
}

void CServerConnect::OnStreamOpen(CServerSocket& socket)
{
	CServer& server = socket.GetServer();
	AddLogLine(CFormat(_("Connected to %s")) % Describe(server));
	socket.SendToServer(MakeLoginRequest({.userHash = m_servers.network.own.userHash,
	    .ownDest = m_servers.network.own.streamDest,
	    .nick = GetOwnNick(),
	    .obfuscation = GetOwnObfuscation()}));
	// The entry goes again in TakeAttempt or StopConnectionTry, so it stands there only while the
	// login is undecided.
	m_servers.network.own.serversTestingUs.push_back(server.GetDest());
}

void CServerConnect::OnLoginAnswer(CServerSocket& socket, uint32_t clientId)
{
	if (clientId == 0) { // not yet
		// Zero means the feature is idle and stays so. Starting from 1, the state goes to 2 and 3
		// with the first two answers without an id, and the third sets it back to 0.
		if (CPreferences::SmartIdState != 0 && ++CPreferences::SmartIdState > 3) {
			CPreferences::SmartIdState = 0;
		}
		return;
	}
	if (CPreferences::SmartIdCheck) {
		CPreferences::SmartIdState = 1;
	}
	m_servers.network.own.clientId = clientId;
	// A server may send an id again later. Then only the id changes, for the socket is no longer
	// among the attempts.
	if (&socket != m_current.get()) {
		ConnectionEstablished(socket);
	}
	if (socket.MayShowLine()) {
		AddLogLine(CFormat(_("New clientid is %u")) % clientId);
	}
}

void CServerConnect::ConnectionEstablished(CServerSocket& socket)
{
	// The winner must be taken out first, since StopConnectionTry destroys all attempts that are
	// left.
	m_current = TakeAttempt(socket);
	StopConnectionTry();
	m_connectedAt = m_servers.now();
	CServer& server = socket.GetServer();
	server.failedCount = 0; // not before: some routers open a stream to nobody
	AddLogLine(CFormat(_("Connection established on: %s")) % server.GetShortName(), LOG_CRITICAL);
	m_servers.network.statistics.OnServerConnected();
	m_servers.serverlist->RemoveDeadServers();
	m_servers.user->OnServerConnected();
	m_servers.searchlist->OnServerConnected();
	if (CPreferences::AddServerListFromServer) {
		socket.RequestServerList();
	}
	TellState();
}

/// Its stream ends when the result is dropped.
SocketPointer<CServerSocket> CServerConnect::TakeAttempt(const CServerSocket& socket)
{
	// The socket must be among the attempts; ConnectionFailed and OnLoginAnswer sort out the
	// current one before they get here.
	const auto attempt =
	    std::ranges::find(m_attempts, &socket, [](const Attempt& each) { return each.socket.get(); });
	SocketPointer<CServerSocket> taken = std::move(attempt->socket);
	m_attempts.erase(attempt);
	EraseFirstValue(m_servers.network.own.serversTestingUs, socket.GetServer().GetDest());
	return taken;
}

void CServerConnect::ConnectionFailed(CServerSocket& socket)
{
	if (&socket == m_current.get()) {
		ConnectionLost();
		return;
	}
	// Keeps the socket alive to the end of the method, since it is still asked below whether it
	// was hidden.
	const SocketPointer<CServerSocket> failed = TakeAttempt(socket);
	CServer& server = socket.GetServer();
	AddLogLine(CFormat(_("%s appears to be dead.")) % Describe(server));
	server.AddFailure(m_servers.now());
	if (!m_goal.server) {
		TryAnotherConnectionRequest();
	} else if (socket.IsHidden() && !GetOwnObfuscation().isRequired) {
		StartAttempt(server, false);
	} else {
		// The place is copied before the next line clears m_goal, and recorded after it, since
		// both calls may clear m_lostPlace. With it GetPlace can still return to this server if
		// the router turns out to have ended.
		const Place place{m_goal.server, m_goal.mayTryOthers, m_servers.now()};
		place.mayTryOthers ? ConnectToAnyServer() : StopConnectionTry();
		m_lostPlace = place;
	}
}

void CServerConnect::OnServerRemoved(const CServer& server)
{
	const auto attempt = std::ranges::find_if(
	    m_attempts, [&](const Attempt& each) { return &each.socket->GetServer() == &server; });
	// If nothing is tried or planned, the removal has no effect here.
	const bool wasConnecting = !m_attempts.empty() || m_nextTry; // who still waits may get another list
	const bool wasTried = attempt != m_attempts.end();
	if (wasTried) {
		(void)TakeAttempt(*attempt->socket);
	}
	// Losing the chosen server or the last one in the list ends the present plan. Otherwise an
	// attempt that still runs just goes on.
	if (wasConnecting && ((wasTried && m_goal.server) || m_servers.serverlist->GetCount() == 0)) {
		m_goal.mayTryOthers ? ConnectToAnyServer() : StopConnectionTry();
	} else if (wasTried && m_attempts.empty()) {
		m_nextTry = m_servers.now(); // not at once: the next server may be removed, too
	}
}

void CServerConnect::ConnectionLost()
{
	CServer& server = m_current->GetServer();
	AddLogLine(CFormat(_("Lost connection to %s")) % Describe(server));
	const std::chrono::milliseconds now = m_servers.now();
	// The stay that is expected grows with each loss: the first counts as being thrown out if it
	// came before one SHORTEST_STAY, the third if before three.
	const bool wasThrownOut = now - m_connectedAt < SHORTEST_STAY * ++server.lostCount;
	server.threwUsOut = wasThrownOut;
	if (wasThrownOut) {
		server.AddFailure(now);
	}
	Disconnect();
	AddLogLine(_("Connection lost"), LOG_CRITICAL);
	if (!CPreferences::Reconnect) {
		return;
	}
	if (wasThrownOut) { // the next one, or that server would have us for ever
		// Looks at whose turn is next without rewinding, so the pass goes on where it stood.
		// Another server gets its turn back; if it is the same one, the turn stays used and the
		// one after it follows.
		const CServer* const next = GetNextServer(m_tryObfuscated);
		if (next != nullptr && next != &server) {
			m_servers.serverlist->PutBack(); // only that server loses its turn
		}
		TryAnotherConnectionRequest();
	} else {
		ConnectToAnyServer();
	}
	// Comes last because the calls above clear it.
	m_lostPlace = {server.shared_from_this(), true, now};
}

bool CServerConnect::Disconnect()
{
	StopConnectionTry();
	if (!m_current) {
		return false;
	}
	// The socket goes before the others are told, so that they already find no current server.
	m_current.reset();
	m_servers.network.own.clientId = 0;
	m_servers.network.statistics.OnServerDisconnected();
	m_servers.searchlist->OnServerLost();
	m_servers.user->OnServerLost();
	TellState();
	return true;
}

void CServerConnect::TellState()
{
	if (m_servers.network.onStateChanged) {
		m_servers.network.onStateChanged();
	}
}

void CServerConnect::SendPacket(const CPacket& packet)
{
	// Without an established connection the packet is dropped silently, even while a login is
	// under way.
	if (m_current) {
		m_current->SendToServer(packet);
	}
}

bool CServerConnect::OnAnswerOverdue(std::chrono::milliseconds askedAt)
{
	// Anything heard since the question counts as a sign of life, not just its answer. Asked at
	// 100 seconds, a server last heard at 90 is given up, and one heard at 105 is kept.
	const bool isSilent = m_current && m_current->GetLastHeard() < askedAt;
	if (isSilent) {
		ConnectionLost();
	}
	return isSilent;
}

void CServerConnect::KeepConnectionAlive(bool hasSlept)
{
	if (!m_current) {
		return;
	}
	const std::chrono::minutes interval(CPreferences::ServerKeepAliveTimeout);
	// An interval of 0 switches off only the regular refresh; a long sleep or an unanswered ping
	// still causes one.
	const bool isDue = interval.count() != 0 && m_servers.now() - m_current->GetLastActivity() >= interval;
	if (isDue || hasSlept || HasLeftPing()) {
		LOG_DEBUG(LogCategory::Servers, "Refreshing server connection");
		CPacket noFiles(OP_OFFERFILES, sizeof(uint32_t), OP_EDONKEYPROT);
		m_current->SendToServer(noFiles);
	}
}

/// The stream to a server that has vanished stays open, until the router has something to send there.
bool CServerConnect::HasLeftPing() const
{
	constexpr std::chrono::minutes TIME_TO_ANSWER{2};
	const CServer::Questions& questions = m_current->GetServer().questions;
	// Activity on the stream after the ping makes this false. With activity at 9:58 and a ping at
	// 10:00, it becomes true at 10:02 if no answer has come. Needs m_current, which the caller has
	// checked.
	return questions.pingChallenge != 0 && questions.pingSent > m_current->GetLastActivity() &&
	       m_servers.now() - questions.pingSent >= TIME_TO_ANSWER;
}

CServer* CServerConnect::GetCurrentServer() const
{
	// Null until a login has succeeded, so servers that are merely being tried don't show here.
	return m_current ? &m_current->GetServer() : nullptr;
}

const CI2PAddress& CServerConnect::GetServerDest() const
{
	return m_current ? m_current->GetServerDest() : CI2PAddress::null;
}

bool CServerConnect::IsConnectedObfuscated() const
{
	return m_current && m_current->IsStreamObfuscated();
}
