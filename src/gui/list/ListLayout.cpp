#include "gui/list/ListLayout.h"

#include <algorithm>

std::vector<SortKey> OrderAfterClick(std::vector<SortKey> order, std::size_t column, bool hasSecond)
{
	if (order.empty()) {
		order.emplace_back(); // what a new list is sorted by
	}
	const auto old =
	    std::find_if(order.begin(), order.end(), [&](const SortKey& key) { return key.column == column; });
	SortKey next = old == order.end() ? SortKey{column} : *old;
	if (old == order.begin()) { // clicked again
		if (next.isDescending) {
			next.isSecond = hasSecond && !next.isSecond;
		}
		next.isDescending = !next.isDescending;
	}
	return OrderBy(std::move(order), next);
}

std::vector<SortKey> OrderBy(std::vector<SortKey> order, const SortKey& key)
{
	std::erase_if(order, [&](const SortKey& other) { return other.column == key.column; });
	order.insert(order.begin(), key);
	return order;
}
