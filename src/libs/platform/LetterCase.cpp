#include "libs/platform/LetterCase.h"

#include <clocale>
#include <cwctype>

#include <locale.h>

namespace platform {

wchar_t ToLower(wchar_t character)
{
	static const locale_t table = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
	const auto value = static_cast<wint_t>(character);
	return static_cast<wchar_t>(table != nullptr ? towlower_l(value, table) : std::towlower(value));
}

} // namespace platform
