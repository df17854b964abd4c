#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include <wx/string.h>

/// Upper-case hexadecimal digits.
[[nodiscard]] wxString EncodeBase16(std::span<const uint8_t> data);
/// Nothing for an odd number of characters. Characters that are no digits give worthless bytes, not an error.
[[nodiscard]] std::vector<uint8_t> DecodeBase16(const wxString& text);

/// Upper case and without padding: 20 bytes are 32 characters.
[[nodiscard]] wxString EncodeBase32(std::span<const uint8_t> data);
/// Takes either case; nothing when any other character is in the text. Bits that fill no byte are dropped.
[[nodiscard]] std::vector<uint8_t> DecodeBase32(const wxString& text);

/// Ends every line of 72 characters with a line feed.
[[nodiscard]] wxString EncodeBase64(std::span<const uint8_t> data);
/// Passes over lines that begin with "-" and characters outside the alphabet; nothing when a single
/// character is left over.
[[nodiscard]] std::vector<uint8_t> DecodeBase64(const wxString& text);
