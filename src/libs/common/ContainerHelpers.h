#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

/// Removes every element equal to the value and returns their number. The value is a copy, since it often
/// comes from the container itself.
template <typename Container>
std::size_t EraseValue(Container& container, typename Container::value_type value)
{
	return erase(container, value); // the one that the container's own header has
}

/// Removes the first element equal to the value, if there is one.
template <typename Container>
bool EraseFirstValue(Container& container, const typename Container::value_type& value)
{
	const auto found = std::ranges::find(container, value);
	if (found == container.end()) {
		return false;
	}
	container.erase(found);
	return true;
}

/// The one in the middle, or the lower of two. There must be a value.
template <typename Value>
Value GetMedian(std::vector<Value> values)
{
	const auto middle = values.begin() + static_cast<std::ptrdiff_t>((values.size() - 1) / 2);
	std::ranges::nth_element(values, middle);
	return *middle;
}
