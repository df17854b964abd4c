#include "kademlia/kademlia/Indexed.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <random>
#include <ranges>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "kademlia/net/SearchTerm.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"

namespace Kademlia {

namespace {

constexpr std::size_t MAX_NAMES = 3;      ///< of a file, in one answer; and one of the others
constexpr std::size_t MANY_FILES = 50000; ///< under one keyword

bool HasSize(const CEntry& entry, uint64_t size)
{
	return size == 0 || entry.m_size == 0 || entry.m_size == size;
}

/// Who publishes one file after the other has used up his turn sooner than who publishes few.
struct Match {
	const CEntry* entry = nullptr;
	std::size_t name = 0; ///< 0 for the most popular one of the file
	unsigned turn = UINT_MAX;
	double trust = 0; ///< high when many publish it who publish little else
	uint64_t chance = 0;
	std::size_t place = 0; ///< in the index: whoever asks for the rest must find the same order

	[[nodiscard]] auto GetOrder() const { return std::tuple(name, turn, -trust, place); }
	[[nodiscard]] auto GetOrderByChance() const { return std::tuple(name, turn, chance, place); }
};

/// A number that nobody can foresee without the secret.
uint64_t GetChance(const CUInt128& file, const CUInt128& secret)
{
	uint64_t chance = 0;
	for (const CUInt128* id : {&secret, &file, &secret}) {
		for (unsigned chunk = 0; chunk < 4; ++chunk) {
			chance = (chance ^ id->Get32BitChunk(chunk)) * 0x9E3779B97F4A7C15;
			chance ^= chance >> 32U;
		}
	}
	return chance;
}

/// The first of them. A liar with hundreds of destinations has all the trust that he wants, so every other
/// place goes by chance: he can't hide what others publish.
CIndexed::Results ChooseMatches(std::vector<Match> matches, std::size_t count)
{
	const auto end = static_cast<std::ptrdiff_t>(count);
	std::vector<Match> byChance = matches;
	std::ranges::partial_sort(matches, matches.begin() + end, {}, &Match::GetOrder);
	std::ranges::partial_sort(byChance, byChance.begin() + end, {}, &Match::GetOrderByChance);
	CIndexed::Results chosen;
	std::unordered_set<std::size_t> taken;
	for (std::size_t i = 0; chosen.size() < count; ++i) {
		for (const Match* match : {&matches[i], &byChance[i]}) {
			if (taken.insert(match->place).second) {
				chosen.push_back(match->entry);
			}
		}
	}
	chosen.resize(count);
	return chosen;
}

/// Of all descriptions of a file that meet the condition, one with each of the most popular names, and one
/// that chance chooses. Nobody can hide a file by giving it another name, and many strangers can't hide its
/// right one.
std::vector<const CEntry*> ChooseDescriptions(
    const CPublications::Places& places, const SSearchTerm* condition)
{
	const auto fits = [condition](const CPublications::Place& place) {
		return condition == nullptr || place.entry->SearchTermsMatch(*condition);
	};
	if (places.size() == 1) { // as most files have
		return fits(places.front()) ? std::vector<const CEntry*>{places.front().entry.get()}
		                            : std::vector<const CEntry*>();
	}
	struct Name {
		const CEntry* entry;
		unsigned votes;
		std::size_t lastVote; ///< of two with as many, the one who had them first comes first
	};
	std::vector<Name> names;
	std::unordered_map<std::string_view, std::size_t> known;
	for (const CPublications::Place& place : places) {
		if (fits(place)) {
			const auto [name, isNew] = known.try_emplace(place.entry->m_lowerName, names.size());
			if (isNew) {
				names.push_back({place.entry.get(), 0, 0});
			}
			++names[name->second].votes;
			names[name->second].lastVote = static_cast<std::size_t>(&place - places.data());
		}
	}
	std::ranges::sort(
	    names, {}, [](const Name& name) { return std::pair(-static_cast<int>(name.votes), name.lastVote); });
	std::vector<const CEntry*> chosen;
	for (const Name& name : names | std::views::take(MAX_NAMES)) {
		chosen.push_back(name.entry);
	}
	if (names.size() > MAX_NAMES) {
		chosen.push_back(names[MAX_NAMES + GetRandomUint16() % (names.size() - MAX_NAMES)].entry);
	}
	return chosen;
}

/// Of those who give a file the same name. Whoever has just begun to share it doesn't know yet how many
/// others do, and says that he is the only one. Whoever says the most may lie.
const CEntry* ChooseInformed(
    const CPublications::Places& places, const CEntry& entry, const SSearchTerm* condition)
{
	std::vector<const CEntry*> alike;
	for (const CPublications::Place& place : places) {
		if (place.entry->m_lowerName == entry.m_lowerName) {
			alike.push_back(place.entry.get());
		}
	}
	const auto informed = alike.begin() + static_cast<std::ptrdiff_t>((alike.size() - 1) * 3 / 4);
	std::ranges::nth_element(alike, informed, {}, &CEntry::GetSourceCount);
	return condition == nullptr || (*informed)->SearchTermsMatch(*condition) ? *informed : &entry;
}

CIndexed::Results CollectEntries(
    const CPublications& all, const CUInt128& file, std::size_t start, uint64_t fileSize)
{
	CIndexed::Results results;
	for (const auto& [key, places] : all.Find(file)) {
		for (const CPublications::Place& place : places | std::views::reverse | std::views::drop(start)) {
			if (HasSize(*place.entry, fileSize)) {
				results.push_back(place.entry.get());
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

CIndexed::Results CIndexed::GetKeywordResults(const CUInt128& keyword, const SSearchTerm* condition,
    std::size_t start, const std::function<bool()>& hasTime) const
{
	constexpr std::size_t PLACES_BETWEEN_LOOKS = 16; ///< at the clock
	std::vector<Match> matches;
	std::unordered_map<const CPublications::Publisher*, unsigned> turns;
	std::size_t seen = 0;
	const auto all = m_keywords.Find(keyword);
	auto next = m_keywords.GetAll().lower_bound(CPublications::Key{keyword, m_secret});
	for (std::size_t left = m_keywords.CountKeys(keyword); left > 0; --left, ++next) {
		next = next == all.end() ? all.begin() : next;
		const auto& [key, places] = *next;
		seen += places.size();
		if (seen >= PLACES_BETWEEN_LOOKS && !hasTime()) {
			break;
		}
		seen %= PLACES_BETWEEN_LOOKS;
		const std::vector<const CEntry*> names = ChooseDescriptions(places, condition);
		if (names.empty()) {
			continue;
		}
		Match match;
		for (const CPublications::Place& place : places) {
			match.turn = std::min(match.turn, ++turns[place.publisher]);
			match.trust += 1.0 / place.publisher->entries;
		}
		match.chance = GetChance(key.file, m_secret);
		for (match.name = 0; match.name < names.size(); ++match.name) {
			match.entry = names[match.name];
			match.place = matches.size();
			matches.push_back(match);
		}
	}
	const std::size_t wanted = std::min(start + MAX_FOUND_FILES, matches.size());
	Results results = ChooseMatches(std::move(matches), wanted);
	results.erase(results.begin(), results.begin() + static_cast<std::ptrdiff_t>(std::min(start, wanted)));
	for (const CEntry*& entry : results) {
		const CPublications::Key key{keyword, entry->m_sourceID, entry->m_size};
		entry = ChooseInformed(m_keywords.GetAll().at(key), *entry, condition);
	}
	return results;
}

CIndexed::Results CIndexed::GetSourceResults(const CUInt128& file, std::size_t start, uint64_t fileSize) const
{
	const Results all = CollectEntries(m_sources, file, start, fileSize);
	Results chosen;
	std::ranges::sample(
	    all, std::back_inserter(chosen), MAX_NAMED_SOURCES, std::minstd_rand(GetRandomUint32()));
	return chosen;
}

CIndexed::Results CIndexed::GetNoteResults(const CUInt128& file, uint64_t fileSize) const
{
	Results results = CollectEntries(m_notes, file, 0, fileSize);
	results.resize(std::min(results.size(), MAX_NOTES));
	return results;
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
