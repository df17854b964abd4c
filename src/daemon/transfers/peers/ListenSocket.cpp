#include "daemon/transfers/peers/ListenSocket.h"

#include <algorithm>
#include <functional>
#include <tuple>
#include <utility>
#include <vector>

#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "libs/common/Log.h"
#include "libs/platform/System.h"
#include "prefs/Preferences.h"

namespace {

/// The user's limit, or fewer: some files and sockets must be left for downloads, the router and remote
/// controls.
std::size_t GetMaxConnections()
{
	constexpr std::size_t RESERVE = 60;
	const std::size_t limit = platform::GetDescriptorLimit();
	return std::min<std::size_t>(CPreferences::MaxConnections, limit - std::min(limit, RESERVE));
}

/// The last places are for our own calls, whoever calls us.
std::size_t GetMaxCallers()
{
	constexpr std::size_t RESERVE = 20; ///< one in so many
	return GetMaxConnections() - GetMaxConnections() / RESERVE;
}

} // namespace

CListenSocket::CListenSocket(CTransfers& transfers) : m_transfers(transfers) {}

CListenSocket::~CListenSocket() = default;

CClientTCPSocket& CListenSocket::AddSocket(CUpDownClient& client)
{
	SocketPointer<CClientTCPSocket> socket = MakeSocket<CClientTCPSocket>(m_transfers);
	socket->SetClient(client.GetRef());
	++m_intervalCalls;
	m_calls.insert(socket.get());
	return Add(std::move(socket));
}

CClientTCPSocket& CListenSocket::Add(SocketPointer<CClientTCPSocket> socket)
{
	CClientTCPSocket& added = *socket;
	m_sockets.emplace(&added, std::move(socket));
	return added;
}

void CListenSocket::RemoveSocket(const CClientTCPSocket& socket)
{
	m_calls.erase(&socket);
	m_sockets.erase(&socket);
}

/// A sudden rise of our calls above their average makes new ones rarer. Those who call us don't count.
double CListenSocket::GetLoadFactor() const
{
	const double rise = static_cast<double>(m_calls.size()) - m_averageCalls;
	const double limit = 2.5 * CPreferences::MaxConnectionsPerFiveSeconds;
	return rise < 1 ? 1 : std::max(0.0, 1 - rise / limit);
}

bool CListenSocket::TooManySockets() const
{
	return m_sockets.size() > GetMaxConnections() ||
	       m_intervalCalls > GetLoadFactor() * CPreferences::MaxConnectionsPerFiveSeconds;
}

void CListenSocket::OnAccept()
{
	m_isPeerWaiting = true;
	if (IsFull()) {
		LOG_DEBUG(LogCategory::ListenSocket, "StopListening");
		m_transfers.network.statistics.AddConnectionLimitReached();
	}
	Accept();
}

bool CListenSocket::IsFull() const
{
	return m_sockets.size() >= GetMaxCallers();
}

/// A server that tests whether we can be called must always come through. So while one does, whoever stands
/// before it is sent away when there is no room.
void CListenSocket::Accept()
{
	const auto& endpoint = m_transfers.network.endpoints.listensocket;
	const std::vector<CI2PAddress>& servers = m_transfers.network.own.serversTestingUs;
	const bool isFull = IsFull();
	if (!m_isPeerWaiting || (isFull && servers.empty()) || !m_transfers.network.ipfilter->IsReady() ||
	    endpoint == nullptr) {
		return;
	}
	m_isPeerWaiting = false;
	SocketPointer<CClientTCPSocket> peer = MakeSocket<CClientTCPSocket>(m_transfers);
	if (!endpoint->AcceptWith(*peer) || !IsWelcome(*peer)) {
		return;
	}
	if (!isFull || std::ranges::find(servers, peer->GetPeer()) != servers.end()) {
		if (const CClientTCPSocket* earlier = FindNameless(peer->GetPeer())) {
			RemoveSocket(*earlier); // he needs one connection, and no more, to say who he is
		}
		Add(std::move(peer));
	}
}

const CClientTCPSocket* CListenSocket::FindNameless(const CI2PAddress& peer) const
{
	const auto found = std::ranges::find_if(m_sockets, [&](const auto& entry) {
		return !entry.second->GetClient().IsLinked() && entry.second->GetPeer() == peer;
	});
	return found == m_sockets.end() ? nullptr : found->first;
}

bool CListenSocket::IsWelcome(const CClientTCPSocket& peer) const
{
	const CI2PAddress& dest = peer.GetPeer();
	const char* obstacle = m_transfers.network.FindObstacle(dest);
	LOG_DEBUG(LogCategory::Client,
	    obstacle == nullptr ? "Accepted connection from " + dest.GetHashCodeText()
	                        : "Denied connection from " + dest.GetHashCodeText() + ": " + obstacle);
	return obstacle == nullptr;
}

void CListenSocket::UpdateAverageConnections()
{
	constexpr double LONGEST_MEMORY = 0.99;
	const OwnNode& own = m_transfers.network.own;
	if (own.clientId != 0 || own.kadId) {
		const double memory = std::min(LONGEST_MEMORY, m_averageSamples / (m_averageSamples + 1.0));
		++m_averageSamples;
		m_averageConnections =
		    m_averageConnections * memory + static_cast<double>(m_sockets.size()) * (1 - memory);
		m_averageCalls = m_averageCalls * memory + static_cast<double>(m_calls.size()) * (1 - memory);
	}
	MakeRoom();
	Accept();
}

/// Strangers could keep out everybody else, with no more than a connection each. So near the limit those go
/// who have been here for longest: whoever wants something can come again. Slow sources go when there is
/// nobody else. Who waits for longer than a minute to be let in gives up.
void CListenSocket::MakeRoom()
{
	constexpr std::chrono::seconds FAIR_TIME{20};
	const std::size_t limit = GetMaxCallers();
	if (m_sockets.size() < limit) {
		return;
	}
	// With their ages, as the clock doesn't wait while they are sorted.
	std::vector<std::tuple<bool, std::chrono::milliseconds, CClientTCPSocket*>> idle;
	for (const auto& [key, socket] : m_sockets) {
		const std::chrono::milliseconds age = socket->GetAge();
		if (!socket->IsInUse() && age > FAIR_TIME) {
			idle.emplace_back(!socket->IsDripping(), age, socket.get());
		}
	}
	std::ranges::sort(idle, std::greater());
	const std::size_t needed = m_sockets.size() + 1 - limit;
	// Hundreds may come within a minute, when a film is new. Then those go, too, who have what they came for.
	const std::size_t most = needed + (m_isPeerWaiting ? limit / FAIR_TIME.count() : 0);
	std::size_t gone = 0;
	for (const auto& [isSilent, age, socket] : idle) {
		const bool isHere = m_sockets.contains(socket); // the end of one may bring about that of another
		if (isHere && (gone < needed || (gone < most && socket->IsServed()))) {
			++gone;
			socket->Disconnect("Others need the connection");
		}
	}
}

void CListenSocket::Process()
{
	std::vector<CClientTCPSocket*> sockets;
	for (const auto& [key, socket] : m_sockets) {
		sockets.push_back(socket.get());
	}
	for (CClientTCPSocket* socket : sockets) {
		if (m_sockets.contains(socket)) { // the end of one may bring about that of another
			socket->CheckTimeOut();
		}
	}
	m_intervalCalls = 0; // second calls take what first ones have left
}

void CListenSocket::KillAllSockets()
{
	while (!m_sockets.empty()) {
		CClientTCPSocket& socket = *m_sockets.begin()->second;
		if (socket.GetClient().IsLinked()) {
			socket.GetClient()->SafeDelete();
		}
		RemoveSocket(socket);
	}
}
