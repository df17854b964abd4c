#pragma once

#include <cstdint>

/// By how much a peer gets his turn sooner for what he gave us: 1 to 10.
/// @param downloaded bytes from him, of all times
/// @param uploaded bytes to him
[[nodiscard]] float GetCreditRatio(uint64_t downloaded, uint64_t uploaded);
