#pragma once

#include <string_view>

#include <wx/string.h>

/// Some programs begin a UTF-8 text with these bytes.
inline constexpr std::string_view UTF8_MARK = "\xEF\xBB\xBF";

/// Makes the program's text UTF-8 whatever the user's locale says, numbers are written with a decimal point,
/// and files with names that are not UTF-8 can be opened. Call it first thing in main, before threads, and
/// again after everything that sets a locale: a graphical toolkit's start, the choice of a language.
void InitTextEncoding();

/// In file names, a byte that is no UTF-8 is the character with this number and its own added.
inline constexpr wchar_t FIRST_RAW_BYTE = 0x100000;

/// The text of bytes in that encoding; "" when they are none. The toolkit by itself also reads characters
/// that don't exist, and can't write them again.
[[nodiscard]] wxString StrictTextOf(std::string_view bytes, const wxMBConv& encoding = wxConvUTF8);
/// The text of bytes from outside: UTF-8, or ISO-8859-1 when they are none.
[[nodiscard]] wxString TextOfBytes(std::string_view bytes);
/// The same for each line of a file by itself.
[[nodiscard]] wxString TextOfLines(std::string_view bytes);
