/*
 * Stores entries under their keys, each list sorted by when they expire, and keeps counts of
 * entries, bytes, publishers and keys in step with them. Add replaces what the same publisher had
 * under the key, inserts the new entry and calls MakeRoom when the memory limit is passed.
 * MakeRoom marks what has to go as expired and leaves the removal to Clean. Entries leave only
 * through Erase, which keeps the totals right.
 */
#include "kademlia/kademlia/Publications.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <unordered_map>
#include <utility>

#include "libs/common/ByteOrder.h"

namespace Kademlia {

template <typename Condition>
void CPublications::Erase(Places& places, Condition condition)
{
	m_count -= std::erase_if(places, [&](const Place& place) {
		const bool isErased = condition(place);
		if (isErased) {
			m_bytes -= place.bytes;
			// A publisher goes with his last entry. Others stay where they are, since a std::map
			// doesn't move its elements, so the pointers in the places remain valid.
			const auto publisher = m_publishers.find(place.entry->m_udpdest);
			if (--publisher->second.entries == 0) {
				m_publishers.erase(publisher);
			}
		}
		return isErased;
	});
}

CI2PAddress CPublications::GetStandIn(uint32_t publisher)
{
	CI2PAddress::Raw raw{};
	StoreLittleEndian(raw.data(), publisher);
	return CI2PAddress::FromBinary(raw);
}

/// Anybody can choose his first four bytes: so only a place with the same name is given up.
void CPublications::EraseStandIn(Places& places, const CEntry& of)
{
	const auto standIn = m_publishers.find(GetStandIn(of.m_udpdest.hashCode()));
	if (standIn == m_publishers.end()) {
		return;
	}
	const auto his = std::ranges::find(places, &standIn->second, &Place::publisher);
	const auto sameName = std::ranges::find_if(places, [&of](const Place& place) {
		const CI2PAddress& dest = place.entry->m_udpdest;
		return place.entry->m_lowerName == of.m_lowerName && dest == GetStandIn(dest.hashCode());
	});
	if (his != places.end() && sameName != places.end()) {
		std::swap(his->entry->m_name, sameName->entry->m_name);
		std::swap(his->entry->m_lowerName, sameName->entry->m_lowerName);
		Erase(places, [old = his->entry.get()](const Place& other) { return other.entry.get() == old; });
	}
}

void CPublications::Add(const Key& key, CEntry entry)
{
	Publisher& publisher = m_publishers[entry.m_udpdest];
	// Counted before the old place is erased: with one entry he goes from 1 to 2 and back to 1.
	// Otherwise he would reach 0, and Erase would remove him while we still refer to him.
	++publisher.entries;
	const auto [found, isNew] = m_places.try_emplace(key);
	m_keyCounts[key.target] += isNew ? 1 : 0;
	Places& places = found->second;
	Erase(places, [&publisher](const Place& other) { return other.publisher == &publisher; });
	EraseStandIn(places, entry);
	if (places.size() > m_maxForKey) {
		Erase(places, [oldest = places.front().entry.get()](
		                  const Place& other) { return other.entry.get() == oldest; });
	}
	// Kept with the place, so that Erase subtracts the same amount even after EraseStandIn has
	// swapped names.
	const std::size_t bytes = std::max(entry.GetMemoryUse(), MIN_BYTES);
	const auto isLater = [&entry](const Place& other) { return other.entry->m_lifetime <= entry.m_lifetime; };
	// Goes behind the last one that expires no later: with 10, 20 and 30 there, a new 20 stands
	// between 20 and 30.
	const auto before = std::find_if(places.rbegin(), places.rend(), isLater).base();
	places.insert(before, {&publisher, bytes, std::make_unique<CEntry>(std::move(entry))});
	++m_count;
	m_bytes += bytes;
	if (m_bytes > MAX_BYTES) {
		MakeRoom();
	}
}

void CPublications::MakeRoom()
{
	constexpr std::size_t STEP = 4096; ///< who have about the same differ only in the age of their entries
	struct Publication {
		CEntry* entry;
		const Publisher* publisher;
		std::size_t bytes;
		std::size_t newer = 0; ///< how much the same publisher has that is newer, in steps
	};
	std::vector<Publication> all;
	all.reserve(m_count);
	for (const auto& [key, places] : m_places) {
		for (const Place& place : places) {
			all.push_back({place.entry.get(), place.publisher, place.bytes});
		}
	}
	std::ranges::sort(all, std::greater(), [](const Publication& each) { return each.entry->m_lifetime; });
	std::unordered_map<const Publisher*, std::size_t> used;
	for (Publication& each : all) {
		// Counts the entry itself, too: of five entries with 1000 bytes each, the newest four get
		// 0 and the oldest gets 5000 / 4096 = 1.
		each.newer = (used[each.publisher] += each.bytes) / STEP;
	}
	// Stable, so within a step the newest still come first.
	std::ranges::stable_sort(all, {}, &Publication::newer);
	// Frees a tenth more than needed, or nearly each Add would sort everything again.
	std::size_t left = MAX_BYTES - MAX_BYTES / 10;
	for (const Publication& each : all) {
		if (each.bytes > left) {
			// From the first that doesn't fit, all that follow go, even small ones.
			left = 0;
			each.entry->m_lifetime = 0;
		}
		left -= std::min(left, each.bytes);
	}
	Clean(1);
}

void CPublications::Clean(uint32_t now)
{
	for (auto key = m_places.begin(); key != m_places.end();) {
		// What expires right now still stays.
		Erase(key->second, [now](const Place& place) { return place.entry->m_lifetime < now; });
		if (!key->second.empty()) {
			++key;
			continue;
		}
		// Before the key is erased, as its target is read here.
		const auto count = m_keyCounts.find(key->first.target);
		if (--count->second == 0) {
			m_keyCounts.erase(count);
		}
		key = m_places.erase(key);
	}
}

std::ranges::subrange<CPublications::Map::const_iterator> CPublications::Find(const CUInt128& target) const
{
	return {m_places.lower_bound(target), m_places.upper_bound(target)};
}

uint32_t CPublications::CountKeys(const CUInt128& target) const
{
	const auto found = m_keyCounts.find(target);
	return found != m_keyCounts.end() ? found->second : 0;
}

uint32_t CPublications::CountOf(const CI2PAddress& publisher) const
{
	const auto found = m_publishers.find(publisher);
	return found != m_publishers.end() ? found->second.entries : 0;
}

} // namespace Kademlia
