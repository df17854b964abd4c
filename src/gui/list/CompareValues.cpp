/*
 * Orders names by their lower-case characters, and packs the same order into numbers for sorting.
 */
#include "gui/list/CompareValues.h"

#include <cwctype>

#include <wx/string.h>

namespace {

wint_t Lower(wchar_t character)
{
	if (character < 0x80) { // most are, and long lists compare many
		return character >= L'A' && character <= L'Z' ? character + (L'a' - L'A') : character;
	}
	return std::towlower(character);
}

} // namespace

template <>
int CompareValues(const wxString& a, const wxString& b)
{
	const wchar_t* left = a.wx_str();
	const wchar_t* right = b.wx_str();
	while (*left != 0 && (*left == *right || Lower(*left) == Lower(*right))) {
		++left;
		++right;
	}
	return CompareValues(Lower(*left), Lower(*right));
}

uint64_t GetRank(const wxString& name, std::size_t depth)
{
	constexpr std::size_t CHARACTERS = 3; // of 21 bits
	uint64_t rank = 0;
	for (std::size_t i = depth * CHARACTERS; i < (depth + 1) * CHARACTERS; ++i) {
		// Three times 21 bits fill 63 of 64, the first character highest. Past the end 0 goes in,
		// so "ab" ranks below "abc"; depth 1 takes characters 3 to 5.
		rank = rank << 21 | (i < name.length() ? Lower(name.wx_str()[i]) : 0);
	}
	return rank;
}
