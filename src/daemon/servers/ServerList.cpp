/*
 * Holds the known servers in one ordered list that owns them, with a map from destination to
 * server beside it for quick lookup. AddServer and DoRemoveServer change both together, mark the
 * list as changed and tell the observers. Two cursors walk the same list: one picks servers to
 * connect to, the other picks those to be asked how they are doing. They are positions and not
 * pointers, so removing or sorting has to correct them. The connection is told of each removal, as
 * it may be trying that very server.
 */
#include "daemon/servers/ServerList.h"

#include <algorithm>
#include <utility>

#include <wx/intl.h>

#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/ServerUDPSocket.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/StringFunctions.h"
#include "prefs/Preferences.h"

namespace {

/// Web sites, servers and peers tell of others, real ones or not. The user's own always find room.
constexpr std::size_t ENOUGH_SERVERS = 2000;

} // namespace

CServerList::CServerList(Servers& servers, const wxString& configDir)
    : m_servers(servers), m_serverMet(configDir + "server.met"),
      m_staticServers(configDir + "staticservers.dat")
{
}

CServerList::~CServerList() = default;

void CServerList::Init()
{
	// A missing file is no damage. One that can't be read whole is supplemented by the backup;
	// servers that both contain are refused the second time as known.
	m_mustKeepOldFile = m_serverMet.FileExists() && !LoadServerMet(m_serverMet);
	if (m_mustKeepOldFile) {
		LoadServerMet(CPath(m_serverMet.GetRaw() + ".bak"));
	}
	// After "server.met", so that the name and the priority in the static file win.
	LoadStaticServers();
	// Loading has set it with every server added, though nothing needs to be written for that.
	m_hasChanged = false;
}

bool CServerList::AddServer(std::unique_ptr<CServer>&& server, bool fromUser)
{
	const auto tellUser = [&](const wxString& text) {
		if (fromUser) {
			AddLogLine(text, LOG_CRITICAL);
		}
	};
	const CI2PAddress& destination = server->GetDest();
	const wxString address = Shorten(server->GetAddress()); // a whole destination fills half a page
	if (!destination.IsValid()) {
		tellUser(CFormat(_("Server not added: [%s] does not specify a valid port.")) % address);
		return false;
	}
	if (IsFiltered(*server)) {
		tellUser(CFormat(_("Server not added: The IP of [%s] is filtered or invalid.")) %
		         destination.GetHashCodeText());
		return false;
	}
	if (CServer* const known = GetServerByDest(destination)) {
		// The message has a place for a port, which a destination lacks; 0 fills it.
		tellUser(CFormat(_("Server not added: Server with matching IP:Port [%s:%d] found in list.")) %
		         address % 0);
		if (fromUser) { // others may go on naming one that they have invented
			known->failedCount = 0;
		}
		return false;
	}
	// With 2000 servers in the list the next one from a web site or a peer is refused, while one
	// from the user or a static one still becomes number 2001.
	if (m_list.size() >= ENOUGH_SERVERS && !fromUser && !server->isStatic) {
		return false;
	}
	tellUser(
	    CFormat(_("Server added: Server at [%s] using the name '%s'.")) % address % server->GetListName());
	// Only here does the pointer change hands; on each return above the caller still has its
	// server. The object itself doesn't move, so the destination remains usable for the map.
	m_list.push_back(std::move(server));
	CServer* const added = m_list.back().get();
	m_byDest.emplace(destination, added);
	m_hasChanged = true;
	NotifyObservers(EventType(EventType::Inserted, added));
	return true;
}

bool CServerList::RemoveServer(CServer& server)
{
	if (&server == m_servers.serverconnect->GetCurrentServer()) {
		AddLogLine(_("You are connected to the server you are trying to delete. please disconnect first."),
		    LOG_CRITICAL);
		return false;
	}
	const bool wasStatic = server.isStatic;
	DoRemoveServer(server);
	if (wasStatic) {
		SaveStaticServers(); // or it would be back at the next start
	}
	return true;
}

// The server must be in the list, as the result of the search is used unchecked. Neither the
// current connection nor "staticservers.dat" is looked after here; that is up to the callers.
void CServerList::DoRemoveServer(const CServer& server)
{
	const auto found = std::ranges::find(m_list, &server, &std::shared_ptr<CServer>::get);
	// Keeps the object alive until the end of the function: the observers and the connection still
	// get it after the list has let go of it.
	const std::shared_ptr<CServer> removed = *found;
	const auto index = static_cast<std::size_t>(found - m_list.begin());
	m_list.erase(found);
	m_hasChanged = true;
	// A cursor behind the gap moves back with its server: when index 3 goes, a cursor at 5 becomes
	// 4. One at 3 stays, and now points to the follower.
	m_nextServer -= index < m_nextServer ? 1 : 0;
	m_nextStatServer -= index < m_nextStatServer ? 1 : 0;
	m_byDest.erase(server.GetDest());
	m_servers.network.statistics.AddDeletedServer();
	NotifyObservers(EventType(EventType::Removed, removed.get()));
	m_servers.serverconnect->OnServerRemoved(*removed);
}

void CServerList::RemoveDeadServers()
{
	if (!CPreferences::RemoveDeadServer) {
		return;
	}
	// Goes through a copy, because RemoveServer erases from m_list. The server that we are
	// connected to survives, since RemoveServer refuses it.
	for (CServer* server : CopySnapshot()) {
		if (!server->isStatic && server->failedCount > CPreferences::DeadServerRetry) {
			RemoveServer(*server);
		}
	}
}

void CServerList::ForgiveFailures()
{
	for (const auto& server : m_list) {
		server->failedCount = 0;
	}
}

/// Until the filter is ready it blocks everybody; the list is gone through again then.
bool CServerList::IsFiltered(const CServer& server) const
{
	CIPFilter& filter = *m_servers.network.ipfilter;
	return filter.IsReady() && filter.IsFiltered(server.GetDest().hashCode(), true);
}

void CServerList::FilterServers()
{
	for (CServer* server : CopySnapshot()) {
		if (!IsFiltered(*server)) {
			continue;
		}
		if (server == m_servers.serverconnect->GetCurrentServer()) {
			AddLogLine(_("Local server is filtered by the IPFilters, reconnecting to a different server!"),
			    LOG_CRITICAL);
			// The order matters: ConnectToAnyServer comes after the removal, or the search could
			// come upon the filtered server again.
			m_servers.serverconnect->Disconnect();
			DoRemoveServer(*server);
			m_servers.serverconnect->ConnectToAnyServer();
		} else {
			DoRemoveServer(*server);
		}
	}
}

void CServerList::SetStaticServer(CServer& server, bool isStatic)
{
	const bool wasStatic = std::exchange(server.isStatic, isStatic);
	m_hasChanged = true;
	// Also when it was static before and stays so: the file holds its name and priority too, which
	// may have changed.
	if (wasStatic || isStatic) {
		SaveStaticServers();
	}
}

// The pointers don't own anything. Each is good only until its server is removed.
std::vector<CServer*> CServerList::CopySnapshot() const
{
	std::vector<CServer*> servers(m_list.size());
	std::ranges::transform(m_list, servers.begin(), &std::shared_ptr<CServer>::get);
	return servers;
}

void CServerList::ObserverAdded(ObserverType* observer)
{
	CObservableQueue::ObserverAdded(observer);
	const std::vector<CServer*> servers = CopySnapshot();
	// The newcomer alone gets the whole list at once; later changes reach it one by one.
	NotifyObserver(EventType(EventType::Initial, servers), observer);
}

CServer* CServerList::GetServerByDest(const CI2PAddress& destination) const
{
	const auto found = m_byDest.find(destination);
	return found != m_byDest.end() ? found->second : nullptr;
}

CServer* CServerList::GetServerByECID(uint32_t id) const
{
	const auto found = std::ranges::find(m_list, id, [](const auto& server) { return server->GetECID(); });
	return found != m_list.end() ? found->get() : nullptr;
}

void CServerList::Rewind(bool byPreference)
{
	if (byPreference) {
		const auto rank = [](const auto& server) {
			switch (server->preference) {
			case CServer::PREFERENCE_HIGH:
				return 0;
			case CServer::PREFERENCE_LOW:
				return 2;
			default:
				return 1;
			}
		};
		// Stable, so servers of equal rank keep their order: low A, normal B, high C, normal D
		// become C, B, D, A. The positions mean other servers afterwards, which is why both
		// cursors start again.
		std::ranges::stable_sort(m_list, {}, rank);
		m_nextStatServer = 0;
	}
	m_nextServer = 0;
}

CServer* CServerList::GetNextServer(bool obfuscatedOnly)
{
	while (m_nextServer < m_list.size()) {
		// The cursor is left right behind the returned server, however many were passed over.
		// PutBack relies on that.
		CServer* const server = m_list[m_nextServer++].get();
		if (!obfuscatedOnly || server->AcceptsObfuscatedTCP() || server->AcceptsObfuscatedUDP()) {
			return server;
		}
	}
	return nullptr;
}

NetworkStatus CServerList::GetStatus() const
{
	NetworkStatus status{.servers = m_list.size()};
	uint64_t places = 0;
	uint64_t taken = 0;
	for (const auto& server : m_list) {
		status.totalUsers += server->users;
		status.totalFiles += server->files;
		if (server->failedCount == 0) {
			status.usersOnWorkingServers += server->users;
			status.filesOnWorkingServers += server->files;
		} else {
			++status.failedServers;
		}
		// Only servers that have told their limit count for the occupation: 300 users of 1000 on
		// one and 100 on another without a limit make 30 percent.
		if (server->maxUsers != 0) {
			places += server->maxUsers;
			taken += server->users;
		}
	}
	status.serverOccupation =
	    places == 0 ? 0 : static_cast<double>(taken) * 100 / static_cast<double>(places);
	return status;
}

void CServerList::OnCountsChanged()
{
	constexpr uint64_t ENOUGH_USERS = 500'000;
	uint64_t users = 0;
	uint64_t files = 0;
	for (const auto& server : m_list) {
		if (server->users > 0 && server->files > 0 && server->softFiles > 1000) {
			users += server->users;
			files += server->files;
		}
	}
	// Whole numbers only: 1,000,000 users with 80,000,000 files give 80 + 50 = 130. With 500,000
	// users or fewer it is 0.
	m_servers.network.own.filesPerUser = users > ENOUGH_USERS ? static_cast<uint32_t>(files / users + 50) : 0;
}

CServer* CServerList::GetNextStatServer()
{
	// Wraps around at the end. The list must not be empty, which the loop in ServerStats ensures.
	m_nextStatServer = m_nextStatServer < m_list.size() ? m_nextStatServer : 0;
	return m_list[m_nextStatServer++].get();
}

bool CServerList::IsPingDue(const CServer& server) const
{
	// Whoever is connected to one that has vanished can't be found by others.
	constexpr std::chrono::minutes HOME_INTERVAL{30};
	const bool isHome = &server == m_servers.serverconnect->GetCurrentServer();
	// The server that we are connected to is asked at least every half hour, even when its next
	// regular ping is later.
	return m_servers.now() >= server.questions.nextPing ||
	       (isHome && m_servers.now() - server.questions.pingSent >= HOME_INTERVAL);
}

void CServerList::ServerStats()
{
	if (!m_servers.serverconnect->IsConnected() || !m_servers.serverudp->Ok()) {
		return;
	}
	// One round at most, and it ends with the first server that is due. The next call goes on
	// behind that one, so a call sends no more than one ping.
	for (std::size_t i = 0; i < m_list.size(); ++i) {
		CServer& server = *GetNextStatServer();
		if (!IsPingDue(server)) {
			continue;
		}
		const bool isDead = CPreferences::RemoveDeadServer && !server.isStatic &&
		                    server.failedCount >= CPreferences::DeadServerRetry &&
		                    &server != m_servers.serverconnect->GetCurrentServer();
		if (isDead) {
			DoRemoveServer(server);
		} else {
			m_servers.serverudp->SendPing(server);
		}
		// Leaves in both cases; after a removal the reference is no longer valid.
		return;
	}
}
