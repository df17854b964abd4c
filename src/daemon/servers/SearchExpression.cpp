/*
 * Turns the text of a search into a list in prefix order, where each operator stands before its
 * two operands. Scanner cuts the text into tokens, and Parser collects them on a stack, joining
 * two operands as soon as the next token can't bind tighter. Both write to the same list of
 * errors, and the text was understood only if that list is empty. ReadSearchText gives a text that
 * fails a second chance as a plain list of words.
 */
#include "daemon/servers/SearchExpression.h"

#include <algorithm>
#include <array>
#include <string>

#include <wx/intl.h>

#include "data/Keywords.h"
#include "libs/common/Hex.h"
#include "libs/common/TextEncoding.h"

namespace {

// The order matters: IsOperator expects the three operators first, GetNextToken casts an index in
// OPERATORS to a token, and Join casts a token to SearchItem::Kind.
enum class Token { And, Or, Not, Word, Link, Open, Close, End };

constexpr std::array<std::string_view, 3> OPERATORS{"AND", "OR", "NOT"}; ///< in the order of their tokens

bool IsOperator(Token token)
{
	return token <= Token::Not;
}

bool IsFileLink(std::string_view word)
{
	constexpr std::string_view START = "ed2k::";
	return word.starts_with(START) && word.size() == START.size() + 32 &&
	       std::ranges::all_of(word.substr(START.size()),
	           [](char digit) { return HexDigitValue(static_cast<uint8_t>(digit)) < 16; });
}

/// Names must have this word, too.
void AddWord(CSearchExpr& words, const wxString& word)
{
	if (!words.empty()) {
		words.push_front({SearchItem::And, {}});
	}
	// Each further word adds an And in front and itself at the end: a, b, c become And And a b c,
	// which reads as (a And b) And c.
	words.push_back({SearchItem::Text, word});
}

/// Cuts the text into tokens.
class Scanner {
public:
	Scanner(const wxString& text, std::vector<wxString>& errors)
	    : m_text(text.utf8_string()), m_errors(errors)
	{
	}

	Token GetNextToken();
	/// Of the last word or link.
	[[nodiscard]] const wxString& GetText() const { return m_word; }

private:
	[[nodiscard]] bool IsAtEnd() const { return m_position == m_text.size(); }
	std::string ReadPhrase();
	char ReadEscape();
	char ReadHexDigits();

	const std::string m_text;
	std::size_t m_position = 0;
	wxString m_word;
	std::vector<wxString>& m_errors;
};

Token Scanner::GetNextToken()
{
	m_position = std::min(m_text.find_first_not_of(' ', m_position), m_text.size());
	if (IsAtEnd()) {
		return Token::End;
	}
	// At the last word nothing is found and the length is far too large; substr cuts it, which is
	// why the position moves by word.size() below. Zero means that a quote or parenthesis stands
	// here.
	const std::size_t length = m_text.find_first_of(" \"()", m_position) - m_position;
	if (length == 0) {
		const char sign = m_text[m_position++];
		if (sign != '"') {
			return sign == '(' ? Token::Open : Token::Close;
		}
		// A phrase is a word whatever it contains, so a quoted "AND" is searched for and is no
		// operator.
		m_word = StrictTextOf(ReadPhrase());
		return Token::Word;
	}
	const std::string word = m_text.substr(m_position, length);
	m_position += word.size();
	m_word = StrictTextOf(word);
	// Compared with case: "and" is an ordinary word.
	if (const auto found = std::ranges::find(OPERATORS, word); found != OPERATORS.end()) {
		return static_cast<Token>(found - OPERATORS.begin());
	}
	return IsFileLink(word) ? Token::Link : Token::Word;
}

/// Up to the closing quote, which must stand on the same line.
std::string Scanner::ReadPhrase()
{
	std::string phrase;
	while (!IsAtEnd() && m_text[m_position] != '\n') {
		const char character = m_text[m_position++];
		if (character == '"') {
			return phrase;
		}
		// A backslash at the very end has nothing to escape and stands for itself.
		if (character != '\\' || IsAtEnd()) {
			phrase += character;
		} else if (m_text[m_position] == '\n') {
			++m_position; // the phrase goes on
		} else {
			phrase += ReadEscape();
		}
	}
	// The caller still gets a word and parsing goes on, but the error makes the whole search fail.
	m_errors.push_back(_("Search expression error: unterminated string"));
	return phrase;
}

char Scanner::ReadEscape()
{
	constexpr std::string_view LETTERS = "abfnrtv";
	constexpr std::string_view MEANINGS = "\a\b\f\n\r\t\v";
	const char character = m_text[m_position++];
	if (character == 'x') {
		return ReadHexDigits();
	}
	// A letter from the list becomes its control character; others, such as a quote or a
	// backslash, stand for themselves.
	const std::size_t index = LETTERS.find(character);
	return index == LETTERS.npos ? character : MEANINGS[index];
}

/// One or two; an "x" without any stands for itself.
char Scanner::ReadHexDigits()
{
	unsigned value = 0;
	unsigned count = 0;
	for (; count < 2 && !IsAtEnd(); ++count, ++m_position) {
		const unsigned digit = HexDigitValue(static_cast<uint8_t>(m_text[m_position]));
		if (digit > 15) {
			break;
		}
		// For "\x41" the value goes from 4 to 4 * 16 + 1 = 65, an "A". In "\x4g" the loop stops at
		// the g, which stays in the phrase.
		value = value << 4 | digit;
	}
	return count == 0 ? 'x' : static_cast<char>(value);
}

/// Puts the tokens together: what is complete so far waits on a stack.
class Parser {
public:
	explicit Parser(const wxString& text) : m_scanner(text, m_result.errors) { ReadToken(); }

	ParsedSearch Parse()
	{
		while (!m_isDone) {
			if (m_stack.size() >= MAX_DEPTH) {
				m_result.errors.push_back("memory exhausted");
				break;
			}
			// With an expression on top, an operator, a closing parenthesis or the end may follow;
			// otherwise an operand must come.
			if (!m_stack.empty() && m_stack.back().kind == Symbol::Expression) {
				ContinueExpression();
			} else {
				StartOperand();
			}
		}
		// Moves the result out, so a parser is good for one call.
		return std::move(m_result);
	}

private:
	static constexpr std::size_t MAX_DEPTH = 10'000;

	struct Symbol {
		enum Kind { Open, Operator, Expression };
		Kind kind;
		Token token{};            ///< of an operator
		CSearchExpr expression{}; ///< of an expression
	};

	void ReadToken() { m_token = m_scanner.GetNextToken(); }
	void StartOperand();
	void ContinueExpression();
	void PushWords();
	void Join(unsigned rank);
	void Accept(CSearchExpr expression);
	void Refuse(const wxString& reason);
	void RefuseToken();

	/// What binds tighter has a higher one.
	static unsigned RankOf(Token token) { return token == Token::Or ? 1 : token == Token::And ? 2 : 3; }

	// Stands before m_scanner, which keeps a reference to its errors.
	ParsedSearch m_result;
	Scanner m_scanner;
	Token m_token{};
	// Two expressions never lie directly on each other, and below an operator lies its left
	// operand. Join relies on both.
	std::vector<Symbol> m_stack;
	bool m_isDone = false;
};

void Parser::StartOperand()
{
	if (m_token == Token::Word) {
		PushWords();
	} else if (m_token == Token::Open) {
		m_stack.push_back({Symbol::Open});
		ReadToken();
	} else if (m_token == Token::Link && m_stack.empty()) {
		Accept({{SearchItem::Text, m_scanner.GetText()}});
	} else if (IsOperator(m_token)) {
		const Token missing = m_token;
		ReadToken(); // it may have an error of its own
		Refuse(missing == Token::And  ? _("Missing left operand for AND on search expression")
		       : missing == Token::Or ? _("Missing left operand for OR on search expression")
		                              : _("Missing left operand for NOT on search expression (?)"));
	} else {
		RefuseToken();
	}
}

void Parser::PushWords()
{
	CSearchExpr words;
	// Neighbouring words become one operand before any operator is looked at, so "a b OR c" means
	// (a And b) Or c.
	for (; m_token == Token::Word; ReadToken()) {
		AddWord(words, m_scanner.GetText());
	}
	m_stack.push_back({Symbol::Expression, {}, std::move(words)});
}

void Parser::ContinueExpression()
{
	if (IsOperator(m_token)) {
		// Operators of the same rank are joined first, so they group from the left. In "a OR b AND
		// c" the Or has the lower rank and waits until b And c is complete.
		Join(RankOf(m_token));
		m_stack.push_back({Symbol::Operator, m_token});
		ReadToken();
		return;
	}
	// No operator ranks below 0, so everything back to the last open parenthesis or the start
	// becomes one expression.
	Join(0);
	const bool isWhole = m_stack.size() == 1;
	if (m_token == Token::End && isWhole) {
		Accept(std::move(m_stack.back().expression));
	} else if (m_token == Token::Close && !isWhole) {
		// After the Join, the parenthesis lies right below the expression. Taking it out leaves
		// the expression as an operand of what came before.
		m_stack.erase(m_stack.end() - 2);
		ReadToken();
	} else {
		RefuseToken();
	}
}

/// Makes one expression of the last ones, as long as their operator has this rank or a higher one.
void Parser::Join(unsigned rank)
{
	while (m_stack.size() > 2) {
		const Symbol& joint = m_stack[m_stack.size() - 2];
		if (joint.kind != Symbol::Operator || RankOf(joint.token) < rank) {
			return;
		}
		CSearchExpr& left = m_stack[m_stack.size() - 3].expression;
		left.push_front({static_cast<SearchItem::Kind>(joint.token), {}});
		// Moves the nodes: b, And, c on the stack become And b c in the place of b, and the two
		// entries above it go.
		left.splice(left.end(), m_stack.back().expression);
		m_stack.resize(m_stack.size() - 2);
	}
}

void Parser::Accept(CSearchExpr expression)
{
	m_result.expression = std::move(expression);
	m_isDone = true;
}

void Parser::Refuse(const wxString& reason)
{
	m_result.errors.push_back("syntax error");
	if (!reason.empty()) {
		m_result.errors.push_back(reason);
	}
	m_isDone = true;
}

/// The innermost part that lacks something says why the token doesn't fit.
void Parser::RefuseToken()
{
	// And has no message of its own, so the search goes on below it: "a OR" lacks the right
	// operand of OR, but "(a AND" lacks the closing parenthesis.
	for (; !m_stack.empty(); m_stack.pop_back()) {
		const Symbol& last = m_stack.back();
		if (last.kind == Symbol::Open) {
			return Refuse(_("Missing left parenthesis on search expression"));
		}
		if (last.kind == Symbol::Operator && last.token == Token::Or) {
			return Refuse(_("Missing right operand for OR on search expression"));
		}
		if (last.kind == Symbol::Operator && last.token == Token::Not) {
			return Refuse(_("Missing operand for NOT on search expression"));
		}
		if (last.kind == Symbol::Expression && m_stack.size() == 1) {
			return Refuse(_("Undefined search expression error"));
		}
		if (last.kind == Symbol::Expression && m_stack[m_stack.size() - 2].kind == Symbol::Open) {
			return Refuse(_("Missing closing parenthesis on search expression"));
		}
	}
	// The stack was empty, as for an empty text or a leading ")": "syntax error" remains the only
	// message.
	Refuse({});
}

bool IsOperatorName(const wxString& word)
{
	return std::ranges::find(OPERATORS, word.utf8_string()) != OPERATORS.end();
}

} // namespace

ParsedSearch ParseSearchExpression(const wxString& text)
{
	return Parser(text).Parse();
}

ParsedSearch ReadSearchText(const wxString& typed)
{
	const wxString text = ToCommonForm(typed);
	ParsedSearch search = ParseSearchExpression(text);
	if (search.errors.empty()) {
		return search;
	}
	const std::vector<wxString> words = SplitWords(text, " \"()");
	// Who typed an operator in capitals gets the errors, even if it stood in quotes. Otherwise the
	// words alone are searched for: "foo (bar" becomes And foo bar.
	if (words.empty() || std::ranges::any_of(words, IsOperatorName)) {
		return search;
	}
	CSearchExpr expression;
	for (const wxString& word : words) {
		AddWord(expression, word);
	}
	// The empty list drops the errors of the first attempt, so this counts as understood.
	return {std::move(expression), {}};
}
