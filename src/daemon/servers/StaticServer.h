#pragma once

#include <cstdint>
#include <optional>

#include <wx/string.h>

#include "libs/i2p/I2PAddress.h"

/// A server that the user keeps in "staticservers.dat".
struct StaticServer {
	CI2PAddress destination;
	uint32_t preference = 0;
	wxString name; ///< may hold commas
};

/// Destination, preference and name, with commas between them. Nothing for a comment or a damaged line.
[[nodiscard]] std::optional<StaticServer> ReadStaticServer(const wxString& line);
