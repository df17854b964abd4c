// The sources of a download.

#include <algorithm>
#include <ctime>
#include <iterator>

#include "daemon/files/DiskTask.h"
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

bool CPartFile::RemoveSource(CUpDownClient& source)
{
	m_blocks.EndPart(source);
	return m_sources.Remove(source);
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
		parts.setsize(GetPartCount(), false);
	}
	std::vector<SourceCandidate> candidates;
	for (const CClientRef& source : GetSources()) {
		const DownloadSide& download = source->Download();
		const bool isGood = download.GetDownloadState() == DS_DOWNLOADING ||
		                    (download.GetDownloadState() == DS_ONQUEUE && !download.IsRemoteQueueFull());
		if (isGood && source.Get() != &forClient && download.GetPartStatus().size() > 0) {
			const PeerInfo& info = source->GetInfo();
			candidates.push_back({source->GetUserDest(), source->GetUserHash(), download.GetPartStatus(),
			    info.obfuscation.ToByte()});
		}
	}
	const SourceRequest request{.parts = parts,
	    .supportsSourceExchange2 = forClient.GetInfo().supportsSourceEx2,
	    .sourceExchangeVersion = forClient.GetInfo().sourceExchangeVer,
	    .requestedVersion = question.version,
	    .requestedOptions = question.options};
	return ::CreateSrcInfoPacket(*this, request, candidates);
}

void CPartFile::LoadSourceSeeds()
{
	if (!m_metFile.IsOk()) {
		return;
	}
	const auto load = [metFile = m_metFile, name = GetFileName().GetPrintable()] {
		return ::LoadSourceSeeds(metFile, name, std::time(nullptr));
	};
	const auto onEnd = [this](const std::vector<uint8_t>& seeds) { AddSourceSeeds(seeds); };
	(void)CThreadScheduler::AddTask(
	    std::make_unique<CDiskTask<std::vector<uint8_t>>>("Sources in " + m_metFile.GetPath().GetPrintable(),
	        m_metFile.GetPrintable(), load, m_lateResults.Guard(onEnd)));
}

void CPartFile::AddSourceSeeds(const std::vector<uint8_t>& seeds)
{
	constexpr uint8_t SEEDS_VERSION = 4;
	if (!seeds.empty() && !IsDeletePending() && IsPartFile()) {
		CMemFile in(seeds);
		m_transfers.downloadqueue->AddSources(*this,
		    ReadSourceAnswer(in, SEEDS_VERSION, SEEDS_VERSION, GetFileName().GetPrintable()),
		    SourceOrigin::SourceSeeds);
	}
}

/// Only rare files need them. Those who send data come first, then those whom we met last.
void CPartFile::RememberSources()
{
	constexpr std::size_t MANY_SOURCES = 20;
	m_sourceSeeds.clear();
	if (GetSourceCount() > MANY_SOURCES) {
		return;
	}
	std::vector<CClientRef> sources(GetSources().rbegin(), GetSources().rend());
	std::ranges::copy(m_sources.GetBusyElsewhere(), std::back_inserter(sources));
	std::erase_if(sources, [](const CClientRef& source) { return source->HasLowID(); });
	std::ranges::stable_partition(
	    sources, [this](const CClientRef& source) { return m_sources.GetSending().contains(source); });
	for (const CClientRef& source : sources) {
		const PeerInfo& info = source->GetInfo();
		m_sourceSeeds.push_back({source->GetConnectDest(), source->GetUserHash(), info.obfuscation.ToByte()});
	}
	m_sourceSeeds.resize(std::min(m_sourceSeeds.size(), MAX_SOURCE_SEEDS));
}

/// We may be killed at any moment. Then one who was sending is enough to go on with: he names others.
void CPartFile::RememberSenders(milliseconds now)
{
	constexpr std::chrono::minutes GOOD_FOR{30};
	const auto isRemembered = [this](const CClientRef& sender) {
		return std::ranges::find(m_sourceSeeds, sender->GetConnectDest(), &SourceSeed::address) !=
		       m_sourceSeeds.end();
	};
	const std::set<CClientRef>& senders = m_sources.GetSending();
	const bool isFresh = now - m_lastSeeds < GOOD_FOR && std::ranges::any_of(senders, isRemembered);
	if (senders.empty() || isFresh || !CPreferences::ECUseSrcSeeds) {
		return;
	}
	m_lastSeeds = now;
	RememberSources();
	if (m_sourceSeeds.empty()) {
		return; // the file is not rare
	}
	const auto save = [metFile = m_metFile, name = GetFileName().GetPrintable(), seeds = m_sourceSeeds] {
		return metFile.FileExists() ? SaveSourceSeeds(metFile, name, seeds, std::time(nullptr)) : 0U;
	};
	(void)CThreadScheduler::AddTask(
	    std::make_unique<CDiskTask<unsigned>>("Sources in " + m_metFile.GetPath().GetPrintable(),
	        "Saving " + m_metFile.GetPrintable(), save, [](unsigned) {}));
}

void CPartFile::CancelTransfers()
{
	for (const CClientRef& source : std::set(m_sources.GetSending())) {
		source->Download().SuspendTransfer();
	}
}

/// Those who have something of a download that runs are asked for that.
void CPartFile::LendSources()
{
	for (const CClientRef& source : std::set(GetSources())) {
		source->Download().SwapToAnotherFile({.ignoreSuspension = true});
	}
}

/// Those who have another download, too, go there.
void CPartFile::RemoveAllSources()
{
	CancelTransfers(); // nobody is swapped while he sends
	const DownloadSide::SwapOptions options{
	    .ignoreNoNeeded = true, .ignoreSuspension = true, .removeCompletely = true};
	for (const CClientRef& source : std::set(GetSources())) {
		if (source->Download().GetRequestFile() != this) {
			continue;
		}
		if (!source->Download().SwapToAnotherFile(options)) {
			m_transfers.downloadqueue->DropSource(*source);
		} else if (source->IsConnected()) {
			(void)source->Download().AskForDownload(); // the next file comes without a pause
		}
	}
	for (const CClientRef& source : std::set(m_sources.GetBusyElsewhere())) {
		source->Download().RemoveRequestForAnotherFile(*this);
	}
}
