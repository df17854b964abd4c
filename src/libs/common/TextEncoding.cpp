#include "libs/common/TextEncoding.h"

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
