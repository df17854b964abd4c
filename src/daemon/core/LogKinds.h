#pragma once

#include "libs/common/Log.h"

// How the daemon's own messages are written.

inline constexpr LogOptions LOG_CONSOLE{.toStdout = true};
inline constexpr LogOptions LOG_CRITICAL_CONSOLE{.critical = true, .toStdout = true};
