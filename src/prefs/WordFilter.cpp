/*
 * Looks for any of the comma-separated words of a setting in a text, and cuts the setting again
 * only when it differs from the one cut last.
 */
#include "prefs/WordFilter.h"

#include <algorithm>

#include "libs/common/SeparatorTokenizer.h"

namespace {

wxString Prepared(const wxString& text)
{
	return text.Lower().Trim(true).Trim(false);
}

} // namespace

bool CWordFilter::Matches(const wxString& words, const wxString& text)
{
	if (words != m_setting) {
		Cut(words);
	}
	const wxString prepared = Prepared(text);
	return std::ranges::any_of(m_words, [&](const wxString& word) { return prepared.Contains(word); });
}

void CWordFilter::Cut(const wxString& words)
{
	m_setting = words;
	m_words.clear();
	if (words.empty()) {
		return;
	}
	// Of "a,,b,," this leaves "a,,b", so commas at the end add no empty word.
	const wxString used = words.substr(0, words.find_last_not_of(',') + 1); // npos + 1 is 0
	for (CSeparatorTokenizer pieces(used, ','); pieces.HasMore();) {
		m_words.push_back(Prepared(pieces.GetNextToken()));
	}
}
