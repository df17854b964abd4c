#include "kademlia/kademlia/Indexed.h"

#include <algorithm>
#include <iterator>

#include "kademlia/net/SearchTerm.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace Kademlia {

namespace {

constexpr std::size_t MAX_UNDER_KEYWORD = 50000;
constexpr std::size_t MAX_FOR_REPUBLISH = 45000;
constexpr std::size_t MAX_RESULTS = 300;
constexpr std::size_t MAX_COMPARISONS = 500'000; ///< for one search: everybody else waits meanwhile
constexpr std::size_t MAX_NOTES = 150;

bool HasSize(const CEntry& entry, uint64_t size)
{
	return size == 0 || entry.m_size == 0 || entry.m_size == size;
}

CIndexed::Results CollectEntries(
    const CPublishedFiles::File* file, std::size_t start, uint64_t fileSize, std::size_t limit)
{
	CIndexed::Results results;
	if (file == nullptr) {
		return results;
	}
	for (std::size_t left = file->places.size() - std::min(start, file->places.size());
	     left > 0 && results.size() < limit; --left) {
		const CEntry& entry = *file->places[left - 1].entry;
		if (HasSize(entry, fileSize)) {
			results.push_back(&entry);
		}
	}
	return results;
}

} // namespace

CKeyEntry* CIndexed::FindSame(const CUInt128& keyword, const CKeyEntry& entry)
{
	const auto files = m_Keyword_map.find(keyword);
	if (files == m_Keyword_map.end()) {
		return nullptr;
	}
	const auto [first, last] = files->second.equal_range(entry.m_sourceID);
	const auto same = std::find_if(
	    first, last, [&entry](const auto& other) { return other.second.m_size == entry.m_size; });
	return same != last ? &same->second : nullptr;
}

bool CIndexed::TakesNewKeyword(uint32_t publisher) const
{
	constexpr std::size_t MANY = MAX_ENTRIES / 10;
	const bool isSpaceRare = m_keywordCount > MAX_ENTRIES / 2;
	return m_keywordCount <= MAX_ENTRIES && (!isSpaceRare || m_publishers.GetCount(publisher) < MANY);
}

StoreAnswer CIndexed::AddKeyword(const CUInt128& keyword, CKeyEntry entry, uint32_t publisher, uint32_t now)
{
	CKeyEntry* const older = FindSame(keyword, entry);
	if (m_keywordBytes > MAX_BYTES || (older == nullptr && !TakesNewKeyword(publisher))) {
		return {.isStored = false, .load = 100};
	}
	if (entry.m_size == 0 || entry.GetCommonFileName().empty() || entry.m_lifetime < now ||
	    !entry.IsWritable()) {
		return {};
	}
	KeywordFiles& files = m_Keyword_map[keyword];
	const std::size_t count = files.size();
	const bool isKnown = files.contains(entry.m_sourceID);
	if (count > (isKnown ? MAX_FOR_REPUBLISH : MAX_UNDER_KEYWORD)) {
		return {.isStored = false, .load = 100};
	}
	if (older != nullptr) {
		m_keywordBytes -= older->GetMemoryUse();
		entry.MergeIPsAndFilenames(std::move(*older), publisher, m_publishers, now);
		m_keywordBytes += entry.GetMemoryUse();
		*older = std::move(entry);
	} else {
		if (isKnown) {
			LOG_DEBUG(
			    LogCategory::KadIndex, "Multiple sizes published for file " + entry.m_sourceID.ToHexString());
		}
		entry.StartTracking(publisher, m_publishers, now);
		m_keywordBytes += entry.GetMemoryUse();
		const CUInt128 file = entry.m_sourceID;
		files.emplace(file, std::move(entry));
		++m_keywordCount;
	}
	const std::size_t load = count == 0 ? 1 : count * 100 / MAX_UNDER_KEYWORD;
	return {.isStored = true, .load = static_cast<uint8_t>(load)};
}

StoreAnswer CIndexed::AddSources(const CUInt128& file, CSourceEntry entry, uint32_t now)
{
	if (!entry.m_tcpdest.IsValid() || entry.m_lifetime < now || !entry.IsWritable()) {
		return {};
	}
	return m_sources.Add(file, std::move(entry));
}

StoreAnswer CIndexed::AddNotes(const CUInt128& file, CSourceEntry entry)
{
	if (!entry.m_udpdest.IsValid() || (entry.m_taglist.empty() && entry.m_filenames.empty()) ||
	    !entry.IsWritable()) {
		return {};
	}
	return m_notes.Add(file, std::move(entry));
}

uint32_t CIndexed::GetSourceCount(const CUInt128& file) const
{
	const CPublishedFiles::File* sources = m_sources.Find(file);
	return sources != nullptr ? static_cast<uint32_t>(sources->places.size()) : 0;
}

uint32_t CIndexed::CountFlaggedSourceEntries(const CUInt128& file) const
{
	const CPublishedFiles::File* sources = m_sources.Find(file);
	return sources != nullptr ? sources->flagged : 0;
}

CIndexed::Results CIndexed::GetKeywordResults(
    const CUInt128& keyword, const SSearchTerm* condition, std::size_t start, uint32_t now)
{
	const auto known = m_Keyword_map.find(keyword);
	if (known == m_Keyword_map.end()) {
		return {};
	}
	const std::size_t wanted = start + MAX_RESULTS;
	std::size_t left =
	    condition != nullptr ? MAX_COMPARISONS / CountComparisons(*condition) : MAX_COMPARISONS;
	Results results;
	Results others;
	for (auto& [file, entry] : known->second) {
		if (results.size() == wanted || left-- == 0) {
			break;
		}
		if (condition != nullptr && !entry.SearchTermsMatch(*condition)) {
			continue;
		}
		if (entry.GetTrustValue(m_publishers, now) >= 1.0) {
			results.push_back(&entry);
		} else if (others.size() < wanted) {
			others.push_back(&entry);
		}
	}
	results.insert(results.end(), others.begin(), others.end());
	results.resize(std::min(results.size(), wanted));
	results.erase(
	    results.begin(), results.begin() + static_cast<std::ptrdiff_t>(std::min(start, results.size())));
	return results;
}

CIndexed::Results CIndexed::GetSourceResults(const CUInt128& file, std::size_t start, uint64_t fileSize) const
{
	return CollectEntries(m_sources.Find(file), start, fileSize, MAX_RESULTS);
}

CIndexed::Results CIndexed::GetNoteResults(const CUInt128& file, uint64_t fileSize) const
{
	return CollectEntries(m_notes.Find(file), 0, fileSize, MAX_NOTES);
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
	    .keywords = count(m_keywordCount),
	    .notes = count(m_notes.GetCount()),
	    .loads = count(m_Load_map.size())};
}

void CIndexed::CleanKeyword(KeywordFiles& files, uint32_t now)
{
	for (auto file = files.begin(); file != files.end();) {
		CKeyEntry& entry = file->second;
		if (entry.m_lifetime < now) {
			entry.ReleasePublishers(m_publishers);
			file = files.erase(file);
			--m_keywordCount;
		} else {
			entry.CleanUpTrackedPublishers(m_publishers, now);
			m_keywordBytes += entry.GetMemoryUse();
			++file;
		}
	}
}

void CIndexed::Clean(uint32_t now)
{
	if (now < m_nextClean) {
		return;
	}
	m_nextClean = now + CLEAN_INTERVAL;
	const std::size_t keywords = m_keywordCount;
	const std::size_t sources = m_sources.GetCount();
	m_keywordBytes = 0; // counted again
	for (auto keyword = m_Keyword_map.begin(); keyword != m_Keyword_map.end();) {
		CleanKeyword(keyword->second, now);
		keyword = keyword->second.empty() ? m_Keyword_map.erase(keyword) : std::next(keyword);
	}
	const std::size_t removedSources = m_sources.Clean(now);
	m_notes.Clean(now);
	LOG_DEBUG(LogCategory::KadIndex, CFormat("Removed %u keyword out of %u and %u source out of %u") %
	                                     (keywords - m_keywordCount) % keywords % removedSources % sources);
}

} // namespace Kademlia
