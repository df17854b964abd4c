#include "libs/common/TextEncoding.h"

#include <algorithm>
#include <clocale>

#include <wx/strconv.h>

void InitTextEncoding()
{
	if (std::setlocale(LC_CTYPE, "C.UTF-8") == nullptr) {
		std::setlocale(LC_CTYPE, "en_US.UTF-8");
	}
	std::setlocale(LC_NUMERIC, "C");
	// each byte that is not UTF-8 becomes a private character, and that byte again
	static wxMBConvUTF8 fileNames(wxMBConvUTF8::MAP_INVALID_UTF8_TO_PUA);
	wxConvFileName = &fileNames;
}

wxString TextOfBytes(std::string_view bytes)
{
	const wxString text = wxString::FromUTF8(bytes.data(), bytes.size());
	return text.empty() ? wxString::From8BitData(bytes.data(), bytes.size()) : text;
}

wxString TextOfLines(std::string_view bytes)
{
	wxString text;
	while (!bytes.empty()) {
		const std::size_t length = std::min(bytes.find('\n'), bytes.size() - 1) + 1;
		text += TextOfBytes(bytes.substr(0, length));
		bytes.remove_prefix(length);
	}
	return text;
}
