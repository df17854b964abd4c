/*
 * Converts text to the bytes of a file or packet and back. Encoding falls back from UTF-8 to
 * ISO-8859-1 when the conversion yields nothing; decoding lets a leading mark decide and otherwise
 * tries UTF-8 only on request.
 */
#include "data/StringCoding.h"

#include <algorithm>
#include <string_view>

#include "libs/common/Bytes.h"
#include "libs/common/TextEncoding.h"

namespace {

/// Empty when a character lies beyond U+00FF.
std::string ToLatin1(const wxString& text)
{
	std::string bytes;
	for (const wxUniChar character : text) {
		if (character.GetValue() == 0) {
			break;
		}
		if (character.GetValue() > 0xFF) {
			return {};
		}
		bytes += static_cast<char>(character.GetValue());
	}
	return bytes;
}

wxString FromLatin1(std::span<const uint8_t> bytes)
{
	// Each byte becomes the character of the same number, 0xE9 giving U+00E9, so no input is
	// malformed here.
	return wxString(std::wstring(bytes.begin(), bytes.end()));
}

/// Empty for malformed bytes.
wxString FromStrictUtf8(std::string_view bytes)
{
	return StrictTextOf(bytes.substr(0, bytes.find('\0')));
}

} // namespace

EncodedText EncodeText(const wxString& text, StringEncoding encoding)
{
	if (encoding != EncodingUtf8 && encoding != EncodingUtf8Bom) {
		return {ToLatin1(text), false};
	}
	std::string bytes = text.utf8_string();
	if (bytes.empty() && !text.empty()) {
		return {ToLatin1(text), false};
	}
	// Without a zero, find gives npos, the largest size, and min keeps the full length.
	bytes.resize(std::min(bytes.find('\0'), bytes.size()));
	if (encoding == EncodingUtf8Bom) {
		bytes.insert(0, UTF8_MARK);
	}
	return {std::move(bytes), true};
}

wxString DecodeText(std::span<const uint8_t> bytes, bool optUTF8)
{
	const std::string_view text = AsCharacters(bytes);
	// Malformed bytes behind a mark give an empty text, without the fallback below.
	if (text.starts_with(UTF8_MARK)) {
		return FromStrictUtf8(text.substr(UTF8_MARK.size()));
	}
	if (optUTF8) {
		wxString decoded = FromStrictUtf8(text);
		if (!decoded.empty()) {
			return decoded;
		}
	}
	return FromLatin1(bytes);
}
