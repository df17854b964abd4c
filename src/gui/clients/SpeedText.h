#pragma once

#include <wx/string.h>

/// How lists tell a speed, such as "1.5 kB/s".
[[nodiscard]] wxString GetSpeedText(double kilobytes);
