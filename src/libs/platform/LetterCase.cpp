/*
 * Maps single characters with one fixed C.UTF-8 table, which is made at the first call and kept
 * until the process ends. The program's own locale counts only when that table can't be had.
 */
#include "libs/platform/LetterCase.h"

#include <clocale>
#include <cwctype>

#include <locale.h>

namespace platform {

namespace {

/// Null when the system lacks it, which none does.
locale_t Table()
{
	static const locale_t table = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
	return table;
}

} // namespace

wchar_t ToLower(wchar_t character)
{
	const auto value = static_cast<wint_t>(character);
	return static_cast<wchar_t>(Table() != nullptr ? towlower_l(value, Table()) : std::towlower(value));
}

wchar_t ToUpper(wchar_t character)
{
	const auto value = static_cast<wint_t>(character);
	return static_cast<wchar_t>(Table() != nullptr ? towupper_l(value, Table()) : std::towupper(value));
}

} // namespace platform
