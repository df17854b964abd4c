#pragma once

#include <utility>
#include <vector>

#include <wx/string.h>

/// Texts such as "%PARTFILE", and what stands for each.
using Placeholders = std::vector<std::pair<wxString, wxString>>;

/// The text with its placeholders filled in, in one pass: a value that looks like a placeholder stays as it
/// is.
[[nodiscard]] wxString FillIn(const wxString& text, const Placeholders& values);
