#pragma once

#include <vector>

#include <wx/string.h>

class CPath;

/// What stands between the words of a name.
inline constexpr const char* KEYWORD_SEPARATORS = " ()[]{}<>,._-!?:;\\/\"";

/// The text in small letters, the same on every node: keywords are hashed and compared in this form.
[[nodiscard]] wxString ToLowerCase(const wxString& text);

/// The words of a text by which Kademlia finds files, in lower case. Short ones don't count.
/// @param allowDuplicates otherwise a word stands where it comes last
[[nodiscard]] std::vector<wxString> GetWords(const wxString& text, bool allowDuplicates);

/// The words under which a file is published: those of its name without the extension of its type.
[[nodiscard]] std::vector<wxString> GetFileKeywords(const CPath& fileName);
