#pragma once

#include <cstdint>
#include <list>
#include <vector>

#include <wx/string.h>

/// A part of a search: a text to be found, or what joins two parts.
struct SearchItem {
	/// Servers and Kad know the first three by number.
	enum Kind : uint8_t { And = 0, Or = 1, Not = 2, Text };

	Kind kind = Text;
	wxString text; ///< only of a text

	[[nodiscard]] bool operator==(const SearchItem&) const = default;
};

/// Operators stand before their two operands: "a AND b" is And, a, b.
using CSearchExpr = std::list<SearchItem>;

struct ParsedSearch {
	CSearchExpr expression;
	std::vector<wxString> errors; ///< for the user; the expression is worth nothing when there is one
};

/// Reads what the user typed: words and phrases in quotes, AND, OR, NOT and parentheses, or the hash link of
/// one file. Words that stand side by side must all be found; NOT comes before AND, and AND before OR.
[[nodiscard]] ParsedSearch ParseSearchExpression(const wxString& text);

/// The same for a text that a user has typed or pasted. What is no expression and has no AND, OR or NOT is
/// the name of something, such as "Blade Runner (1982)": its words count, and nothing else.
[[nodiscard]] ParsedSearch ReadSearchText(const wxString& typed);
