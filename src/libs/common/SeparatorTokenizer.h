#pragma once

#include <algorithm>

#include <wx/string.h>

/// Splits a text at each separator; what stands between two of them may be empty. Strangers write texts with
/// millions of separators, for which the toolkit's functions need hours.
class CSeparatorTokenizer {
public:
	CSeparatorTokenizer(const wxString& text, wxUniChar separator) : m_text(text), m_separator(separator) {}

	/// Also behind a separator at the end.
	[[nodiscard]] bool HasMore() const { return m_position <= m_text.length(); }
	/// Empty texts once the end was reached.
	wxString GetNextToken()
	{
		const std::size_t start = std::min(m_position, m_text.length());
		const std::size_t end = std::min(m_text.find(m_separator, start), m_text.length());
		m_position = end + 1;
		m_separatorCount += end < m_text.length() ? 1 : 0;
		return m_text.substr(start, end - start);
	}
	/// The same without the blanks around it.
	wxString GetNextTrimmed()
	{
		const wxString token = GetNextToken();
		return token.empty() ? token : token.Strip(wxString::both);
	}

	[[nodiscard]] wxString GetRemainder() const { return m_text.Mid(m_position); }
	/// The separators passed so far.
	[[nodiscard]] int GetSeparatorCount() const { return m_separatorCount; }

private:
	wxString m_text;
	wxUniChar m_separator;
	std::size_t m_position = 0; ///< behind the end once all was taken
	int m_separatorCount = 0;
};
