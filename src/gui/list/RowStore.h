#pragma once

#include <cstdint>

/// Names what a row shows: the id of a mirrored object, or two of them. Never a pointer, never a position.
using RowId = uint64_t;
