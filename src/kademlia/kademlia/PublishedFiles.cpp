/*
 * Keeps entries for each file id, either sources or another kind, and counts entries, bytes and
 * flagged ones along with them. Add removes what the new entry replaces, checks the limits for the
 * whole store and reports how full the file is. Clean drops what has expired, together with files
 * that have nothing left.
 */
#include "kademlia/kademlia/PublishedFiles.h"

#include <algorithm>
#include <iterator>

#include "data/ProtocolNumbers.h"

namespace Kademlia {

namespace {

// Only the lowest bit counts: 5 is flagged, 4 isn't.
bool IsFlagged(const CEntry& entry)
{
	const CTag& flags = entry.m_taglist.Find(TAG_FLAGS);
	return flags.IsInt() && (flags.GetInt() & 1) != 0;
}

} // namespace

uint32_t CPublishedFiles::GetSubject(const CSourceEntry& entry) const
{
	return m_kind == Kind::Sources ? entry.m_tcpdest.hashCode() : entry.m_sourceID.Get32BitChunk(3);
}

// The 32-bit numbers are compared first because it is quick, but different addresses can share
// one, so the full values decide. Either match is enough: a new entry from A about y replaces both
// A's entry about x and B's about y.
bool CPublishedFiles::IsSame(const File::Place& a, const File::Place& b) const
{
	if (a.publisher == b.publisher && a.entry->m_udpdest == b.entry->m_udpdest) {
		return true;
	}
	return a.subject == b.subject && (m_kind == Kind::Sources ? a.entry->m_tcpdest == b.entry->m_tcpdest
	                                                          : a.entry->m_sourceID == b.entry->m_sourceID);
}

template <typename Condition>
std::size_t CPublishedFiles::Erase(File& file, Condition condition)
{
	const std::size_t erased = std::erase_if(file.places, [&](const File::Place& place) {
		const bool isErased = condition(place);
		if (isErased) {
			file.flagged -= IsFlagged(*place.entry) ? 1 : 0;
			// Measured anew, so an entry must not change its size while it is stored.
			m_bytes -= place.entry->GetMemoryUse();
		}
		return isErased;
	});
	m_count -= erased;
	return erased;
}

StoreAnswer CPublishedFiles::Add(const CUInt128& id, CSourceEntry entry, Age age)
{
	File& file = m_files[id];
	const std::size_t before = file.places.size();
	// Reads the entry before the next line moves it away.
	File::Place place{entry.m_udpdest.hashCode(), GetSubject(entry), {}};
	place.entry = std::make_unique<CSourceEntry>(std::move(entry));

	const bool isKnown = Erase(file, [&](const File::Place& other) { return IsSame(place, other); }) > 0;
	const bool isFull = !isKnown && before > m_maxForFile;
	if (isFull) {
		const CSourceEntry* const oldest = file.places.front().entry.get();
		Erase(file, [oldest](const File::Place& other) { return other.entry.get() == oldest; });
	}
	const std::size_t size = place.entry->GetMemoryUse();
	// Checked after the erasing: at m_maxTotal, somebody who publishes again has just freed a
	// place and can still get in.
	if (m_count >= m_maxTotal || m_bytes + size > m_maxBytes) {
		// The first line may have created the file, and an empty one must not stay behind.
		if (file.places.empty()) {
			m_files.erase(id);
		}
		return {.isStored = false, .load = 100};
	}
	file.flagged += IsFlagged(*place.entry) ? 1 : 0;
	// The front is given up first, so whatever isn't the latest goes there.
	file.places.insert(age == Age::Latest ? file.places.end() : file.places.begin(), std::move(place));
	++m_count;
	m_bytes += size;
	// With 300 places before and room for 1000 this gives 30. The first entry of a file gives 1.
	const std::size_t load = before == 0 ? 1 : std::min<std::size_t>(before * 100 / m_maxForFile, 100);
	return {.isStored = true, .load = static_cast<uint8_t>(isFull ? 100 : load)};
}

// Null when nothing is stored. Add and Clean can remove the file, so the pointer isn't to be kept
// beyond them.
const CPublishedFiles::File* CPublishedFiles::Find(const CUInt128& file) const
{
	const auto found = m_files.find(file);
	return found != m_files.end() ? &found->second : nullptr;
}

std::size_t CPublishedFiles::Clean(uint32_t now)
{
	const std::size_t before = m_count;
	for (auto file = m_files.begin(); file != m_files.end();) {
		Erase(file->second, [now](const File::Place& place) { return place.entry->m_lifetime < now; });
		file = file->second.places.empty() ? m_files.erase(file) : std::next(file);
	}
	return before - m_count;
}

} // namespace Kademlia
