#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "libs/ec/cpp/ECValueMap.h"

/// What one remote control knows of each object that a kind of reply lists. It forgets an object that a reply
/// leaves out, and so do we: the object comes back with all its values.
class CObjTagMap {
public:
	[[nodiscard]] bool KnowsAnything() const { return m_known > 0; }
	[[nodiscard]] bool Knows(uint32_t id) const
	{
		const auto page = m_pages.find(id / PAGE_SIZE);
		return page != m_pages.end() && page->second[id % PAGE_SIZE].IsKnown();
	}
	/// The object stands in the reply that is being made. Null when the remote control doesn't know it yet.
	/// @param id its remote-control id
	[[nodiscard]] CECValueMap* FindValueMap(uint32_t id)
	{
		const auto page = m_pages.find(id / PAGE_SIZE);
		if (page == m_pages.end() || !page->second[id % PAGE_SIZE].IsKnown()) {
			return nullptr;
		}
		return &Use(page->second[id % PAGE_SIZE]);
	}
	/// The same, for an object that may be new.
	[[nodiscard]] CECValueMap& GetValueMap(uint32_t id)
	{
		return Use(m_pages[id / PAGE_SIZE][id % PAGE_SIZE]);
	}
	/// The reply is complete. Returns the objects that it has left out.
	/// @param isWhole otherwise it is only about some objects, and the remote control remembers the others
	std::vector<uint32_t> EndReply(bool isWhole = true)
	{
		std::vector<uint32_t> gone;
		if (isWhole && m_used != m_known) {
			gone = ForgetOthers();
		}
		++m_reply;
		m_used = 0;
		return gone;
	}

private:
	struct Entry {
		[[nodiscard]] bool IsKnown() const { return reply != 0; }

		CECValueMap values;
		uint32_t reply = 0; ///< the last one that had the object; 0 when none had it
	};
	/// Replies list tens of thousands of objects in the order of their ids: they lie side by side here.
	static constexpr uint32_t PAGE_SIZE = 16;
	using Page = std::array<Entry, PAGE_SIZE>;

	CECValueMap& Use(Entry& entry)
	{
		m_known += entry.IsKnown() ? 0 : 1;
		m_used += entry.reply != m_reply ? 1 : 0;
		entry.reply = m_reply;
		return entry.values;
	}

	std::vector<uint32_t> ForgetOthers()
	{
		std::vector<uint32_t> gone;
		for (auto& [number, page] : m_pages) {
			for (uint32_t i = 0; i < PAGE_SIZE; ++i) {
				if (page[i].IsKnown() && page[i].reply != m_reply) {
					page[i] = {};
					gone.push_back(number * PAGE_SIZE + i);
				}
			}
		}
		std::erase_if(
		    m_pages, [](const auto& page) { return std::ranges::none_of(page.second, &Entry::IsKnown); });
		m_known = m_used;
		return gone;
	}

	std::unordered_map<uint32_t, Page> m_pages; ///< by the ids of their objects, without the last digits
	uint32_t m_reply = 1;
	std::size_t m_known = 0; ///< objects
	std::size_t m_used = 0;  ///< objects in the reply that is being made
};
