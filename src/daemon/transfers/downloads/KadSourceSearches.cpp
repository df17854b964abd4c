/*
 * Finds sources for downloads through Kad lookups. Start is meant to be called again and again: a
 * download that is due claims the next turn, and lookups begin more than a second apart. While one
 * runs, its id in m_searches leads from an answer back to the download, so OnSource can hand the
 * source to the queue, and OnEnd clears the id. What Start counts and OnEnd notes then decides how
 * long the next pause is.
 */
#include "daemon/transfers/downloads/KadSourceSearches.h"

#include <algorithm>

#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "data/NamedSource.h"
#include "kademlia/kademlia/Kademlia.h"
#include "kademlia/kademlia/SearchManager.h"
#include "kademlia/kademlia/SearchTypes.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

using std::chrono::milliseconds;

/// Who gets something needs others ever less. Who doesn't must not miss somebody who is there for an hour or
/// two: his sources may only say that they have the file.
milliseconds CKadSourceSearches::Search::GetPause(bool isSupplied) const
{
	constexpr std::chrono::hours LONG{1};
	constexpr unsigned MAX_HOURS = 7;
	constexpr std::chrono::seconds FIRST{90};
	constexpr std::chrono::minutes LONGEST{30};
	constexpr unsigned MAX_DOUBLINGS = 6;
	constexpr std::chrono::minutes AFTER_SILENCE{5};
	// A supplied download waits one to seven hours: a count of 0 gives one, 3 gives three, 9 gives
	// seven. Otherwise the pause doubles: 90 seconds at vain 1, three minutes at 2, 24 minutes at
	// 5, and at 6 the 48 minutes are cut to 30. Right after supply has ended, vain is 0 and the
	// pause 45 seconds.
	const milliseconds pause =
	    isSupplied ? milliseconds(LONG * std::clamp(count, 1U, MAX_HOURS))
	               : std::min<milliseconds>(LONGEST, FIRST * (1 << std::min(vain, MAX_DOUBLINGS)) / 2);
	return wasAnswered ? pause : std::min<milliseconds>(pause, AFTER_SILENCE);
}

void CKadSourceSearches::Start(CPartFile& file, milliseconds now)
{
	constexpr std::chrono::seconds PAUSE{1};
	constexpr std::size_t MAX_SEARCHES = 4;
	if (!m_transfers.kademlia.IsConnected()) {
		return;
	}
	// A new download gets its record here. Without a lastStart it is due at once.
	Search& search = m_searches[file.GetFileHash()];
	if (search.id) {
		return;
	}
	const bool isSupplied = file.IsSupplied();
	if (search.lastStart && now - *search.lastStart <= search.GetPause(isSupplied)) {
		return;
	}
	Kademlia::CSearchManager& searches = m_transfers.kademlia.GetSearches();
	// IsNext stands first so that a due download makes or renews its claim even when the other
	// limits hold it back.
	if (!IsNext(file.GetFileHash(), search, now) || (m_lastStart && now - *m_lastStart <= PAUSE) ||
	    searches.GetCount(Kademlia::SearchType::File) > MAX_SEARCHES) {
		return;
	}
	// The turn is free again for whoever asks next. lastStart is set before the lookup, so one
	// that fails to start has to wait as well.
	m_next.reset();
	m_lastStart = now;
	search.lastStart = now;
	const wxString name = file.GetFileName().GetPrintable();
	LOG_DEBUG(LogCategory::KadSearch, CFormat("Preparing a Kad Search for '%s'") % name);
	search.id =
	    searches.PrepareLookup(Kademlia::SearchType::File, CUInt128(file.GetFileHash().GetHash()), *this);
	if (search.id) {
		LOG_DEBUG(LogCategory::KadSearch, CFormat("Kad lookup started for '%s'") % name);
		search.vain = isSupplied ? 0 : search.vain + 1;
		search.count = file.Sources().HasGiver() ? search.count + 1 : 0;
	}
}

bool CKadSourceSearches::IsNext(const CMD4Hash& file, const Search& search, milliseconds now)
{
	constexpr std::chrono::seconds GONE{10}; // it was paused, or has found others
	// An empty lastStart is less than any time, so a download never searched for goes ahead of the
	// others. With equal times the first claim stands.
	if (!m_next || m_next->file == file || now - m_next->time > GONE ||
	    search.lastStart < m_next->lastStart) {
		m_next = {file, search.lastStart, now};
	}
	return m_next->file == file;
}

void CKadSourceSearches::Stop(const CPartFile& file)
{
	const auto search = m_searches.find(file.GetFileHash());
	if (search == m_searches.end() || !search->second.id) {
		return;
	}
	if (m_transfers.kademlia.IsRunning()) {
		m_transfers.kademlia.GetSearches().StopSearch(*search->second.id);
	}
	// The record stays, and with it the pause; only Forget removes that.
	search->second.id.reset();
}

void CKadSourceSearches::Forget(const CPartFile& file)
{
	// Stop needs the id in the record, so it has to come before the erasure.
	Stop(file);
	m_searches.erase(file.GetFileHash());
}

void CKadSourceSearches::OnEnd(uint32_t search, uint32_t answers)
{
	for (auto& [hash, running] : m_searches) {
		if (running.id == search) {
			running.id.reset();
			running.wasAnswered = answers > 1;         // one of them comes from our own index
			if (!m_transfers.kademlia.IsConnected()) { // nobody could answer
				running.lastStart.reset();
			}
		}
	}
}

CKnownFile* CKadSourceSearches::FindFile(const CMD4Hash& hash)
{
	return m_transfers.FindFile(hash);
}

bool CKadSourceSearches::OnSource(uint32_t search, const NamedSource& source)
{
	// A search that was stopped has no id here any more, so its late answers match nothing and are
	// refused.
	const auto found =
	    std::ranges::find_if(m_searches, [&](const auto& entry) { return entry.second.id == search; });
	CPartFile* file =
	    found == m_searches.end() ? nullptr : m_transfers.downloadqueue->GetFileByID(found->first);
	if (file == nullptr) {
		LOG_DEBUG(LogCategory::KadSearch, "This is not the file we're looking for...");
		return false;
	}
	return m_transfers.downloadqueue->AddSources(*file, {&source, 1}, SourceOrigin::Kad) != 0;
}
