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
	while (*left != 0 && Lower(*left) == Lower(*right)) {
		++left;
		++right;
	}
	return CompareValues(Lower(*left), Lower(*right));
}
