#pragma once

#include <vector>

#include <wx/string.h>

/// Finds the words of a filter setting in a text, without regard to case.
class CWordFilter {
public:
	/// @param words with commas between them; an empty one between two commas is found in every text
	[[nodiscard]] bool Matches(const wxString& words, const wxString& text);

private:
	void Cut(const wxString& words);

	wxString m_setting; ///< that m_words were cut from
	std::vector<wxString> m_words;
};
