/*
 * Collects typed letters into a text and searches the rows for it, starting at the current one, so
 * a longer text may stay on the same row.
 */
#include "gui/list/TypeToSelect.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

/// @param start in lower case
bool BeginsWith(const wxString& text, const wxString& start)
{
	// The length is compared first, since std::equal would read past the end of a shorter text.
	return text.length() >= start.length() &&
	       std::equal(start.begin(), start.end(), text.begin(),
	           [](wxUniChar typed, wxUniChar found) { return typed == wxTolower(found); });
}

std::optional<std::size_t> FindText(
    const wxString& text, std::size_t from, std::size_t count, const CTypeToSelect::GetText& getText)
{
	for (std::size_t i = 0; i < count; ++i) {
		// From 8 of 10 rows this visits 8, 9, 0 and so on to 7. Without rows the loop never
		// divides by zero.
		const std::size_t position = (from + i) % count;
		if (BeginsWith(getText(position), text)) {
			return position;
		}
	}
	return {};
}

} // namespace

std::optional<std::size_t> CTypeToSelect::Type(wxUniChar typed, std::chrono::milliseconds now,
    std::size_t current, std::size_t count, const GetText& getText)
{
	if (!IsTyping(now)) {
		m_text.clear();
	}
	m_time = now;
	const wxString letter = wxString(typed).Lower();
	m_text += letter;
	auto found = FindText(m_text, current, count, getText);
	if (!found && m_text == letter + letter) { // the same letter again moves on to the next row
		found = FindText(letter, current + 1, count, getText);
		// Back to one letter, so that a third press moves on again.
		m_text = letter;
	} else if (!found) {
		m_text.RemoveLast();
	}
	return found;
}

bool CTypeToSelect::IsTyping(std::chrono::milliseconds now) const
{
	return !m_text.empty() && now - m_time <= 1500ms;
}
