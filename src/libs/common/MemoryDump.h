#pragma once

#include <cstdint>
#include <span>

#include <wx/string.h>

/// Lines of 16 bytes, in hexadecimal and as characters.
/// @param title stands before the first line, with the flag; both are left out when it is empty
[[nodiscard]] wxString DumpMemoryToText(
    std::span<const uint8_t> data, const wxString& title = "", bool ok = true);

// Both print on standard output.
void DumpMemory(std::span<const uint8_t> data, const wxString& title = "", bool ok = true);
void PrintHexWords(std::span<const uint32_t> words);
