#pragma once

#include <cstdint>

#include <wx/string.h>

#include "libs/common/Path.h"

/// A group of downloads with an incoming directory of its own.
struct CCategory {
	/// No other category ever has it, while their numbers change when one is removed. 0 for no category. The
	/// window doesn't know it.
	uint32_t id = 0;
	CPath incomingDir;
	wxString title;
	wxString comment;
	uint32_t color = 0;
	uint8_t priority = 0; ///< its downloads get: 1 low, 2 normal, 3 high, 4 automatic; 0 none
};
