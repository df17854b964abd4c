/*
 * Carries some sources of a download from one run to the next. Load() reads them in the
 * background, and OnLoaded() hands them to the download queue without touching m_seeds. Update()
 * rebuilds m_seeds from the present sources, and StoreSenders() calls it before it writes a copy
 * in the background. Background work gets copies of all it needs, so it never reads the members.
 */
#include "daemon/transfers/downloads/RememberedSources.h"

#include <algorithm>
#include <ctime>
#include <iterator>
#include <set>

#include "daemon/files/DiskTask.h"
#include "daemon/files/SourceSeeds.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/SourceAnswer.h"
#include "data/MemFile.h"
#include "prefs/Preferences.h"

void CRememberedSources::Load()
{
	const CPath& metFile = m_file.GetPartMetPath();
	if (!metFile.IsOk()) {
		return;
	}
	const auto load = [metFile, name = m_file.GetFileName().GetPrintable()] {
		return LoadSourceSeeds(metFile, name, std::time(nullptr));
	};
	const auto onEnd = [this](const std::vector<uint8_t>& seeds) { OnLoaded(seeds); };
	AskInBackground("Sources in " + metFile.GetPath().GetPrintable(), metFile.GetPrintable(), load,
	    m_lateResults.Guard(onEnd));
}

void CRememberedSources::OnLoaded(const std::vector<uint8_t>& seeds)
{
	constexpr uint8_t SEEDS_VERSION = 4;
	// Time has passed since Load(): the download may be complete or about to be deleted by now.
	if (!seeds.empty() && !m_file.IsDeletePending() && m_file.IsPartFile()) {
		CMemFile in(seeds);
		m_transfers.downloadqueue->AddSources(m_file,
		    ReadSourceAnswer(in, SEEDS_VERSION, SEEDS_VERSION, m_file.GetFileName().GetPrintable()),
		    SourceOrigin::SourceSeeds);
	}
}

/// Only rare files need them. Those who send data come first, then those whom we met last.
void CRememberedSources::Update()
{
	constexpr std::size_t MANY_SOURCES = 20;
	m_seeds.clear();
	if (m_file.GetSourceCount() > MANY_SOURCES) {
		return;
	}
	// With sources 1, 2, 3 in the order of the set, of whom 1 sends, this gives 3, 2, 1, and the
	// partition below makes it 1, 3, 2. It has to be stable to keep the reversed order within both
	// groups.
	std::vector<CClientRef> sources(m_file.GetSources().rbegin(), m_file.GetSources().rend());
	std::ranges::copy(m_file.Sources().GetBusyElsewhere(), std::back_inserter(sources));
	// Nobody can connect to a LowID directly, so his address would be of little use later.
	std::erase_if(sources, [](const CClientRef& source) { return source->HasLowID(); });
	std::ranges::stable_partition(
	    sources, [this](const CClientRef& source) { return m_file.Sources().GetSending().contains(source); });
	for (const CClientRef& source : sources) {
		m_seeds.push_back(source->AsSource());
	}
	// Cut only after sorting, so that senders stay. Without the minimum, a short list would be
	// filled up with empty entries.
	m_seeds.resize(std::min(m_seeds.size(), MAX_SOURCE_SEEDS));
}

void CRememberedSources::StoreSenders(std::chrono::milliseconds now)
{
	constexpr std::chrono::minutes GOOD_FOR{30};
	const auto isRemembered = [this](const CClientRef& sender) {
		return std::ranges::find(m_seeds, sender->GetConnectDest(), &NamedSource::dest) != m_seeds.end();
	};
	const std::set<CClientRef>& senders = m_file.Sources().GetSending();
	// Ten minutes after a store nothing happens while a remembered source still sends; if only
	// others send, they are stored at once. After thirty minutes it is time again in either case.
	const bool isFresh = now - m_lastStore < GOOD_FOR && std::ranges::any_of(senders, isRemembered);
	if (senders.empty() || isFresh || !CPreferences::ECUseSrcSeeds) {
		return;
	}
	m_lastStore = now;
	Update();
	if (m_seeds.empty()) {
		return; // the file is not rare
	}
	const CPath& metFile = m_file.GetPartMetPath();
	const auto save = [metFile, name = m_file.GetFileName().GetPrintable(), seeds = m_seeds] {
		// Checked when the task runs, since the download may have lost its met file in the
		// meantime.
		return metFile.FileExists() ? SaveSourceSeeds(metFile, name, seeds, std::time(nullptr)) : 0U;
	};
	AskInBackground(
	    "Sources in " + metFile.GetPath().GetPrintable(), "Saving " + metFile.GetPrintable(), save);
}
