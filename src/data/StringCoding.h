#pragma once

#include <span>
#include <string>

#include "data/SafeFile.h"

/// A text as it stands in a file or packet, behind its length.
struct EncodedText {
	std::string bytes; ///< the mark included
	bool utf8 = false;
};

/// Writes the text up to its first zero character. What UTF-8 can't express falls back to ISO-8859-1, and
/// a text that ISO-8859-1 can't express comes out empty.
[[nodiscard]] EncodedText EncodeText(const wxString& text, StringEncoding encoding);

/// A leading mark selects UTF-8. Else optUTF8 tries it first, and ISO-8859-1 takes whatever is left.
[[nodiscard]] wxString DecodeText(std::span<const uint8_t> bytes, bool optUTF8);
