#pragma once

#include <cstdint>

#include <wx/socket.h>

/// An address on the ordinary network: where the remote control listens.
class tarvoIPV4Address : public wxIPV4address {
public:
	/// False for an empty text, which changes nothing.
	bool Hostname(const wxString& name) { return !name.empty() && wxIPV4address::Hostname(name); }
	/// The first part of the dotted form is the lowest byte. False for 0, which changes nothing.
	bool Hostname(uint32_t address);
	[[nodiscard]] wxString Hostname() const { return wxIPV4address::Hostname(); }
};
