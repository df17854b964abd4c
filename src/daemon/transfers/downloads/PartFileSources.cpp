// The sources of a download.

#include <algorithm>
#include <ctime>

#include "daemon/files/SourceExchange.h"
#include "daemon/files/SourceSeeds.h"
#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/messages/SourceAnswer.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/MemFile.h"

using std::chrono::milliseconds;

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
	constexpr uint8_t SEEDS_VERSION = 4;
	std::vector<uint8_t> seeds =
	    ::LoadSourceSeeds(m_metFile, GetFileName().GetPrintable(), std::time(nullptr));
	if (!seeds.empty()) {
		CMemFile in(seeds);
		m_transfers.downloadqueue->AddSources(*this,
		    ReadSourceAnswer(in, SEEDS_VERSION, SEEDS_VERSION, GetFileName().GetPrintable()),
		    SourceOrigin::SourceSeeds);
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
	constexpr std::chrono::seconds FAIR_TIME{30}; // nobody is fast from the first moment on
	const milliseconds now = m_transfers.Now();
	const auto found = std::ranges::find_if(m_sendingSources, [&](const CClientRef& source) {
		const CTransferRate& rate = source->Download().GetTransfer().GetRate();
		return source.Get() != &asker && now - rate.GetStart() > FAIR_TIME &&
		       static_cast<uint32_t>(rate.GetKBps() * 1024 * 2) < speed;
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

void CPartFile::CancelTransfers()
{
	for (const CClientRef& source : std::set(m_sendingSources)) {
		source->Download().SuspendTransfer();
	}
}

/// Those who have another download, too, go there.
void CPartFile::RemoveAllSources()
{
	CancelTransfers(); // nobody is swapped while he sends
	const DownloadSide::SwapOptions options{
	    .ignoreNoNeeded = true, .ignoreSuspension = true, .removeCompletely = true};
	for (const CClientRef& source : std::set(*m_SrcList)) {
		if (source->Download().GetRequestFile() != this) {
			continue;
		}
		if (!source->Download().SwapToAnotherFile(options)) {
			m_transfers.downloadqueue->DropSource(*source);
		} else if (source->IsConnected()) {
			(void)source->Download().AskForDownload(); // the next file comes without a pause
		}
	}
	for (const CClientRef& source : std::set(*m_A4AFSrcList)) {
		source->Download().RemoveRequestForAnotherFile(*this);
	}
	UpdateFileRatingCommentAvail();
}
