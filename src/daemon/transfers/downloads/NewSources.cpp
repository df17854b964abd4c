// How peers become sources of a download, and how they cease to be.

#include <algorithm>
#include <iterator>

#include "daemon/net/BanList.h"
#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/SourceAnswer.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "kademlia/kademlia/Kademlia.h"
#include "kademlia/kademlia/SearchManager.h"
#include "kademlia/kademlia/SearchTypes.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Obfuscation.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

/// One side insists on hidden connections, and the other one can't have them.
bool IsObfuscationImpossible(const CUpDownClient& client)
{
	const PeerInfo& info = client.GetInfo();
	const OwnObfuscation own;
	const bool hasHash = !client.GetUserHash().IsEmpty();
	return (info.requiresCryptLayer && !(own.isSupported && hasHash)) ||
	       (own.isRequired && !(info.supportsCryptLayer && hasHash));
}

/// He is a source of the file from now on.
void SetSource(CPartFile& file, CUpDownClient& client, SourceOrigin origin)
{
	client.Download().SetRequestFile(&file);
	client.SetSourceFrom(origin);
	file.Sources().Add(client);
	const FileOpinion& opinion = client.Download().GetOpinion();
	if (opinion.rating != 0 || !opinion.comment.empty()) {
		file.UpdateFileRatingCommentAvail();
	}
}

} // namespace

std::size_t CDownloadQueue::AddSources(
    CPartFile& file, std::span<const NamedSource> sources, SourceOrigin origin)
{
	if (file.IsStopped()) {
		LOG_DEBUG(LogCategory::PartFile, "Trying to add sources for a stopped file");
		return 0;
	}
	std::size_t count = 0;
	for (const NamedSource& source : sources) {
		if (file.GetSourceCount() >= CPreferences::MaxSourcesPerFile) {
			LOG_DEBUG(LogCategory::PartFile, "Consuming a packet because of max sources reached");
			StopKadSearch(file);
			break;
		}
		LOG_DEBUG(LogCategory::PartFile, CFormat("Adding source %x") % source.dest.hashCode());
		if (const char* obstacle = FindObstacle(source)) {
			LOG_DEBUG(LogCategory::PartFile, CFormat(obstacle) % source.dest.hashCode());
			continue;
		}
		const CClientRef client = MakeClient(m_transfers, source.dest);
		client->SetServerDest(source.server);
		client->SetUDPDest(source.udpDest);
		client->SetUserHash(source.userHash);
		client->SetConnectOptions(source.connectOptions);
		client->SetSourceFrom(origin);
		count += AddNewSource(file, *client) ? 1 : 0;
	}
	return count;
}

/// Why nobody should call him, as a log line that lacks his hash code; or null.
const char* CDownloadQueue::FindObstacle(const NamedSource& source) const
{
	const Network& network = m_transfers.network;
	if (network.ipfilter->IsFiltered(source.dest.hashCode())) {
		return "Not adding source %x PartFile (filtered address)";
	}
	if (network.bans->IsBannedClient(source.dest)) {
		return "Not adding source %x PartFile (banned)";
	}
	return !source.dest.IsValid() || network.own.IsOurs(source.dest)
	           ? "Not adding source %x PartFile (cannot !)"
	           : nullptr;
}

bool CDownloadQueue::AddNewSource(CPartFile& file, CUpDownClient& source)
{
	const bool isOurselves =
	    !source.GetUserHash().IsEmpty() && source.GetUserHash() == m_transfers.network.own.userHash;
	if (isOurselves) {
		LOG_DEBUG(LogCategory::DownloadQueue, "Tried to add source with matching hash to your own.");
	}
	const SourceOrigin origin = source.GetSourceFrom();
	const bool isOnlyHope = (origin == SourceOrigin::Link || origin == SourceOrigin::Kad) &&
	                        file.GetSourceCount() == 0; // he may have come back
	if (isOurselves || file.IsStopped() || file.Sources().IsDead(source) || IsObfuscationImpossible(source) ||
	    (m_transfers.clientlist->IsDeadSource(source) && !isOnlyHope)) {
		source.SafeDelete();
		return false;
	}
	source.Download().SetRequestFile(nullptr); // until it is clear who he is
	const CClientRef client = m_transfers.clientlist->MergeWithKnownClient(source);
	CPartFile* present = client->Download().GetRequestFile();
	if (present == nullptr) {
		LOG_DEBUG(LogCategory::DownloadQueue, client.Get() == &source
		                                          ? "Unknown client, add it to the client list."
		                                          : "Client already known. Set this file as a request.");
		m_transfers.clientlist->AddClient(*client);
		SetSource(file, *client, origin);
		return true;
	}
	LOG_DEBUG(LogCategory::DownloadQueue, "Client has already been asked for a file");
	if (present != &file) {
		LOG_DEBUG(LogCategory::DownloadQueue, "... but another one. Add this.");
		client->Download().AddRequestForAnotherFile(file);
	}
	return true;
}

void CDownloadQueue::RememberLostSource(const CUpDownClient& source)
{
	constexpr std::size_t MAX_REMEMBERED = 1000;
	for (const CPartFile* file : source.Download().GetWantedFiles()) {
		m_lostSources.push_back({source.GetDest(), file->GetFileHash(), source.GetSourceFrom()});
	}
	while (m_lostSources.size() > MAX_REMEMBERED) {
		m_lostSources.pop_front();
	}
}

void CDownloadQueue::TakeBackSource(CUpDownClient& source)
{
	const auto isHis = [&source](const LostSource& lost) { return lost.dest == source.GetDest(); };
	std::vector<LostSource> his;
	std::ranges::copy_if(m_lostSources, std::back_inserter(his), isHis);
	std::erase_if(m_lostSources, isHis);
	for (const LostSource& lost : his) {
		CPartFile* const file = GetFileByID(lost.file);
		if (file != nullptr && file->IsPartFile()) {
			AddConnectedSource(*file, source, lost.origin);
		}
	}
}

void CDownloadQueue::AddConnectedClientAsSource(CPartFile& file, CUpDownClient& client)
{
	AddConnectedSource(file, client, SourceOrigin::Passive);
}

void CDownloadQueue::AddConnectedSource(CPartFile& file, CUpDownClient& client, SourceOrigin origin)
{
	if (file.IsStopped() || file.Sources().IsDead(client)) {
		return;
	}
	if (!client.GetUserDest().IsValid()) {
		LOG_DEBUG(LogCategory::DownloadQueue,
		    CFormat("Ignored already known source with dest=%x") % client.GetUserDest().hashCode());
		return;
	}
	if (IsObfuscationImpossible(client)) {
		return;
	}
	CPartFile* present = client.Download().GetRequestFile();
	if (present == nullptr) {
		SetSource(file, client, origin);
	} else if (present != &file) {
		client.Download().AddRequestForAnotherFile(file);
	}
}

bool CDownloadQueue::RemoveSource(CUpDownClient& source)
{
	DownloadSide& download = source.Download();
	download.ClearOtherRequestedFiles();
	CPartFile* file = download.GetRequestFile();
	if (file == nullptr) {
		return false;
	}
	const bool wasSource = file->RemoveSource(source);
	download.SetDownloadState(DS_NONE);
	download.SetRequestFile(nullptr);
	return wasSource;
}

void CDownloadQueue::DropSource(CUpDownClient& source)
{
	RemoveSource(source);
	if (source.GetSocket() == nullptr) {
		source.Disconnected("RemoveSource - purged");
	}
}

CUpDownClient* CDownloadQueue::GetDownloadClientByDest(const CI2PAddress& udpDest) const
{
	for (const CClientRef& client : m_transfers.clientlist->GetClientsByUDPDest(udpDest)) {
		if (client->Download().IsReaskPending()) {
			return client.Get();
		}
	}
	return nullptr;
}

/// Who is supplied needs others ever less. Who isn't must not miss somebody who is there for an hour or two.
milliseconds CDownloadQueue::KadSearch::GetPause(bool isSupplied) const
{
	constexpr std::chrono::hours LONG{1};
	constexpr unsigned MAX_HOURS = 7;
	constexpr std::chrono::seconds FIRST{90};
	constexpr std::chrono::minutes LONGEST{30};
	constexpr unsigned MAX_DOUBLINGS = 6;
	constexpr std::chrono::minutes AFTER_SILENCE{5};
	const milliseconds pause =
	    isSupplied ? milliseconds(LONG * std::clamp(count, 1U, MAX_HOURS))
	               : std::min<milliseconds>(LONGEST, FIRST * (1 << std::min(vain, MAX_DOUBLINGS)) / 2);
	return wasAnswered ? pause : std::min<milliseconds>(pause, AFTER_SILENCE);
}

void CDownloadQueue::StartKadSearch(CPartFile& file, milliseconds now)
{
	constexpr std::chrono::seconds PAUSE{1};
	constexpr std::size_t MAX_SEARCHES = 4;
	if ((m_lastKadSearch && now - *m_lastKadSearch <= PAUSE) || !m_transfers.kademlia.IsConnected()) {
		return;
	}
	Kademlia::CSearchManager& searches = m_transfers.kademlia.GetSearches();
	if (searches.GetCount(Kademlia::SearchType::File) > MAX_SEARCHES) {
		return;
	}
	KadSearch& search = m_kadSearches[file.GetFileHash()];
	if (search.id) {
		return;
	}
	const bool isSupplied = file.IsSupplied();
	if (search.lastStart && now - *search.lastStart <= search.GetPause(isSupplied)) {
		return;
	}
	m_lastKadSearch = now;
	const wxString name = file.GetFileName().GetPrintable();
	LOG_DEBUG(LogCategory::KadSearch, CFormat("Preparing a Kad Search for '%s'") % name);
	search.id =
	    searches.PrepareLookup(Kademlia::SearchType::File, CUInt128(file.GetFileHash().GetHash()), *this);
	if (search.id) {
		LOG_DEBUG(LogCategory::KadSearch, CFormat("Kad lookup started for '%s'") % name);
		search.lastStart = now;
		search.vain = isSupplied ? 0 : search.vain + 1;
		search.count += isSupplied ? 1 : 0;
	}
}

void CDownloadQueue::StopKadSearch(const CPartFile& file)
{
	const auto search = m_kadSearches.find(file.GetFileHash());
	if (search == m_kadSearches.end() || !search->second.id) {
		return;
	}
	if (m_transfers.kademlia.IsRunning()) {
		m_transfers.kademlia.GetSearches().StopSearch(*search->second.id);
	}
	search->second.id.reset();
}

void CDownloadQueue::ForgetKadSearches(const CPartFile& file)
{
	StopKadSearch(file);
	m_kadSearches.erase(file.GetFileHash());
}

void CDownloadQueue::OnEnd(uint32_t search, uint32_t answers)
{
	for (auto& [hash, running] : m_kadSearches) {
		if (running.id == search) {
			running.id.reset();
			running.wasAnswered = answers > 1;         // one of them comes from our own index
			if (!m_transfers.kademlia.IsConnected()) { // nobody could answer
				running.lastStart.reset();
			}
		}
	}
}

CKnownFile* CDownloadQueue::FindFile(const CMD4Hash& hash)
{
	return m_transfers.FindFile(hash);
}

bool CDownloadQueue::OnSource(uint32_t search, const Kademlia::FoundSource& source)
{
	const auto found =
	    std::ranges::find_if(m_kadSearches, [&](const auto& entry) { return entry.second.id == search; });
	CPartFile* file = found == m_kadSearches.end() ? nullptr : GetFileByID(found->first);
	if (file == nullptr) {
		LOG_DEBUG(LogCategory::KadSearch, "This is not the file we're looking for...");
		return false;
	}
	const NamedSource named{.dest = source.streamDest,
	    .udpDest = source.datagramDest,
	    .server = {},
	    .userHash = source.userHash,
	    .connectOptions = source.connectOptions};
	return AddSources(*file, {&named, 1}, SourceOrigin::Kad) != 0;
}
