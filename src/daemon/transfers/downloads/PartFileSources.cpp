// The sources of a download.

#include <algorithm>
#include <ctime>

#include "daemon/files/SourceExchange.h"
#include "daemon/files/SourceSeeds.h"
#include "daemon/net/BanList.h"
#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/prefs/Preferences.h"
#include "daemon/servers/ServerUser.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/MemFile.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

using std::chrono::milliseconds;

namespace {

// One record of an answer with sources, by the version of such records.
constexpr uint64_t DEST = CI2PAddress::RAW_SIZE;
constexpr uint64_t HASH = 16;
constexpr uint64_t RECORD_SIZES[] = {0, 3 * DEST + HASH, DEST + HASH, DEST + HASH, DEST + HASH + 1};
constexpr uint8_t NEWEST_VERSION = 4;

struct ExchangedSource {
	CI2PAddress server;
	CI2PAddress dest;
	CI2PAddress udpDest;
	CMD4Hash userHash;
	uint8_t connectOptions = 0;
};

ExchangedSource ReadSource(CMemFile& in, uint8_t version)
{
	ExchangedSource source;
	if (version == 1) {
		source.server = in.ReadAddress();
		source.dest = in.ReadAddress();
		source.udpDest = in.ReadAddress();
		(void)in.ReadHash();
		return source;
	}
	source.dest = in.ReadAddress();
	source.userHash = in.ReadHash();
	source.connectOptions = version == NEWEST_VERSION ? in.ReadUInt8() : 0;
	return source;
}

/// Nothing when the size fits no version that the peer knows.
std::optional<uint8_t> FindVersion(uint16_t count, uint64_t size, uint8_t announced)
{
	if (size == count * RECORD_SIZES[1]) {
		return announced == 1 ? std::optional<uint8_t>(1) : std::nullopt;
	}
	if (size == count * RECORD_SIZES[2]) {
		return announced >= 2 ? std::optional<uint8_t>(2) : std::nullopt;
	}
	return size == count * RECORD_SIZES[4] && announced == NEWEST_VERSION ? std::optional(NEWEST_VERSION)
	                                                                      : std::nullopt;
}

} // namespace

bool CPartFile::AddSource(CUpDownClient& source)
{
	const bool isNew = m_SrcList.Change().insert(source.GetRef()).second;
	if (isNew) {
		m_transfers.network.statistics.AddSourceOrigin(static_cast<uint8_t>(source.GetSourceFrom()));
	}
	return isNew;
}

bool CPartFile::RemoveFromSourceSet(CUpDownClient& source)
{
	m_currentParts.erase(source.GetECID());
	const bool wasThere = m_SrcList.Change().erase(source.GetRef()) != 0;
	if (wasThere) {
		m_transfers.network.statistics.RemoveSourceOrigin(static_cast<uint8_t>(source.GetSourceFrom()));
	}
	return wasThere;
}

void CPartFile::AddServerSources(
    std::span<const ServerSource> sources, const CI2PAddress& server, SourceOrigin origin)
{
	if (m_isStopped) {
		LOG_DEBUG(LogCategory::PartFile, "Trying to add sources for a stopped file");
		return;
	}
	for (const ServerSource& source : sources) {
		const uint32_t hashCode = source.destination.hashCode();
		LOG_DEBUG(LogCategory::PartFile, CFormat("Adding source %x") % hashCode);
		if (m_transfers.network.ipfilter->IsFiltered(hashCode)) {
			LOG_DEBUG(LogCategory::PartFile,
			    CFormat("Not adding source %x PartFile (filtered address)") % hashCode);
			continue;
		}
		if (!source.destination.IsValid() || m_transfers.network.own.IsOurs(source.destination)) {
			LOG_DEBUG(LogCategory::PartFile, CFormat("Not adding source %x PartFile (cannot !)") % hashCode);
			continue;
		}
		if (m_SrcList->size() >= CPreferences::MaxSourcesPerFile) {
			LOG_DEBUG(LogCategory::PartFile, "Consuming a packet because of max sources reached");
			m_transfers.downloadqueue->StopKadSearch(*this);
			return;
		}
		const CClientRef client = MakeClient(m_transfers, source.destination);
		client->SetServerDest(server);
		client->SetSourceFrom(origin);
		client->SetConnectOptions(source.connectOptions);
		if (!source.userHash.IsEmpty()) {
			client->SetUserHash(source.userHash);
		}
		m_transfers.downloadqueue->AddNewSource(*this, *client);
	}
}

void CPartFile::AddClientSources(
    CMemFile& in, SourceOrigin origin, std::optional<uint8_t> version, uint8_t announcedVersion)
{
	if (m_isStopped) {
		return;
	}
	const uint16_t count = in.ReadUInt16();
	const uint64_t size = in.GetAvailable();
	if (version && (*version == 0 || *version > NEWEST_VERSION)) {
		LOG_DEBUG(
		    LogCategory::PartFile, CFormat("Invalid source exchange type version: %i") % unsigned{*version});
		return;
	}
	if (version && size != count * RECORD_SIZES[*version]) {
		LOG_DEBUG(LogCategory::PartFile, "Invalid source exchange data size.");
		return;
	}
	if (!version) {
		version = FindVersion(count, size, announcedVersion);
	}
	if (!version) {
		LOG_DEBUG(LogCategory::Client,
		    CFormat("Received invalid source exchange packet (v%u) of data size %u for %s") %
		        unsigned{announcedVersion} % size % GetFileName().GetPrintable());
		return;
	}
	for (unsigned i = 0; i < count && m_SrcList->size() < CPreferences::MaxSourcesPerFile; ++i) {
		const ExchangedSource source = ReadSource(in, *version);
		const uint32_t hashCode = source.dest.hashCode();
		const wxString text = source.dest.GetHashCodeText();
		if (m_transfers.network.ipfilter->IsFiltered(hashCode)) {
			LOG_DEBUG(LogCategory::PartFile,
			    CFormat("Ignored source (Dest=%s) received via source exchange - IPFilter") % text);
			continue;
		}
		if (m_transfers.network.bans->IsBannedClient(source.dest)) {
			continue;
		}
		if (!source.dest.IsValid() || m_transfers.network.own.IsOurs(source.dest)) {
			LOG_DEBUG(LogCategory::PartFile,
			    CFormat("Ignored source (Dest=%s) received via source exchange") % text);
			continue;
		}
		const CClientRef client = MakeClient(m_transfers, source.dest);
		client->SetServerDest(source.server);
		client->SetUDPDest(source.udpDest);
		client->SetUserHash(source.userHash);
		client->SetConnectOptions(source.connectOptions);
		client->SetSourceFrom(origin);
		m_transfers.downloadqueue->AddNewSource(*this, *client);
	}
}

std::optional<CPacket> CPartFile::CreateSrcInfoPacket(
    const CUpDownClient& forClient, const SourceQuestion& question) const
{
	const PartFileStatus status = GetStatus();
	const bool isAsking =
	    forClient.Download().GetRequestFile() == this || forClient.Upload().GetUploadFile() == this;
	if (!isAsking || (status != PartFileStatus::Ready && status != PartFileStatus::Empty)) {
		return std::nullopt;
	}
	BitVector parts = forClient.Upload().GetUpPartStatus();
	if (parts.size() == 0) { // he has told nothing: anything may be of use to him
		parts.setsize(GetED2KPartCount(), false);
	}
	std::vector<SourceCandidate> candidates;
	for (const CClientRef& source : *m_SrcList) {
		const DownloadSide& download = source->Download();
		const bool isGood = download.GetDownloadState() == DS_DOWNLOADING ||
		                    (download.GetDownloadState() == DS_ONQUEUE && !download.IsRemoteQueueFull());
		if (isGood && source.Get() != &forClient && download.GetPartStatus().size() == parts.size()) {
			const PeerInfo& info = source->GetInfo();
			candidates.push_back({source->GetUserDest(), source->GetUserHash(), download.GetPartStatus(),
			    ConnectOptions(info.supportsCryptLayer, info.requestsCryptLayer, info.requiresCryptLayer)});
		}
	}
	const SourceRequest request{.parts = parts,
	    .supportsSourceExchange2 = forClient.GetInfo().supportsSourceEx2,
	    .sourceExchangeVersion = forClient.GetInfo().sourceExchangeVer,
	    .requestedVersion = question.version,
	    .requestedOptions = question.options};
	return ::CreateSrcInfoPacket(*this, request, candidates);
}

void CPartFile::StampSourceAnswerTime()
{
	m_lastSourceAnswer = m_transfers.Now();
}

void CPartFile::BackdateSourceAnswerTime()
{
	constexpr milliseconds DISTANCE{2'355'900};
	m_lastSourceAnswer = m_transfers.Now() - DISTANCE;
}

std::optional<milliseconds> CPartFile::GetLastSourceAnswer() const
{
	return m_lastSourceAnswer;
}

void CPartFile::AddDeadSource(const CUpDownClient& source)
{
	m_deadSourceList.AddDeadSource(source, m_transfers.Now());
}

bool CPartFile::IsDeadSource(const CUpDownClient& source) const
{
	return m_deadSourceList.IsDeadSource(source, m_transfers.Now());
}

void CPartFile::UpdateFileRatingCommentAvail()
{
	OnSourceNews();
	bool hasComment = false;
	unsigned sum = 0;
	unsigned count = 0;
	for (const CClientRef& source : *m_SrcList) {
		const FileOpinion& opinion = source->Download().GetOpinion();
		if (!opinion.comment.empty() && CPreferences::IsCommentFiltered(opinion.comment)) {
			continue;
		}
		hasComment = hasComment || !opinion.comment.empty();
		sum += opinion.rating;
		count += opinion.rating != 0 ? 1 : 0;
	}
	SetHasComment(hasComment);
	SetOthersRating(static_cast<uint8_t>(count == 0 ? 0 : sum / count));
}

void CPartFile::LoadSourceSeeds()
{
	std::vector<uint8_t> seeds =
	    ::LoadSourceSeeds(m_metFile, GetFileName().GetPrintable(), std::time(nullptr));
	if (!seeds.empty()) {
		CMemFile in(seeds);
		AddClientSources(in, SourceOrigin::SourceSeeds, NEWEST_VERSION, NEWEST_VERSION);
	}
}

/// Only rare files need them. Those who send data come first, then those whom we met last.
void CPartFile::SaveSourceSeeds() const
{
	constexpr std::size_t MANY_SOURCES = 20;
	if (m_SrcList->size() > MANY_SOURCES) {
		return;
	}
	std::vector<CClientRef> sources(m_SrcList->rbegin(), m_SrcList->rend());
	std::erase_if(sources, [](const CClientRef& source) { return source->HasLowID(); });
	std::ranges::stable_partition(
	    sources, [this](const CClientRef& source) { return m_sendingSources.contains(source); });
	std::vector<SourceSeed> seeds;
	for (const CClientRef& source : sources) {
		const PeerInfo& info = source->GetInfo();
		seeds.push_back({source->GetConnectDest(), source->GetUserHash(),
		    ConnectOptions(info.supportsCryptLayer, info.requestsCryptLayer, info.requiresCryptLayer)});
	}
	seeds.resize(std::min(seeds.size(), MAX_SOURCE_SEEDS));
	::SaveSourceSeeds(m_metFile, GetFileName().GetPrintable(), seeds, std::time(nullptr));
}

/// Counts how many stand where, so that nobody has to look at all of them.
void CPartFile::OnSourceStateChanged(
    CUpDownClient& source, std::optional<DownloadState> before, std::optional<DownloadState> now)
{
	const auto count = [](std::size_t& counter, bool was, bool is) {
		counter += is && !was ? 1 : 0;
		counter -= was && !is ? 1 : 0;
	};
	const auto isValid = [](std::optional<DownloadState> state) { return state && *state <= DS_ASKING; };
	const auto isIdle = [](std::optional<DownloadState> state) { return state && *state >= DS_ASKING; };
	count(m_validSources, isValid(before), isValid(now));
	count(m_idleSources, isIdle(before), isIdle(now));
	if (!before || !now) {
		OnSourceNews();
	}
	if (now == DS_DOWNLOADING) {
		m_sendingSources.insert(source.GetRef());
	} else {
		m_sendingSources.erase(source.GetRef());
	}
}

CUpDownClient* CPartFile::FindSlowerSource(uint32_t speed, const CUpDownClient& asker) const
{
	const auto found = std::ranges::find_if(m_sendingSources, [&](const CClientRef& source) {
		return source.Get() != &asker &&
		       static_cast<uint32_t>(source->Download().GetKBpsDown() * 1024 * 2) < speed;
	});
	return found == m_sendingSources.end() ? nullptr : found->Get();
}

void CPartFile::AddA4AFSource(CUpDownClient& source)
{
	m_A4AFSrcList.Change().insert(source.GetRef());
}

void CPartFile::RemoveA4AFSource(CUpDownClient& source)
{
	m_A4AFSrcList.Change().erase(source.GetRef());
}

/// Those who have another download, too, go there.
void CPartFile::RemoveAllSources()
{
	const DownloadSide::SwapOptions options{
	    .ignoreNoNeeded = true, .ignoreSuspension = true, .removeCompletely = true};
	for (const CClientRef& source : std::set(*m_SrcList)) {
		if (source->Download().GetRequestFile() == this && !source->Download().SwapToAnotherFile(options)) {
			DropSource(*source);
		}
	}
	for (const CClientRef& source : std::set(*m_A4AFSrcList)) {
		source->Download().RemoveRequestForAnotherFile(*this);
	}
	m_A4AFSrcList.Change().clear();
	UpdateFileRatingCommentAvail();
}

/// He is forgotten unless somebody else needs him.
void CPartFile::DropSource(CUpDownClient& source)
{
	const CClientRef keep = source.GetRef();
	m_transfers.downloadqueue->RemoveSource(source);
	if (source.GetSocket() == nullptr) {
		source.Disconnected("RemoveSource - purged");
	}
}
