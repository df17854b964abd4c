#pragma once

#include <cstdint>
#include <optional>

#include <wx/string.h>

// IPv4 addresses, for the proxy between us and the router. The first number of "10.0.0.1" is the lowest byte.

/// Nothing for anything but four numbers up to 255. Blanks around them are all right.
[[nodiscard]] std::optional<uint32_t> StringIPtoUint32(const wxString& text);

/// Peers are never on the local network.
[[nodiscard]] constexpr bool IsLanIP(uint32_t)
{
	return false;
}

/// False for addresses that no host can have.
/// @param filterLanIPs refuse those of local networks as well
[[nodiscard]] bool IsGoodIP(uint32_t ip, bool filterLanIPs);
