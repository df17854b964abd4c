#pragma once

#include <utility>
#include <vector>

#include <wx/string.h>

/// Texts such as "%PARTFILE", and what stands for each.
using Placeholders = std::vector<std::pair<wxString, wxString>>;

/// The text with its placeholders filled in, in one pass: a value that looks like a placeholder stays as it
/// is.
[[nodiscard]] wxString FillIn(const wxString& text, const Placeholders& values);

/// The words of a command, filled in. No value adds an argument, an option or, in a text that a shell is to
/// run, a command: there it is quoted, or a variable that is called like the placeholder without its "%".
[[nodiscard]] std::vector<wxString> FillInCommand(
    const std::vector<wxString>& words, const Placeholders& values);
