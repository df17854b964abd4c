#pragma once

#include <vector>

#include <wx/string.h>

class CPath;

/// What stands between blanks, brackets and the like.
[[nodiscard]] std::vector<wxString> SplitWords(
    const wxString& text, const char* separators = " ()[]{}<>,._-!?:;\\/\"");

[[nodiscard]] wxString ToLowerCase(const wxString& text);

/// The text in the one form in which names are told to others and searched for, as people write the same name
/// in many: a letter and its accent are one character, of all apostrophes, quotes, dashes and blanks there are
/// only those of a keyboard, and no marks that nobody sees.
[[nodiscard]] wxString ToCommonForm(const wxString& text);

/// The common form in small letters, the same on every node: keywords are hashed and names compared in it.
[[nodiscard]] wxString ToComparableForm(const wxString& text);

/// The name by which servers and Kademlia know a file of ours.
[[nodiscard]] wxString GetPublicName(const CPath& fileName);

/// The words of a text by which Kademlia finds files, in comparable form. Short ones don't count.
/// @param allowDuplicates otherwise a word stands where it comes last
[[nodiscard]] std::vector<wxString> GetWords(const wxString& text, bool allowDuplicates);

/// All that stands between signs of any kind, however short it is: "l'été" has two parts. In comparable form.
[[nodiscard]] std::vector<wxString> GetParts(const wxString& text);

/// The words under which a file is published: those of its name without the extension of its type, and their
/// parts.
[[nodiscard]] std::vector<wxString> GetFileKeywords(const CPath& fileName);
