#pragma once

#include <cstdint>
#include <span>

#include "data/MD4Hash.h"

/// The MD4 digest, by which the network knows files and their parts.
[[nodiscard]] CMD4Hash CalculateMD4(std::span<const uint8_t> data);
