#pragma once

#include <iosfwd>
#include <optional>

#include <wx/string.h>

/// Asks for the remote control's password on the console, without showing what is typed. Returns its MD5
/// digest as 32 upper-case hexadecimal digits; nothing when the input ends first.
[[nodiscard]] std::optional<wxString> GetPassword();

/// The same from any stream.
[[nodiscard]] std::optional<wxString> GetPassword(std::istream& in, std::ostream& out);
