#pragma once

#include <cstdint>

/// Destinations that are blocked, by their first four bytes. These are read like an IPv4 address: the first
/// is the most significant.
struct BlockedRange {
	uint32_t first = 0;
	uint32_t last = 0; ///< inclusive
};
