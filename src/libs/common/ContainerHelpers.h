#pragma once

#include <algorithm>
#include <cstddef>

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
