#include "daemon/core/VersionCheck.h"

#include <wx/tokenzr.h>

std::optional<ProgramVersion> ParseVersion(const wxString& text)
{
	ProgramVersion version;
	wxStringTokenizer fields(text, ".", wxTOKEN_RET_EMPTY);
	for (unsigned long& number : version) {
		const wxString field = fields.GetNextToken();
		if (field.empty() || field.find_first_not_of("0123456789") != wxString::npos ||
		    !field.ToULong(&number)) {
			return std::nullopt;
		}
	}
	return version;
}
