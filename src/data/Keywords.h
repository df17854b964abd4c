#pragma once

#include <vector>

#include <wx/string.h>

class CPath;

/// The words of a text by which Kademlia finds files, in lower case. Short ones don't count.
/// @param allowDuplicates otherwise a word stands where it comes last
[[nodiscard]] std::vector<wxString> GetWords(const wxString& text, bool allowDuplicates);

/// The words under which a file is published: those of its name without the extension of its type.
[[nodiscard]] std::vector<wxString> GetFileKeywords(const CPath& fileName);
