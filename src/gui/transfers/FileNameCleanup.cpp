/*
 * Turns a file name into a readable title while keeping its extension apart. The order of the
 * steps matters: the abbreviations are searched in lower case, so the text is lowered before, and
 * "By" can be put back only after WithCapitals has produced it.
 */
#include "gui/transfers/FileNameCleanup.h"

#include <string_view>

#include "libs/platform/LetterCase.h"

namespace {

bool IsNameSeparator(wchar_t character)
{
	return std::wstring_view(L" \"(),-.[]{}").find(character) != std::wstring_view::npos;
}

bool IsDecimalDigit(wchar_t character)
{
	return character >= L'0' && character <= L'9';
}

/// @param isNumbered whether a digit may follow the word, as in "cd1"
void ReplaceWholeWord(
    std::wstring& text, std::wstring_view word, std::wstring_view replacement, bool isNumbered)
{
	// The search goes on behind the word, also after a replacement. This fits because in each call
	// here the replacement is as long as the word.
	for (std::size_t at = text.find(word); at != std::wstring::npos; at = text.find(word, at + word.size())) {
		const std::size_t end = at + word.size();
		// Both sides are checked, so "cd" isn't found within "vcd", while "cd1" matches when
		// isNumbered is set.
		const bool isStart = at == 0 || IsNameSeparator(text[at - 1]);
		const bool isEnd =
		    end == text.size() || IsNameSeparator(text[end]) || (isNumbered && IsDecimalDigit(text[end]));
		if (isStart && isEnd) {
			text.replace(at, word.size(), replacement);
		}
	}
}

/// One space between words, none at the ends, and each word with a capital.
std::wstring WithCapitals(const std::wstring& text)
{
	std::wstring result;
	bool isWordStart = true;
	for (const wchar_t character : text) {
		if (character == L' ' && (result.empty() || result.back() == L' ')) {
			continue;
		}
		if (character == L'.' && !result.empty() && result.back() == L' ') {
			result.pop_back();
		}
		result += isWordStart ? platform::ToUpper(character) : character;
		// Not only spaces begin a word: "rock-roll" becomes "Rock-Roll".
		isWordStart = IsNameSeparator(character);
	}
	if (!result.empty() && result.back() == L' ') {
		result.pop_back();
	}
	return result;
}

wxString Lower(wxString text)
{
	// The reference writes each lowered character back into text, which is a copy of the caller's
	// string.
	for (wxUniCharRef character : text) {
		character = platform::ToLower(static_cast<wchar_t>(character.GetValue()));
	}
	return text;
}

} // namespace

wxString TidyFileName(const wxString& name)
{
	const std::size_t dot = name.rfind('.');
	// A dot at the very beginning starts no extension, so ".hidden" is treated as a name without
	// one.
	const bool hasExtension = dot != wxString::npos && dot > 0;
	const wxString extension = hasExtension ? Lower(name.substr(dot)) : wxString();
	wxString text = hasExtension ? name.substr(0, dot) : name;
	if (hasExtension) {
		text.Replace(".", " ");
	}
	text.Replace("_", " ");
	text.Replace("%20", " ");
	text = Lower(text);
	text.Replace("xxx", "XXX");
	text.Replace("[]", "");
	text.Replace("()", "");
	std::wstring words = text.ToStdWstring();
	ReplaceWholeWord(words, L"cd", L"CD", true);
	ReplaceWholeWord(words, L"vcd", L"VCD", true);
	ReplaceWholeWord(words, L"dvd", L"DVD", true);
	ReplaceWholeWord(words, L"iso", L"ISO", false);
	ReplaceWholeWord(words, L"pc", L"PC", false);
	// A name of a single character stays in lower case.
	if (words.size() > 1) {
		words = WithCapitals(words);
	}
	ReplaceWholeWord(words, L"By", L"by", false);
	return words + extension;
}
