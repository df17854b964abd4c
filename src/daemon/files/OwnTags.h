#pragma once

#include <cstdint>

// Tags that stand only in the records of this daemon. Nobody else is told of them.

inline constexpr uint8_t TAG_FILEORIGIN = 0x5A;    ///< see FileOrigin
inline constexpr uint8_t TAG_DOWNLOADSTART = 0x5B; ///< when the user has begun it, in seconds since 1970
inline constexpr uint8_t TAG_CATEGORYID = 0x5C;    ///< see CCategory
inline constexpr uint8_t TAG_LINK = 0x5D;          ///< that has named sources of a download
inline constexpr uint8_t TAG_AUTOSWAP = 0x5E;      ///< sources of other downloads come to this one
