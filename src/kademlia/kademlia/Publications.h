#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <ranges>
#include <vector>

#include "kademlia/kademlia/Entry.h"

namespace Kademlia {

/// What others have published of one kind. Each publisher has one place under each key. When the memory is
/// full, those who have most of it give up their oldest entries: so nobody can keep others out.
class CPublications {
public:
	struct Key {
		CUInt128 target;   ///< the hash of a keyword or a file
		CUInt128 file{};   ///< only under a keyword
		uint64_t size = 0; ///< the same; with another size it is another file
		[[nodiscard]] auto operator<=>(const Key&) const = default;
	};
	struct Publisher {
		uint32_t entries = 0;
	};
	struct Place {
		const Publisher* publisher;
		std::size_t bytes;
		std::unique_ptr<CEntry> entry;
	};
	using Places = std::vector<Place>; ///< who expires last stands last
	/// All under one keyword or file stand side by side.
	struct Order {
		using is_transparent = void;
		bool operator()(const Key& a, const Key& b) const { return a < b; }
		bool operator()(const Key& a, const CUInt128& target) const { return a.target < target; }
		bool operator()(const CUInt128& target, const Key& b) const { return target < b.target; }
	};
	using Map = std::map<Key, Places, Order>;

	/// @param maxForKey then a new entry takes the place of the oldest
	explicit CPublications(std::size_t maxForKey) : m_maxForKey(maxForKey) {}

	/// Takes the place of what he has published before.
	void Add(const Key& key, CEntry entry);
	/// Index files keep only the first four bytes of a publisher, and not who gave which name. This one
	/// stands for him until he publishes again.
	[[nodiscard]] static CI2PAddress GetStandIn(uint32_t publisher);
	/// Drops what has expired.
	void Clean(uint32_t now);

	[[nodiscard]] const Map& GetAll() const { return m_places; }
	/// All under one keyword or file.
	[[nodiscard]] std::ranges::subrange<Map::const_iterator> Find(const CUInt128& target) const;
	/// Of how many keywords or files there is something.
	[[nodiscard]] uint32_t CountTargets() const { return static_cast<uint32_t>(m_keyCounts.size()); }
	/// How many keys a keyword or file has.
	[[nodiscard]] uint32_t CountKeys(const CUInt128& target) const;
	/// How many entries a publisher has.
	[[nodiscard]] uint32_t CountOf(const CI2PAddress& publisher) const;
	[[nodiscard]] std::size_t GetCount() const { return m_count; }

	static constexpr std::size_t MAX_BYTES = 64'000'000; ///< of memory
	static constexpr std::size_t MIN_BYTES = 1000;       ///< that an entry counts: searches look at each

private:
	template <typename Condition>
	void Erase(Places& places, Condition condition);
	void EraseStandIn(Places& places, const CEntry& of);
	void MakeRoom();

	std::size_t m_maxForKey;
	Map m_places;
	std::map<CUInt128, uint32_t> m_keyCounts;      ///< by keyword or file
	std::map<CI2PAddress, Publisher> m_publishers; ///< who have an entry
	std::size_t m_count = 0;
	std::size_t m_bytes = 0;
};

} // namespace Kademlia
