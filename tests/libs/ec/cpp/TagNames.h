#pragma once

#include <vector>

#include "libs/ec/cpp/ECTag.h"

/// The names of the children, in their order.
[[nodiscard]] inline std::vector<uint16_t> Names(const CECTag& tag)
{
	std::vector<uint16_t> names;
	for (const CECTag& child : tag.GetChildren()) {
		names.push_back(child.GetTagName());
	}
	return names;
}
