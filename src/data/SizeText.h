#pragma once

#include <cstdint>

#include <wx/string.h>

// Amounts as short texts for the user, such as "1.50 MB". A kB has 1024 bytes.

[[nodiscard]] wxString FormatByteCount(uint64_t bytes);
/// As long as most of them are, for whoever makes room.
[[nodiscard]] wxString GetUsualByteCount();
[[nodiscard]] wxString FormatSpeed(uint32_t bytesPerSecond);
/// A count in thousands, millions and so on: "1.23M".
[[nodiscard]] wxString FormatShortNumber(uint64_t count);
/// @param milliseconds only shown below a minute
[[nodiscard]] wxString FormatDuration(uint32_t seconds, uint16_t milliseconds = 0);

/// Bytes in a unit: 0 for bytes, then kB, MB and GB. An unknown unit gives the largest number.
[[nodiscard]] uint32_t GetSizeUnitMultiplier(uint8_t unit);
