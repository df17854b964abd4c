#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "app/LinkBuilder.h"

struct Collection {
	std::vector<LinkedFile> files;
	bool isWhole = true; ///< else it ends too early, or a record is broken: there were more files
};

/// The files that a collection names, which is a file of links or of records. What is no sensible file is
/// left out, and so is everything behind a broken record.
[[nodiscard]] Collection ReadCollection(std::span<const uint8_t> content);
