#pragma once

#include <cstdint>

#include <wx/string.h>

/// What a peer says of its program.
struct ClientProgram {
	uint8_t software = 0; ///< the code that ClientSoftwareToString names
	uint32_t version = 0;
	wxString versionText;
	wxString system;
};
