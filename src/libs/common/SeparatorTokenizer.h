#pragma once

#include <wx/string.h>

/// Splits a text at each separator; what stands between two of them may be empty.
class CSeparatorTokenizer {
public:
	CSeparatorTokenizer(const wxString& text, wxUniChar separator) : m_text(text), m_separator(separator) {}

	/// Empty texts once the end was reached.
	wxString GetNextToken()
	{
		const std::size_t start = m_position;
		const std::size_t end = m_text.find(m_separator, start);
		m_position = end == m_text.npos ? m_text.length() : end + 1;
		m_separatorCount += end == m_text.npos ? 0 : 1;
		return m_text.substr(start, end - start);
	}

	/// Costs less than to look at the remainder, which is a copy.
	[[nodiscard]] bool IsAtEnd() const { return m_position == m_text.length(); }
	[[nodiscard]] wxString GetRemainder() const { return m_text.substr(m_position); }
	/// The separators passed so far.
	[[nodiscard]] int GetSeparatorCount() const { return m_separatorCount; }

private:
	wxString m_text;
	wxUniChar m_separator;
	std::size_t m_position = 0;
	int m_separatorCount = 0;
};
