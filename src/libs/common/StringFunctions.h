#pragma once

#include <cstdint>
#include <string_view>

#include <wx/string.h>

/// The text without white space at its ends.
[[nodiscard]] std::string_view Strip(std::string_view text);

/// The value of hexadecimal digits, of the last four when there are more; 0 when any character is no digit.
[[nodiscard]] uint16_t HexPairToInt(const wxString& text);

/// Letters and digits stay, white space becomes "+", every other byte of the UTF-8 text becomes %XX.
[[nodiscard]] wxString EscapeURL(const wxString& text);

/// Turns every %XX into its byte, except %00. Bytes that are no UTF-8 are taken as ISO-8859-1.
[[nodiscard]] wxString UnescapeURL(const wxString& text);

/// The URI put together again from what was recognised in it.
[[nodiscard]] wxString NormalizeURI(const wxString& uri);

/// The text as it can be shown: with a blank for every control character and line break, so that it fills one
/// line, and without the characters that order others, with which "fdp.exe" reads as "exe.pdf".
[[nodiscard]] wxString OneLine(const wxString& text);

/// The beginning of a text that is longer than that, with an ellipsis.
/// @param length without one, what fits a tab, a menu or a choice
[[nodiscard]] wxString Shorten(const wxString& text, std::size_t length = 40);
