#pragma once

#include <cstdint>

#include <wx/string.h>

[[nodiscard]] double Kilobytes(uint64_t bytes);
/// How lists tell a speed, such as "1.5 kB/s".
[[nodiscard]] wxString GetSpeedText(double kilobytes);
