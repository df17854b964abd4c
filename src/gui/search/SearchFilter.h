#pragma once

#include <memory>

#include <wx/string.h>

class CSearchFile;
class wxRegEx;

/// Which results the user wants to see, whatever the search has found.
class CSearchFilter {
public:
	/// Lets everything pass.
	CSearchFilter() = default;
	/// @param pattern a regular expression for a part of the name; without case
	CSearchFilter(const wxString& pattern, bool isInverted, bool hidesKnown);

	/// Not when the pattern is wrong.
	[[nodiscard]] bool IsValid() const;
	[[nodiscard]] bool Matches(const CSearchFile& result) const;

private:
	std::shared_ptr<wxRegEx> m_pattern; ///< null lets every name pass
	bool m_isInverted = false;
	bool m_hidesKnown = false;
};
