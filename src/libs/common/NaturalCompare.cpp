/*
 * Compares two texts token by token, a token being a run of digits or a run of other characters up
 * to a delimiter. Both views shrink from the front as tokens are taken, until a pair differs or a
 * text is used up.
 */
#include "libs/common/NaturalCompare.h"

#include <algorithm>
#include <string_view>

namespace {

using std::wstring_view;

bool IsDigit(wchar_t character)
{
	return character >= '0' && character <= '9';
}

bool IsDelimiter(wchar_t character)
{
	// Letters beyond ASCII are neither digits nor delimiters, so they belong to words.
	const bool isAlphanumeric = IsDigit(character) || (character >= 'A' && character <= 'Z') ||
	                            (character >= 'a' && character <= 'z');
	return (character >= '\t' && character <= '\r') ||
	       (character >= ' ' && character <= '~' && !isAlphanumeric);
}

/// Takes a run of digits or a word from the front of the text; nothing at its end.
wstring_view TakeToken(wstring_view& text)
{
	text.remove_prefix(static_cast<std::size_t>(std::ranges::find_if_not(text, IsDelimiter) - text.begin()));
	const bool isNumber = !text.empty() && IsDigit(text.front());
	// A change between digits and other characters also ends a token: "file10b" gives "file", "10"
	// and "b".
	const auto end =
	    std::ranges::find_if(text, [&](wchar_t c) { return IsDelimiter(c) || IsDigit(c) != isNumber; });
	const wstring_view token = text.substr(0, static_cast<std::size_t>(end - text.begin()));
	text.remove_prefix(token.size());
	return token;
}

int CompareNumbers(wstring_view first, wstring_view second)
{
	first.remove_prefix(std::min(first.find_first_not_of('0'), first.size()));
	second.remove_prefix(std::min(second.find_first_not_of('0'), second.size()));
	// Without leading zeros the longer number is the larger, so "2" comes before "10". Nothing is
	// converted, hence no run of digits can overflow.
	return first.size() != second.size() ? (first.size() < second.size() ? -1 : 1) : first.compare(second);
}

bool IsNumber(wstring_view token)
{
	return token.empty() || IsDigit(token.front());
}

int Compare(wstring_view first, wstring_view second)
{
	while (true) {
		const wstring_view a = TakeToken(first);
		const wstring_view b = TakeToken(second);
		const int order = IsNumber(a) && IsNumber(b) ? CompareNumbers(a, b) : a.compare(b);
		if (order != 0 || a.empty() || b.empty()) {
			return std::clamp(order, -1, 1);
		}
	}
}

wstring_view ViewOf(const wxString& text)
{
	// The view borrows the string's buffer, so the string must outlive the comparison.
	return {text.wc_str(), text.length()};
}

} // namespace

int NaturalCompare(const wxString& first, const wxString& second)
{
	return Compare(ViewOf(first), ViewOf(second));
}

int NaturalCompareNoCase(const wxString& first, const wxString& second)
{
	return NaturalCompare(first.Lower(), second.Lower());
}
