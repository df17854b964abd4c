#pragma once

#include <cstdint>

#include <wx/string.h>

#include "libs/common/Path.h"

/// A group of downloads with an incoming directory of its own.
struct CCategory {
	CPath incomingDir;
	wxString title;
	wxString comment;
	uint32_t color = 0;
	uint8_t priority = 0; ///< its downloads get: 1 low, 2 normal, 3 high, 4 automatic; 0 none
};
