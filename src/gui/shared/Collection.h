#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "app/LinkBuilder.h"

/// The files that a collection names, which is a file of links or of records. What is no sensible file is
/// left out, and so is everything behind a broken record.
[[nodiscard]] std::vector<LinkedFile> ReadCollection(std::span<const uint8_t> content);
