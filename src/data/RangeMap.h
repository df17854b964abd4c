#pragma once

#include <algorithm>
#include <cstdint>
#include <map>

#include "libs/common/Exceptions.h"

/// Gives every key of a range a value; what was inserted last holds. Ranges are inclusive and don't overlap.
template <typename VALUE, typename KEYTYPE = uint32_t>
class CRangeMap {
public:
	struct Range {
		KEYTYPE last;
		VALUE value;
	};
	/// By the first key of each range.
	using Ranges = std::map<KEYTYPE, Range>;
	using const_iterator = typename Ranges::const_iterator;

	/// Returns the range that now covers the new one.
	/// @param merge join it with neighbours of the same value
	const_iterator do_insert(KEYTYPE start, Range entry, bool merge)
	{
		VARK_REQUIRE(start <= entry.last, CInvalidParamsEx, "Not a valid range.");
		auto next = m_ranges.lower_bound(start);
		if (next != m_ranges.begin()) {
			--next;
		}
		while (next != m_ranges.end() && !LiesBehind(next->first, entry.last)) {
			const auto [first, old] = *next;
			const bool isApart = old.last < start || first > entry.last;
			if (merge && old.value == entry.value && !LiesBehind(start, old.last)) {
				if (first <= start && old.last >= entry.last) {
					return next;
				}
				start = std::min(start, first);
				entry.last = std::max(entry.last, old.last);
				next = m_ranges.erase(next);
			} else if (isApart) {
				++next;
			} else {
				next = Cut(next, start, entry.last);
			}
		}
		return m_ranges.insert_or_assign(next, start, entry);
	}

	[[nodiscard]] const_iterator begin() const { return m_ranges.begin(); }
	[[nodiscard]] const_iterator end() const { return m_ranges.end(); }
	[[nodiscard]] std::size_t size() const { return m_ranges.size(); }

private:
	/// True when there is a key between the two.
	static bool LiesBehind(KEYTYPE key, KEYTYPE last) { return key > last && key - last > 1; }

	/// Takes start to last out of a range, and returns what follows.
	typename Ranges::iterator Cut(typename Ranges::iterator range, KEYTYPE start, KEYTYPE last)
	{
		const auto [first, old] = *range;
		const auto next = m_ranges.erase(range);
		if (first < start) {
			m_ranges.emplace_hint(next, first, Range{static_cast<KEYTYPE>(start - 1), old.value});
		}
		if (old.last > last) {
			m_ranges.emplace_hint(next, static_cast<KEYTYPE>(last + 1), old);
		}
		return next;
	}

	Ranges m_ranges;
};
