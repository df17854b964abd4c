/*
 * Finds the one client object that stands for a peer, whichever way he turns up. m_clientList
 * holds a strong reference to each listed client by his ECID, while three multimaps hold raw
 * pointers to the same clients by destination, so an entry there must go before its client does.
 * Streams come in through MeetClient, peers named by others through MergeWithKnownClient, and
 * wishes for a call through MayCallForOthers to Call. Process drops idle clients and old user
 * hashes, and DeleteAll has to empty the list before the destructor runs.
 */
#include "daemon/transfers/peers/ClientList.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/NamedSource.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"

namespace {

constexpr std::chrono::minutes CLIENT_CLEAN_UP{34};
constexpr std::chrono::hours TRACKED_CLEAN_UP{1};
constexpr std::chrono::hours TRACKED_TIME{2};

// Takes out the single entry that points to this client. Erasing by key would also drop other
// clients who share the destination. A key that isn't there, such as an invalid destination,
// changes nothing.
template <typename Index, typename Key>
void Remove(Index& index, const Key& key, const CUpDownClient& client)
{
	const auto [first, last] = index.equal_range(key);
	const auto found = std::find_if(first, last, [&](const auto& entry) { return entry.second == &client; });
	if (found != last) {
		index.erase(found);
	}
}

template <typename Index, typename Key>
std::vector<CClientRef> Find(const Index& index, const Key& key)
{
	std::vector<CClientRef> clients;
	const auto [first, last] = index.equal_range(key);
	std::transform(
	    first, last, std::back_inserter(clients), [](const auto& entry) { return entry.second->GetRef(); });
	return clients;
}

/// Two peers that have called each other at the same time must both keep the same one of the two streams:
/// that of the smaller destination. But ours may lead to nowhere: he has left, and come back since.
bool IsOursKept(const CUpDownClient& client, const CI2PAddress& own, const CClientTCPSocket& his)
{
	// Both ends reach the same answer. With destinations A < B, A finds its own smaller and keeps
	// its call, while B finds its own larger and takes the stream from A. Once his stream has
	// waited, it wins even at A.
	return client.GetSocket() != nullptr && !client.CheckHandshakeFinished() && own < his.GetPeer() &&
	       !his.HasWaited();
}

} // namespace

CClientList::~CClientList()
{
	wxASSERT(m_clientList.empty());
}

void CClientList::AddClient(CUpDownClient& client)
{
	// The state guards the multimaps, which would accept the same pair twice. Remove takes out
	// only one of them, so the other would be left pointing to a client who is gone.
	if (client.m_lifeState == CUpDownClient::LifeState::New) {
		client.m_lifeState = CUpDownClient::LifeState::Listed;
		m_clientList.emplace(client.GetECID(), client.GetRef());
		AddKeys(client);
	}
}

void CClientList::RemoveClient(CUpDownClient& client)
{
	// The list entry goes last, because it is a strong reference and RemoveKeys still reads the
	// destinations of the client.
	if (m_clientList.contains(client.GetECID())) {
		m_transfers.servers.searchlist->RemoveResults(CSearchResults::SearchIdOfClient(client.GetECID()));
		RemoveKeys(client);
		m_clientList.erase(client.GetECID());
	}
}

void CClientList::AddKeys(CUpDownClient& client)
{
	const auto add = [&](Index& index, const CI2PAddress& dest) {
		// Clients without a known destination would otherwise all be found under the same invalid
		// key.
		if (dest.IsValid()) {
			index.emplace(dest, &client);
		}
	};
	add(m_byConnectDest, client.GetConnectDest());
	add(m_userDestList, client.GetUserDest());
	add(m_byUDPDest, client.GetUDPDest());
}

// Looks under the destinations that the client has now. Whoever changes one must call this before
// the change and AddKeys after it, or the old entry stays behind.
void CClientList::RemoveKeys(CUpDownClient& client)
{
	Remove(m_byConnectDest, client.GetConnectDest(), client);
	Remove(m_userDestList, client.GetUserDest(), client);
	Remove(m_byUDPDest, client.GetUDPDest(), client);
}

CUpDownClient* CClientList::FindClientByECID(uint32_t id) const
{
	const auto found = m_clientList.find(id);
	return found == m_clientList.end() ? nullptr : found->second.Get();
}

CUpDownClient* CClientList::FindClientByDest(const CI2PAddress& dest) const
{
	// Where a peer's streams come from counts before where he is said to be reachable, so the
	// second index is asked only when the first has nobody.
	for (const Index* index : {&m_userDestList, &m_byConnectDest}) {
		const auto [first, last] = index->equal_range(dest);
		if (first != last) {
			return first->second;
		}
	}
	return nullptr;
}

std::vector<CClientRef> CClientList::GetClientsByUDPDest(const CI2PAddress& udpDest) const
{
	return Find(m_byUDPDest, udpDest);
}

CClientRef CClientList::MergeWithKnownClient(CUpDownClient& client)
{
	CUpDownClient* known = FindClientByDest(client.GetDest());
	// The client may be listed already and find himself. Somebody unknown is returned as he is,
	// and isn't listed here.
	if (known == nullptr || known == &client) {
		return client.GetRef();
	}
	// Until we have met him, all that we know of him comes from others. A wrong user hash would hide us from
	// him, so chance decides whom of them we believe.
	const bool areHashesSaid = !known->GetUserHash().IsEmpty() && !client.GetUserHash().IsEmpty();
	if (!known->GetUserDest().IsValid() && areHashesSaid && GetRandomUint16() % 2 == 0) {
		known->m_info.userHash = client.m_info.userHash;
		known->m_info.obfuscation = client.m_info.obfuscation;
	}
	client.SafeDelete();
	return known->GetRef();
}

CClientRef CClientList::MeetClient(CClientTCPSocket& socket)
{
	const CClientRef client = GetClientAt(socket.GetPeer());
	// The unlinked result makes the socket keep his hello, and CheckTimeOut there comes back with
	// it when our own call has led to nothing.
	if (IsOursKept(*client, m_transfers.network.own.streamDest, socket)) {
		return {};
	}
	client->ReplaceSocket(socket);
	return client;
}

CClientRef CClientList::GetClientAt(const CI2PAddress& dest)
{
	if (CUpDownClient* known = FindClientByDest(dest)) {
		return known->GetRef();
	}
	CClientRef client = MakeClient(m_transfers, dest);
	AddClient(*client);
	return client;
}

void CClientList::Reunite(CUpDownClient& client, const CI2PAddress& before)
{
	CUpDownClient* found = FindClientByDest(before);
	// Credits belong to a user hash together with a key, so sharing them shows that both clients
	// are the same user.
	if (found == nullptr || found == &client || found->GetCredits() != client.GetCredits()) {
		return;
	}
	// This comes before the check of the connection: a client who stays because he is connected
	// loses the credits too.
	found->LoseCredits();
	if (found->IsConnected()) {
		return;
	}
	// The place in the queue and the wanted files are read from the old client, so he is deleted
	// only after both have been handed over.
	m_transfers.uploadqueue->MovePlace(*found, client);
	for (CPartFile* file : found->Download().GetWantedFiles()) { // the present one comes first
		m_transfers.downloadqueue->AddConnectedSource(*file, client, found->GetSourceFrom());
	}
	found->SafeDelete();
}

void CClientList::TrackClient(const CUpDownClient& client)
{
	if (client.GetUserDest().IsValid() && !client.GetUserHash().IsEmpty()) {
		m_trackedClientsList[client.GetUserDest()] = {
		    .userHash = client.GetUserHash(), .lastSeen = m_transfers.Now()};
	}
}

bool CClientList::IsUserHashUnchanged(const CI2PAddress& userDest, const CMD4Hash& userHash) const
{
	const auto tracked = m_trackedClientsList.find(userDest);
	// A destination that isn't remembered counts as unchanged, so a newcomer passes.
	return tracked == m_trackedClientsList.end() || tracked->second.userHash == userHash;
}

void CClientList::AddDeadSource(const CUpDownClient& client)
{
	m_deadSources.AddDeadSource(client, m_transfers.Now());
	m_transfers.downloadqueue->RememberLostSource(client);
}

void CClientList::ReviveSource(CUpDownClient& client)
{
	m_deadSources.RemoveDeadSource(client);
	m_transfers.downloadqueue->TakeBackSource(client);
}

bool CClientList::IsDeadSource(const CUpDownClient& client) const
{
	return m_deadSources.IsDeadSource(client, m_transfers.Now());
}

void CClientList::CallForServer(const NamedSource& peer)
{
	if (MayCallForOthers(peer.dest, m_callsForServer)) {
		Call(peer);
	}
}

void CClientList::CallForPeer(const CI2PAddress& dest)
{
	if (MayCallForOthers(dest, m_callsForPeers)) {
		Call({.dest = dest});
	}
}

bool CClientList::MayCallForOthers(const CI2PAddress& dest, CFrequencyLimit& limit)
{
	constexpr std::chrono::minutes PAUSE{10}; // whoever sends thousands of us to somebody would drown him
	const std::chrono::milliseconds now = m_transfers.Now();
	// Old calls are forgotten first, so the map holds only those of the last ten minutes. It
	// serves both limits: a call made for the server also blocks one for a peer to the same
	// destination.
	std::erase_if(m_calledLately, [&](const auto& call) { return now - call.second >= PAUSE; });
	// The order matters. An invalid or lately called destination uses up nothing of the limit, and
	// a call that the limit refuses isn't noted, so it may be tried again.
	return dest.IsValid() && !m_calledLately.contains(dest) && limit.Take(now) &&
	       m_calledLately.emplace(dest, now).second;
}

void CClientList::Call(const NamedSource& peer)
{
	const CClientRef client = GetClientAt(peer.dest);
	// A hash that we have already is not replaced by what a stranger says.
	if (client->GetUserHash().IsEmpty()) {
		client->SetUserHash(peer.userHash);
		client->SetConnectOptions(peer.connectOptions);
	}
	client->TryToConnect(true);
}

void CClientList::Process(std::chrono::milliseconds now)
{
	// An entry lives for two to about three hours after the last sight. Seen at 0:30, with
	// clean-ups near 1:00, 2:00 and 3:00, it is 1:30 old at the second and goes at the third.
	if (now - m_lastTrackedCleanUp > TRACKED_CLEAN_UP) {
		m_lastTrackedCleanUp = now;
		std::erase_if(m_trackedClientsList,
		    [&](const auto& entry) { return now - entry.second.lastSeen > TRACKED_TIME; });
	}
	if (now - m_lastClientCleanUp > CLIENT_CLEAN_UP) {
		m_lastClientCleanUp = now;
		CleanUpClientList();
	}
}

void CClientList::CleanUpClientList()
{
	const auto isUnused = [](const CUpDownClient& client) {
		return client.GetSocket() == nullptr && !client.IsChatting() &&
		       client.Download().GetRequestFile() == nullptr && client.Upload().GetUploadState() == US_NONE;
	};
	unsigned removed = 0;
	// The copy holds its own references, so a client who was removed along with another can still
	// be asked whether he is deleted.
	for (const auto& [id, client] : std::map(m_clientList)) { // one that goes may take others with him
		if (!client->IsDeleted() && isUnused(*client)) {
			client->SafeDelete();
			++removed;
		}
	}
	LOG_DEBUG(
	    LogCategory::Client, CFormat("Cleaned ClientList, removed %i not used known clients") % removed);
}

void CClientList::DropFilteredClients()
{
	for (const auto& [id, client] : std::map(m_clientList)) {
		const CI2PAddress& dest = client->GetDest();
		if (!client->IsDeleted() && dest.IsValid() &&
		    m_transfers.network.ipfilter->IsFiltered(dest.hashCode())) {
			client->Disconnected("Filtered by IPFilter");
			client->SafeDelete();
		}
	}
}

void CClientList::DeleteAll()
{
	// Starts from the beginning each time, since one deletion may remove several entries. The loop
	// ends only because SafeDelete takes the client out of this list.
	while (!m_clientList.empty()) {
		m_clientList.begin()->second->SafeDelete();
	}
}
