#include "data/Keywords.h"

#include <algorithm>

#include <wx/tokenzr.h>

#include "libs/common/Path.h"
#include "libs/platform/LetterCase.h"

namespace {

constexpr std::size_t MIN_BYTES = 3; ///< one character of Chinese is a word, two Latin letters are not

bool IsTypeExtension(const wxString& extension)
{
	return extension.length() == 3 || extension == "7z" || extension == "rm" || extension == "jpeg" ||
	       extension == "mpeg";
}

CPath StripFileTypeExtension(const CPath& name)
{
	const wxString extension = name.GetExt();
	if (extension == "gz" || extension == "bz2") {
		const CPath packed = name.RemoveExt();
		return packed.GetExt() == "tar" ? packed.RemoveExt() : packed;
	}
	return IsTypeExtension(extension) ? name.RemoveExt() : name;
}

} // namespace

wxString ToLowerCase(const wxString& text)
{
	std::wstring lower = text.ToStdWstring();
	std::ranges::transform(lower, lower.begin(), platform::ToLower);
	return lower;
}

std::vector<wxString> GetWords(const wxString& text, bool allowDuplicates)
{
	std::vector<wxString> words;
	wxStringTokenizer candidates(text, KEYWORD_SEPARATORS, wxTOKEN_STRTOK);
	while (candidates.HasMoreTokens()) {
		const wxString word = candidates.GetNextToken();
		if (word.utf8_string().size() < MIN_BYTES) {
			continue;
		}
		const wxString lower = ToLowerCase(word);
		if (!allowDuplicates) {
			std::erase(words, lower);
		}
		words.push_back(lower);
	}
	return words;
}

std::vector<wxString> GetFileKeywords(const CPath& fileName)
{
	return GetWords(StripFileTypeExtension(fileName).GetPrintable(), false);
}
