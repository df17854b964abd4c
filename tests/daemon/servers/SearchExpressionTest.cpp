/*
 * Checks how typed search text becomes a list of operators and texts in prefix order, and which
 * messages come out when it cannot be read. Parse runs the strict parser, while the last test goes
 * through ReadSearchText, which puts up with more. Both results pass through TextOf, which writes
 * errors and items into one string, so that each case is a pair of input and expected line.
 */
#include "daemon/servers/SearchExpression.h"

#include <gtest/gtest.h>

#include "support/Mutate.h"

namespace {

/// "AND OR a b 'c d'", or the errors.
std::string TextOf(const ParsedSearch& search)
{
	std::string result;
	for (const wxString& error : search.errors) {
		result += "! " + error.utf8_string() + " ";
	}
	for (const SearchItem& item : search.expression) {
		switch (item.kind) {
		case SearchItem::And:
			result += "AND ";
			break;
		case SearchItem::Or:
			result += "OR ";
			break;
		case SearchItem::Not:
			result += "NOT ";
			break;
		case SearchItem::Text:
			// The quotes make an empty text visible as '' and show where a text with spaces ends.
			result += "'" + item.text.utf8_string() + "' ";
		}
	}
	// Drops the trailing space. With neither errors nor items the size is 0 and the subtraction
	// wraps to the largest value, which substr takes as "up to the end", so the result is empty.
	return result.substr(0, result.size() - 1);
}

std::string Parse(const wxString& text)
{
	return TextOf(ParseSearchExpression(text));
}

// Has 32 hexadecimal digits after the prefix. The cases below depend on that length: with one
// digit more it is an ordinary word, which may be followed by others, whereas the exact link has
// to stand alone or first.
const wxString LINK = "ed2k::0123456789abcdefABCDEF0123456789";

} // namespace

TEST(SearchExpression, OperatorsStandBeforeTheirOperands)
{
	// Words side by side are joined by an implied AND, which binds tighter than OR: "a b OR c d"
	// reads as (a AND b) OR (c AND d). AND and NOT share one level and group from the left, so "a
	// NOT b AND c" is (a NOT b) AND c. Operators count as such in capitals; "and" is a word.
	for (const auto& [text, expected] : std::vector<std::pair<wxString, std::string>>{
	         {"a", "'a'"},
	         {"a b c", "AND AND 'a' 'b' 'c'"},
	         {"a b OR c d", "OR AND 'a' 'b' AND 'c' 'd'"},
	         {"a OR b OR c", "OR OR 'a' 'b' 'c'"},
	         {"a OR b AND c", "OR 'a' AND 'b' 'c'"},
	         {"a NOT b AND c", "AND NOT 'a' 'b' 'c'"},
	         {"a NOT b NOT c", "NOT NOT 'a' 'b' 'c'"},
	         {"a AND (b OR c)", "AND 'a' OR 'b' 'c'"},
	         {"((a))", "'a'"},
	         {"and or not ANDROID", "AND AND AND 'and' 'or' 'not' 'ANDROID'"},
	         {"a AND(b)", "AND 'a' 'b'"},
	         {LINK, "'" + LINK.utf8_string() + "'"},
	         {LINK + " foo", "'" + LINK.utf8_string() + "'"},
	         {LINK + "0 b", "AND '" + LINK.utf8_string() + "0' 'b'"},
	     }) {
		EXPECT_EQ(Parse(text), expected) << text;
	}
}

TEST(SearchExpression, APhraseIsOneText)
{
	// Quotes turn operators into plain text and may enclose nothing. In the row of escapes, \x41
	// gives "A", \x4g takes the one digit it finds and gives the byte 4 followed by "g", and \x
	// without a digit leaves an "x".
	for (const auto& [text, expected] : std::vector<std::pair<wxString, std::string>>{
	         {"a \"b c\"", "AND 'a' 'b c'"},
	         {"\"AND\" b", "AND 'AND' 'b'"},
	         {"a \"\" b", "AND AND 'a' '' 'b'"},
	         {R"("\"\\\x41\x4g\x\t.")", "'\"\\A\x04gx\t.'"},
	         {R"("\xC3\xA9")", "'\xC3\xA9'"},
	         {wxString::FromUTF8("\"10 \xE2\x82\xAC\" b"), "AND '10 \xE2\x82\xAC' 'b'"},
	         {"\"abc", "! Search expression error: unterminated string 'abc'"},
	         {"\"abc\\", "! Search expression error: unterminated string 'abc\\'"},
	         {"\"a\nb", "! Search expression error: unterminated string AND 'a' '\nb'"},
	     }) {
		EXPECT_EQ(Parse(text), expected) << text;
	}
}

TEST(SearchExpression, TheUserLearnsWhatIsMissing)
{
	for (const auto& [text, expected] : std::vector<std::pair<wxString, std::string>>{
	         {"", ""},
	         {"foo " + LINK, "Undefined search expression error"},
	         {"(" + LINK + ")", "Missing left parenthesis on search expression"},
	         {"AND a", "Missing left operand for AND on search expression"},
	         {"OR a", "Missing left operand for OR on search expression"},
	         {"NOT a", "Missing left operand for NOT on search expression (?)"},
	         {"a AND", "Undefined search expression error"},
	         {"a OR", "Missing right operand for OR on search expression"},
	         {"a OR b AND", "Missing right operand for OR on search expression"},
	         {"(a AND", "Missing closing parenthesis on search expression"},
	         {"a NOT", "Missing operand for NOT on search expression"},
	         {"a AND AND b", "Missing left operand for AND on search expression"},
	         {"(a", "Missing closing parenthesis on search expression"},
	         {"()", "Missing left parenthesis on search expression"},
	         {"a)", "Undefined search expression error"},
	         {"(a OR b) c", "Undefined search expression error"},
	     }) {
		// An empty expectation means that the general message stands alone, without a second one
		// that explains it.
		EXPECT_EQ(Parse(text), expected.empty() ? "! syntax error" : "! syntax error ! " + expected) << text;
	}
	// Nesting this deep has to end in an error message and must not exhaust the stack.
	EXPECT_EQ(Parse(wxString('(', 1'000'000)), "! memory exhausted");
}

TEST(SearchExpression, ATypedNameIsNoMistake)
{
	// Parentheses and quotes that do not parse are dropped if the rest is mere words: "Blade
	// Runner (1982)" becomes three words. Once an operator such as OR is in the text, its errors
	// are reported as before. Line breaks and tabs count as spaces, even within a phrase.
	for (const auto& [text, expected] : std::vector<std::pair<wxString, std::string>>{
	         {"Blade Runner (1982)", "AND AND 'Blade' 'Runner' '1982'"},
	         {"12\" mixes", "AND '12' 'mixes'"},
	         {":-) (live", "AND ':-' 'live'"},
	         {"red\nsong\t(live) ", "AND AND 'red' 'song' 'live'"},
	         {"\"red\nsong\"", "'red song'"},
	         {"red OR song", "OR 'red' 'song'"},
	         {"(red song) (live OR not)", "! syntax error ! Undefined search expression error"},
	         {"bach OR", "! syntax error ! Missing right operand for OR on search expression"},
	         {"()", "! syntax error ! Missing left parenthesis on search expression"},
	         {"\"red" + wxString(' ', 1'000'000) + "song", "AND 'red' 'song'"},
	     }) {
		// One of the texts has a million spaces, so the failure message shows just its beginning.
		EXPECT_EQ(TextOf(ReadSearchText(text)), expected) << text.Left(40);
	}
}
