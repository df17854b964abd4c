#include "libs/common/TextEncoding.h"

#include <algorithm>
#include <array>
#include <clocale>
#include <cwchar>
#include <string>

#include <wx/strconv.h>

namespace {

/// The toolkit also reads numbers that no character has, and reports a failure whenever it has to write one.
bool IsCharacter(char32_t number)
{
	return number <= 0x10FFFF;
}

/// UTF-8, in which each byte that is none becomes a private character, and that byte again. Only bytes from
/// 0x80 on come to that: a private character that stands for an ASCII byte was made up, to bring a "/" past
/// all checks.
class FileNameEncoding : public wxMBConvUTF8 {
public:
	FileNameEncoding() : wxMBConvUTF8(MAP_INVALID_UTF8_TO_PUA) {}
	[[nodiscard]] wxMBConv* Clone() const override { return new FileNameEncoding; }

	std::size_t ToWChar(
	    wchar_t* to, std::size_t toLength, const char* from, std::size_t fromLength) const override
	{
		const std::size_t length = wxMBConvUTF8::ToWChar(nullptr, 0, from, fromLength);
		if (length == wxCONV_FAILED) {
			return length;
		}
		std::wstring read(length, L'\0');
		(void)wxMBConvUTF8::ToWChar(read.data(), length, from, fromLength);
		std::wstring name;
		for (const wchar_t character : read) {
			if (IsCharacter(character)) {
				name += character;
			} else {
				AddRawBytes(name, character);
			}
		}
		if (to != nullptr) {
			if (name.size() > toLength) {
				return wxCONV_FAILED;
			}
			std::ranges::copy(name, to);
		}
		return name.size();
	}

	std::size_t FromWChar(
	    char* to, std::size_t toLength, const wchar_t* from, std::size_t fromLength) const override
	{
		std::wstring name(from, fromLength == wxNO_LEN ? std::wcslen(from) + 1 : fromLength);
		std::ranges::replace_if(name, StandsForASCII, REPLACEMENT_CHARACTER);
		return wxMBConvUTF8::FromWChar(to, toLength, name.data(), name.size());
	}

private:
	static constexpr wchar_t REPLACEMENT_CHARACTER = 0xFFFD;

	static bool StandsForASCII(wchar_t character)
	{
		return character >= FIRST_RAW_BYTE && character < FIRST_RAW_BYTE + 0x80;
	}

	void AddRawBytes(std::wstring& name, wchar_t number) const
	{
		std::array<char, 6> bytes{};
		const std::size_t count = wxMBConvUTF8::FromWChar(bytes.data(), bytes.size(), &number, 1);
		for (const char byte : std::string_view(bytes.data(), count)) {
			name += FIRST_RAW_BYTE + static_cast<unsigned char>(byte);
		}
	}
};

} // namespace

void InitTextEncoding()
{
	if (std::setlocale(LC_CTYPE, "C.UTF-8") == nullptr) {
		std::setlocale(LC_CTYPE, "en_US.UTF-8");
	}
	std::setlocale(LC_NUMERIC, "C");
	static FileNameEncoding fileNames;
	wxConvFileName = &fileNames;
}

wxString StrictTextOf(std::string_view bytes, const wxMBConv& encoding)
{
	wxString text(bytes.data(), encoding, bytes.size());
	const std::wstring_view characters(text.wc_str(), text.length());
	if (!std::ranges::all_of(characters, IsCharacter)) {
		text.clear();
	}
	return text;
}

wxString TextOfBytes(std::string_view bytes)
{
	const wxString text = StrictTextOf(bytes);
	return text.empty() ? wxString::From8BitData(bytes.data(), bytes.size()) : text;
}

wxString TextOfLines(std::string_view bytes)
{
	wxString text = StrictTextOf(bytes); // a log of many megabytes: line by line it would take seconds
	if (!text.empty()) {
		return text;
	}
	text.reserve(bytes.size());
	while (!bytes.empty()) {
		const std::size_t length = std::min(bytes.find('\n'), bytes.size() - 1) + 1;
		text += TextOfBytes(bytes.substr(0, length));
		bytes.remove_prefix(length);
	}
	return text;
}
