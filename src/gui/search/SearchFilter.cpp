#include "gui/search/SearchFilter.h"

#include <wx/log.h>
#include <wx/regex.h>

#include "data/Keywords.h"
#include "gui/mirror/SearchFile.h"
#include "libs/platform/LetterCase.h"

namespace {

/// Strangers write names that patterns like "([a-z]+ ?)+[0-9]" need a tenth of a second for, each of them.
/// None that the user wants to see takes so many steps.
constexpr const char* MOST_STEPS = "(*LIMIT_MATCH=5000)";

/// In Turkish "I" is the capital of a letter of its own.
wxString WithOneSmallI(wxString text)
{
	text.Replace(L"\u0131", "i");
	return text;
}

/// Names are compared in small letters. In the pattern "\\S" isn't "\\s"; for plain letters the toolkit
/// ignores case.
wxString ToComparablePattern(const wxString& pattern)
{
	wxString comparable = ToCommonForm(pattern);
	for (wxUniCharRef character : comparable) {
		if (!character.IsAscii()) {
			character = platform::ToLower(static_cast<wchar_t>(character.GetValue()));
		}
	}
	return WithOneSmallI(comparable);
}

} // namespace

CSearchFilter::CSearchFilter(const wxString& pattern, bool isInverted, bool hidesKnown)
    : m_isInverted(isInverted), m_hidesKnown(hidesKnown)
{
	if (!pattern.empty()) {
		const wxLogNull quiet; // the toolkit complains of each mistake
		m_pattern = std::make_shared<wxRegEx>(
		    MOST_STEPS + ToComparablePattern(pattern), wxRE_EXTENDED | wxRE_ICASE | wxRE_NOSUB);
	}
}

bool CSearchFilter::IsValid() const
{
	return !m_pattern || m_pattern->IsValid();
}

bool CSearchFilter::Matches(const CSearchFile& result) const
{
	if (m_hidesKnown && result.status != FoundFileState::New) {
		return false;
	}
	if (!m_pattern || !m_pattern->IsValid()) {
		return true;
	}
	const wxLogNull quiet; // also of patterns that run away, for each row
	return m_pattern->Matches(WithOneSmallI(ToComparableForm(result.name))) != m_isInverted;
}
