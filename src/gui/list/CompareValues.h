#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>

class wxString;

/// Below 0, 0 or above 0. What can't be compared, such as "not a number", counts as equal.
template <typename T>
[[nodiscard]] int CompareValues(const T& a, const T& b)
{
	return a < b ? -1 : (b < a ? 1 : 0);
}

/// Names are in order regardless of case.
template <>
[[nodiscard]] int CompareValues(const wxString& a, const wxString& b);

/// Numbers that are in the order of the values, which makes long lists quick to sort: what differs in depth 0
/// needs no other look, what is equal there may differ in depth 1, and so on. 0 says that there is no more to
/// tell.
template <typename T>
[[nodiscard]] uint64_t GetRank(const T& /*value*/, std::size_t /*depth*/)
{
	return 0;
}

template <std::unsigned_integral T>
[[nodiscard]] uint64_t GetRank(const T& value, std::size_t depth)
{
	return depth == 0 ? value : 0;
}

[[nodiscard]] uint64_t GetRank(const wxString& name, std::size_t depth);
