#include "kademlia/kademlia/Indexed.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "kademlia/net/SearchTerm.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace Kademlia {

namespace {

constexpr std::size_t MAX_RESULTS = 300;
constexpr std::size_t MAX_COMPARISONS = 500'000; ///< in a second: everybody else waits meanwhile
constexpr std::size_t MIN_COMPARISONS = 2000;    ///< that each search may make all the same
constexpr std::size_t MANY_FILES = 50000;        ///< under one keyword

bool HasSize(const CEntry& entry, uint64_t size)
{
	return size == 0 || entry.m_size == 0 || entry.m_size == size;
}

/// Who publishes one file after the other has used up his turn sooner than who publishes few.
struct Match {
	const CEntry* entry;
	unsigned turn = UINT_MAX;
	double trust = 0; ///< high when many publish it who publish little else
};

/// Of all descriptions of a file that meet the condition, one with the most popular name. Null when none
/// does: so nobody can hide a file by giving it another name.
const CEntry* ChooseDescription(const CPublications::Places& places, const SSearchTerm* condition)
{
	const auto fits = [condition](const CPublications::Place& place) {
		return condition == nullptr || place.entry->SearchTermsMatch(*condition);
	};
	if (places.size() == 1) { // as most files have
		return fits(places.front()) ? places.front().entry.get() : nullptr;
	}
	std::unordered_map<std::string_view, unsigned> votes;
	const CEntry* chosen = nullptr;
	unsigned most = 0;
	for (const CPublications::Place& place : places) {
		if (fits(place)) {
			if (const unsigned count = ++votes[place.entry->m_lowerName]; count > most) {
				most = count;
				chosen = place.entry.get();
			}
		}
	}
	return chosen;
}

CIndexed::Results CollectEntries(
    const CPublications& all, const CUInt128& file, std::size_t start, uint64_t fileSize, std::size_t limit)
{
	CIndexed::Results results;
	for (const auto& [key, places] : all.Find(file)) {
		for (std::size_t left = places.size() - std::min(start, places.size());
		     left > 0 && results.size() < limit; --left) {
			const CEntry& entry = *places[left - 1].entry;
			if (HasSize(entry, fileSize)) {
				results.push_back(&entry);
			}
		}
	}
	return results;
}

std::size_t CountPlaces(const CPublications& all, const CUInt128& file)
{
	const auto found = all.Find(file);
	return found.empty() ? 0 : found.front().second.size();
}

/// @param before how many entries there were
StoreAnswer Stored(std::size_t before, std::size_t limit)
{
	const std::size_t load = before == 0 ? 1 : std::min<std::size_t>(before * 100 / limit, 100);
	return {.isStored = true, .load = static_cast<uint8_t>(load)};
}

} // namespace

StoreAnswer CIndexed::AddKeyword(const CUInt128& keyword, CEntry entry, uint32_t now)
{
	if (entry.m_size == 0 || entry.m_name.empty() || entry.m_lifetime < now || !entry.IsWritable()) {
		return {};
	}
	// Above some load publishers leave a keyword alone for days. So a flooder can't keep others away from
	// one: it is full only for those who have published much themselves.
	const uint32_t files = m_keywords.CountKeys(keyword);
	const uint32_t his = std::max(m_keywords.CountOf(entry.m_udpdest), 1U);
	const CPublications::Key key{keyword, entry.m_sourceID, entry.m_size};
	m_keywords.Add(key, std::move(entry));
	return Stored(std::min(files, his), MANY_FILES);
}

StoreAnswer CIndexed::AddSources(const CUInt128& file, CEntry entry, uint32_t now)
{
	if (!entry.m_tcpdest.IsValid() || entry.m_lifetime < now || !entry.IsWritable()) {
		return {};
	}
	const std::size_t before = CountPlaces(m_sources, file);
	m_sources.Add({file}, std::move(entry));
	return Stored(before, MAX_SOURCES);
}

StoreAnswer CIndexed::AddNotes(const CUInt128& file, CEntry entry)
{
	if (!entry.m_udpdest.IsValid() || (entry.m_taglist.empty() && entry.m_name.empty()) ||
	    !entry.IsWritable()) {
		return {};
	}
	const std::size_t before = CountPlaces(m_notes, file);
	m_notes.Add({file}, std::move(entry));
	return Stored(before, MAX_NOTES);
}

uint32_t CIndexed::GetSourceCount(const CUInt128& file) const
{
	return static_cast<uint32_t>(CountPlaces(m_sources, file));
}

uint32_t CIndexed::CountFlaggedSourceEntries(const CUInt128& file) const
{
	std::ptrdiff_t count = 0;
	for (const auto& [key, places] : m_sources.Find(file)) {
		count += std::ranges::count_if(places, [](const auto& place) { return place.entry->HasWholeFile(); });
	}
	return static_cast<uint32_t>(count);
}

CIndexed::Results CIndexed::GetKeywordResults(
    const CUInt128& keyword, const SSearchTerm* condition, std::size_t start, uint32_t now)
{
	if (std::exchange(m_lastSearch, now) != now) {
		m_comparisonsLeft = MAX_COMPARISONS;
	}
	const std::size_t cost = condition != nullptr ? CountComparisons(*condition) : 1;
	const std::size_t allowed = std::max(m_comparisonsLeft, MIN_COMPARISONS) / cost;
	std::size_t left = allowed;
	std::vector<Match> matches;
	std::unordered_map<const CPublications::Publisher*, unsigned> turns;
	for (const auto& [key, places] : m_keywords.Find(keyword)) {
		if (left < places.size()) {
			break;
		}
		left -= places.size();
		if (Match match{ChooseDescription(places, condition)}; match.entry != nullptr) {
			for (const CPublications::Place& place : places) {
				match.turn = std::min(match.turn, ++turns[place.publisher]);
				match.trust += 1.0 / place.publisher->entries;
			}
			matches.push_back(match);
		}
	}
	m_comparisonsLeft -= std::min((allowed - left) * cost, m_comparisonsLeft);
	const std::size_t wanted = std::min(start + MAX_RESULTS, matches.size());
	const auto end = matches.begin() + static_cast<std::ptrdiff_t>(wanted);
	std::ranges::partial_sort(
	    matches, end, {}, [](const Match& match) { return std::pair(match.turn, -match.trust); });
	Results results;
	for (std::size_t i = start; i < wanted; ++i) {
		results.push_back(matches[i].entry);
	}
	return results;
}

CIndexed::Results CIndexed::GetSourceResults(const CUInt128& file, std::size_t start, uint64_t fileSize) const
{
	return CollectEntries(m_sources, file, start, fileSize, MAX_RESULTS);
}

CIndexed::Results CIndexed::GetNoteResults(const CUInt128& file, uint64_t fileSize) const
{
	return CollectEntries(m_notes, file, 0, fileSize, MAX_NOTES);
}

bool CIndexed::SendStoreRequest(const CUInt128& keyword, uint32_t now)
{
	const auto load = m_Load_map.find(keyword);
	if (load == m_Load_map.end()) {
		return true;
	}
	if (load->second >= now) {
		return false;
	}
	m_Load_map.erase(load);
	return true;
}

IndexCounts CIndexed::GetCounts() const
{
	const auto count = [](std::size_t entries) { return static_cast<uint32_t>(entries); };
	return {.sources = count(m_sources.GetCount()),
	    .keywords = count(m_keywords.GetAll().size()),
	    .notes = count(m_notes.GetCount()),
	    .loads = count(m_Load_map.size())};
}

void CIndexed::Clean(uint32_t now)
{
	if (now < m_nextClean) {
		return;
	}
	m_nextClean = now + CLEAN_INTERVAL;
	const IndexCounts before = GetCounts();
	m_keywords.Clean(now);
	m_sources.Clean(now);
	m_notes.Clean(now);
	const IndexCounts after = GetCounts();
	LOG_DEBUG(LogCategory::KadIndex, CFormat("Removed %u keyword out of %u and %u source out of %u") %
	                                     (before.keywords - after.keywords) % before.keywords %
	                                     (before.sources - after.sources) % before.sources);
}

} // namespace Kademlia
