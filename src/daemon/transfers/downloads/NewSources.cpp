// How peers become sources of a download, and how they cease to be.

#include <algorithm>
#include <iterator>
#include <ranges>

#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/NamedSource.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

/// He is a source of the file from now on.
void SetSource(CPartFile& file, CUpDownClient& client, SourceOrigin origin)
{
	// The client points to the file, and the file lists the client. Both have to be set together,
	// and RemoveSource undoes both.
	client.Download().SetRequestFile(&file);
	client.SetSourceFrom(origin);
	file.Sources().Add(client);
}

/// Those who have told us what they have of it. All others may be invented.
std::size_t CountKnown(const CPartFile& file)
{
	// A part status of size zero means that he hasn't told us yet. Such a source isn't counted.
	return static_cast<std::size_t>(std::ranges::count_if(file.GetSources(),
	    [](const CClientRef& source) { return source->Download().GetPartStatus().size() > 0; }));
}

/// How many sources the download may have when one more comes this way. Strangers may name people who don't
/// exist, or come themselves and have nothing. So the last places are for whom the user, Kad or the last run
/// knows, and each stranger leaves some for the others: from GetManySources on, the useless make room.
std::size_t GetMaxSources(const CPartFile& file, SourceOrigin origin)
{
	const std::size_t limit = CPreferences::MaxSourcesPerFile;
	// Rounded up, so that a limit of 1 still leaves one place for servers.
	const std::size_t half = (limit + 1) / 2;
	// The limit may have been lowered below the number of sources. Without the cap, limit - count
	// would wrap around to a huge number below.
	const std::size_t count = std::min(file.GetSourceCount(), limit);
	switch (origin) {
	case SourceOrigin::LocalServer:
	case SourceOrigin::RemoteServer:
	case SourceOrigin::SearchResult: // servers name some again and again
		return half;
	case SourceOrigin::SourceExchange:
		// The smallest of three bounds counts. The last gives away half of the free places: with a
		// limit of 400 and 300 sources it is 300 + 101 / 2 = 350. The middle one grows with the
		// sources that have proved themselves: 200 + 120 = 320 if 120 of them have told us their
		// parts.
		return std::min({GetManySources(), half + CountKnown(file), count + (limit - count + 1) / 2});
	case SourceOrigin::Passive:
		return GetManySources();
	default:
		return limit;
	}
}

} // namespace

// Makes a client of each named peer and passes him to AddNewSource. Returns how many were
// accepted, which includes those who were known before.
std::size_t CDownloadQueue::AddSources(
    CPartFile& file, std::span<const NamedSource> sources, SourceOrigin origin)
{
	if (file.IsStopped()) {
		LOG_DEBUG(LogCategory::PartFile, "Trying to add sources for a stopped file");
		return 0;
	}
	const Network& network = m_transfers.network;
	std::size_t count = 0;
	// Found once for the whole list. For a source exchange it depends on the present count, so
	// finding it anew in the loop would let one long list fill the places that are meant for
	// others.
	const std::size_t limit = GetMaxSources(file, origin);
	for (const NamedSource& source : sources) {
		if (file.GetSourceCount() >= limit) {
			LOG_DEBUG(LogCategory::PartFile, "Consuming a packet because of max sources reached");
			// Kad may use all places, so its search ends when even those are taken. A lower limit
			// for strangers leaves it running.
			if (limit == CPreferences::MaxSourcesPerFile) {
				kadSearches.Stop(file);
			}
			break;
		}
		LOG_DEBUG(LogCategory::PartFile, CFormat("Adding source %s") % source.dest.GetHashCodeText());
		const char* obstacle =
		    network.own.IsOurs(source.dest) ? "it's ourselves" : network.FindObstacle(source.dest);
		if (obstacle != nullptr) {
			LOG_DEBUG(LogCategory::PartFile,
			    CFormat("Not adding source %s: %s") % source.dest.GetHashCodeText() % obstacle);
			continue;
		}
		// AddNewSource and FindObstacle read user hash, call options and origin from the client,
		// so all of them are set before the call.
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

/// Why he is of no use for the download now; or null.
const char* CDownloadQueue::FindObstacle(const CPartFile& file, const CUpDownClient& source) const
{
	// A peer from a link or Kad is tried again although he couldn't be reached, if the download
	// has nobody else. This lifts just the last obstacle below; the others hold for him too.
	const SourceOrigin origin = source.GetSourceFrom();
	const bool isOnlyHope = (origin == SourceOrigin::Link || origin == SourceOrigin::Kad) &&
	                        file.GetSourceCount() == 0; // he may have come back
	// An empty hash means that we don't know his yet, so it proves nothing.
	if (!source.GetUserHash().IsEmpty() && source.GetUserHash() == m_transfers.network.own.userHash) {
		return "he has our own user hash";
	}
	if (file.IsStopped()) {
		return "the download is stopped";
	}
	// This is about the one file: he may still serve another. The client list is asked at the end
	// about peers who can't be reached at all.
	if (file.Sources().IsDead(source)) {
		return "he didn't have it, or sent nonsense";
	}
	if (source.GetCallForm() == CallForm::Impossible) {
		return "one side insists on obfuscation, and the other one can't have it";
	}
	return m_transfers.clientlist->IsDeadSource(source) && !isOnlyHope ? "he couldn't be reached" : nullptr;
}

// The source given may be replaced by a client who is known already, so the code after the merge
// works with that one. True doesn't tell that he is new: he may be asked for this file already, or
// for another one first.
bool CDownloadQueue::AddNewSource(CPartFile& file, CUpDownClient& source)
{
	if (const char* obstacle = FindObstacle(file, source)) {
		LOG_DEBUG(LogCategory::DownloadQueue, CFormat("Not adding source %s to '%s': %s") %
		                                          source.GetDest().GetHashCodeText() %
		                                          file.GetFileName().GetPrintable() % obstacle);
		source.SafeDelete();
		return false;
	}
	// Read before the merge, as the known client may have come from elsewhere.
	const SourceOrigin origin = source.GetSourceFrom();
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
	// A client is asked for one file at a time. This one is noted as a further wish of ours and
	// leaves his present download alone.
	if (present != &file) {
		LOG_DEBUG(LogCategory::DownloadQueue, "... but another one. Add this.");
		client->Download().AddRequestForAnotherFile(file);
	}
	return true;
}

// Keeps what is needed to use a peer again when he comes back: his address, his origin and the
// hashes of the files we wanted. Hashes are kept instead of pointers, as a download may be gone by
// then.
void CDownloadQueue::RememberLostSource(const CUpDownClient& source)
{
	constexpr std::size_t MAX_REMEMBERED = 1000;
	constexpr std::size_t MAX_FILES = 1000; ///< of each
	LostSource lost{.dest = source.GetDest(), .origin = source.GetSourceFrom(), .files = {}};
	const std::vector<CPartFile*> wanted = source.Download().GetWantedFiles();
	std::ranges::transform(wanted | std::views::take(MAX_FILES), std::back_inserter(lost.files),
	    [](const CPartFile* file) { return file->GetFileHash(); });
	if (!lost.files.empty()) {
		m_lostSources.push_back(std::move(lost));
	}
	// At most one entry is added in a call, so dropping the oldest one is enough to keep the
	// bound.
	if (m_lostSources.size() > MAX_REMEMBERED) {
		m_lostSources.pop_front();
	}
}

// Gives a peer who is back to the downloads that wanted him. Those that have ended meanwhile are
// not found by their hash and are passed over.
void CDownloadQueue::TakeBackSource(CUpDownClient& source)
{
	const auto isHis = [&source](const LostSource& lost) { return lost.dest == source.GetDest(); };
	std::vector<LostSource> his;
	// He may have several entries. They are taken out of the list before use, so they are spent
	// even when a download has no room for him now.
	std::ranges::copy_if(m_lostSources, std::back_inserter(his), isHis);
	std::erase_if(m_lostSources, isHis);
	for (const LostSource& lost : his) {
		for (const CMD4Hash& hash : lost.files) {
			CPartFile* const file = FindUnfinished(hash);
			// He gets the more generous of two limits: if a search named him and its limit is 200,
			// while GetManySources gives 300, he is taken back up to 299 sources.
			if (file != nullptr &&
			    file->GetSourceCount() < std::max(GetManySources(), GetMaxSources(*file, lost.origin))) {
				AddConnectedSource(*file, source, lost.origin);
			}
		}
	}
}

void CDownloadQueue::AddConnectedClientAsSource(CPartFile& file, CUpDownClient& client)
{
	if (file.GetSourceCount() < GetMaxSources(file, SourceOrigin::Passive)) {
		AddConnectedSource(file, client, SourceOrigin::Passive);
	}
}

// For a client who is in touch with us. Unlike AddNewSource, it doesn't merge him with a known one
// and doesn't ask whether he couldn't be reached.
void CDownloadQueue::AddConnectedSource(CPartFile& file, CUpDownClient& client, SourceOrigin origin)
{
	if (file.IsStopped() || file.Sources().IsDead(client)) {
		return;
	}
	if (!client.GetUserDest().IsValid()) {
		LOG_DEBUG(LogCategory::DownloadQueue,
		    CFormat("Ignored already known source with dest=%s") % client.GetUserDest().GetHashCodeText());
		return;
	}
	if (client.GetCallForm() == CallForm::Impossible) {
		return;
	}
	CPartFile* present = client.Download().GetRequestFile();
	// When he is a source of this very file already, neither branch is taken and his origin stays.
	if (present == nullptr) {
		SetSource(file, client, origin);
	} else if (present != &file) {
		client.Download().AddRequestForAnotherFile(file);
	}
}

// Frees him from all files, the waiting ones first. False when he had no file, or when the file
// didn't list him.
bool CDownloadQueue::RemoveSource(CUpDownClient& source)
{
	DownloadSide& download = source.Download();
	download.ClearOtherRequestedFiles();
	// Kept in a variable, as the client's own pointer is cleared below, after the file has let him
	// go.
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
	// With an open connection he stays a client, for he may want something from us. Without one
	// there is nothing left to wait for.
	if (source.GetSocket() == nullptr) {
		source.Disconnected("RemoveSource - purged");
	}
}

CUpDownClient* CDownloadQueue::GetDownloadClientByDest(const CI2PAddress& udpDest) const
{
	// Several clients may share this address. The answer belongs to the first who was asked again
	// and hasn't replied.
	for (const CClientRef& client : m_transfers.clientlist->GetClientsByUDPDest(udpDest)) {
		if (client->Download().IsReaskPending()) {
			return client.Get();
		}
	}
	return nullptr;
}
