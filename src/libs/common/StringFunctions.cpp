/*
 * Cleans, shortens and recodes short texts. The functions keep no state, and those for URLs work
 * on the UTF-8 bytes of a text rather than on its characters, so one character may become several
 * escapes.
 */
#include "libs/common/StringFunctions.h"

#include <algorithm>
#include <string>

#include <wx/uri.h>

#include "libs/common/Hex.h"
#include "libs/common/TextEncoding.h"

namespace {

uint16_t HexToInt(std::string_view digits)
{
	unsigned value = 0;
	for (const char character : digits) {
		const unsigned digit = HexDigitValue(static_cast<unsigned char>(character));
		if (digit > 15) {
			return 0;
		}
		value = value << 4 | digit;
	}
	// The cast keeps the low 16 bits: "1F" gives 31, and "12345" gives 0x2345.
	return static_cast<uint16_t>(value);
}

bool IsAlphanumeric(char character)
{
	// Clearing this bit turns "a" (0x61) into "A" (0x41). Digits are compared unchanged, since it
	// would move them too.
	const char upper = static_cast<char>(character & ~0x20);
	return (character >= '0' && character <= '9') || (upper >= 'A' && upper <= 'Z');
}

} // namespace

std::string_view Strip(std::string_view text)
{
	constexpr std::string_view WHITE_SPACE = " \t\n\v\f\r";
	// In a blank text nothing is found, and the huge result has to be cut to the size. The next
	// line then adds 1 to npos, which wraps to 0 and gives an empty text.
	text.remove_prefix(std::min(text.find_first_not_of(WHITE_SPACE), text.size()));
	return text.substr(0, text.find_last_not_of(WHITE_SPACE) + 1);
}

uint16_t HexPairToInt(const wxString& text)
{
	return HexToInt(text.utf8_string());
}

wxString EscapeURL(const wxString& text)
{
	std::string result;
	for (const char character : text.utf8_string()) {
		const auto byte = static_cast<unsigned char>(character);
		if (IsAlphanumeric(character)) {
			result += character;
		} else if (character == ' ' || (character >= '\t' && character <= '\r')) {
			result += '+';
		} else {
			result += '%' + ToHex({&byte, 1});
		}
	}
	return wxString::FromAscii(result.data(), result.size());
}

wxString UnescapeURL(const wxString& text)
{
	const std::string bytes = text.utf8_string();
	std::string result;
	for (std::size_t i = 0; i < bytes.size(); ++i) {
		// Both digits must be there, so a "%4" at the end stays. 0 stands for "%00" and for wrong
		// digits alike, and either way the "%" is kept. Results are not read again: "%2541"
		// becomes "%41".
		const uint16_t value =
		    bytes[i] == '%' && i + 2 < bytes.size() ? HexToInt(std::string_view(bytes).substr(i + 1, 2)) : 0;
		result += value != 0 ? static_cast<char>(value) : bytes[i];
		i += value != 0 ? 2 : 0;
	}
	return TextOfBytes(result);
}

wxString NormalizeURI(const wxString& uri)
{
	return wxURI(uri).BuildURI();
}

wxString OneLine(const wxString& text)
{
	wxString line;
	for (const wxUniChar character : text) {
		const wxUint32 code = character.GetValue();
		const bool isHalf = code >= 0xD800 && code < 0xE000; // a character's; the toolkit complains of each
		const bool isControl =
		    code < 0x20 || (code >= 0x7F && code < 0xA0) || code == 0x2028 || code == 0x2029 || isHalf;
		const bool isOrder = (code >= 0x202A && code <= 0x202E) || (code >= 0x2066 && code <= 0x2069) ||
		                     code == 0x200E || code == 0x200F || code == 0x061C;
		if (!isOrder) {
			line += isControl ? wxUniChar(' ') : character;
		}
	}
	return line;
}

wxString Shorten(const wxString& text, std::size_t length)
{
	// The ellipsis comes on top, so the result may have length + 1 characters.
	return text.length() <= length ? text : text.Left(length) + L"\u2026";
}
