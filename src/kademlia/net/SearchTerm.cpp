/*
 * Turns the search expression of a packet into a tree of SSearchTerm, and finds the words that
 * such a tree demands. One TreeReader serves a whole expression: Read takes an operator and, for
 * AND, OR and NOT, comes back to itself through ReadBoolean for both operands. The position in the
 * file and the count of elements are thus shared by all levels. Whatever is refused throws, so a
 * caller gets a whole tree or none.
 */
#include "kademlia/net/SearchTerm.h"

#include <algorithm>
#include <array>

#include "data/Keywords.h"
#include "data/SafeFile.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace Kademlia {

namespace {

// The root has level 0, so levels 0 to 23 are read and a term at level 24 is refused. This bounds
// the recursion.
constexpr unsigned kSearchTreeDepthLimit = 23;
/// Operators, comparisons and words: each is tried on thousands of files.
constexpr unsigned MAX_ELEMENTS = 100;

enum Operator : uint8_t { OP_BOOLEAN = 0, OP_STRING = 1, OP_TAG_STRING = 2, OP_UINT32 = 3, OP_UINT64 = 8 };

class TreeReader {
public:
	explicit TreeReader(CFileDataIO& file) : m_file(file) {}

	std::unique_ptr<SSearchTerm> Read(unsigned level)
	{
		if (level > kSearchTreeDepthLimit) {
			Refuse("***NOTE: Search expression tree exceeds depth limit!");
		}
		Count(1);
		auto term = std::make_unique<SSearchTerm>();
		const uint8_t operation = m_file.ReadUInt8();
		switch (operation) {
		case OP_BOOLEAN:
			ReadBoolean(*term, level);
			break;
		case OP_STRING:
			ReadWords(*term);
			break;
		case OP_TAG_STRING:
			term->kind = SSearchTerm::TermTagString;
			term->wideText = ToLowerCase(m_file.ReadString(true)).ToStdWstring();
			term->text = wxString(term->wideText).utf8_string();
			term->tag = m_file.ReadUInt8();
			break;
		case OP_UINT32:
			// The number stands before the code and the tag, so it must be read before
			// ReadComparison reads those.
			ReadComparison(*term, m_file.ReadUInt32());
			break;
		case OP_UINT64:
			ReadComparison(*term, m_file.ReadUInt64());
			break;
		default:
			Refuse(CFormat("*** Unknown search op=0x%02x (CreateSearchExpressionTree)") % operation);
		}
		return term;
	}

private:
	void ReadBoolean(SSearchTerm& term, unsigned level)
	{
		const uint8_t code = m_file.ReadUInt8();
		// Codes 0 to 2 are also the values of the first three kinds, which the cast below relies
		// on: these must stay first in Kind, in this order.
		if (code > SSearchTerm::TermNot) {
			Refuse(CFormat("*** Unknown boolean search operator 0x%02x (CreateSearchExpressionTree)") % code);
		}
		term.kind = static_cast<SSearchTerm::Kind>(code);
		term.left = Read(level + 1);
		term.right = Read(level + 1);
	}

	void ReadWords(SSearchTerm& term)
	{
		term.kind = SSearchTerm::TermWords;
		for (const wxString& word : SplitWords(ToComparableForm(m_file.ReadString(true)))) {
			// Words count besides their term: a text of three words makes four elements.
			Count(1);
			term.words.push_back(word.utf8_string());
		}
	}

	void ReadComparison(SSearchTerm& term, uint64_t number)
	{
		// In the order of the codes in packets, which isn't that of Kind: code 1 gives
		// TermGreater.
		constexpr std::array KINDS{SSearchTerm::TermEqual, SSearchTerm::TermGreater, SSearchTerm::TermLess,
		    SSearchTerm::TermGreaterEqual, SSearchTerm::TermLessEqual, SSearchTerm::TermNotEqual};
		const uint8_t code = m_file.ReadUInt8();
		if (code >= KINDS.size()) {
			Refuse(CFormat("*** Unknown integer search op=0x%02x (CreateSearchExpressionTree)") % code);
		}
		term.kind = KINDS[code];
		term.number = number;
		term.tag = m_file.ReadUInt8();
	}

	void Count(unsigned elements)
	{
		m_elements += elements;
		if (m_elements > MAX_ELEMENTS) {
			Refuse("***NOTE: Search expression has too many elements!");
		}
	}

	[[noreturn]] static void Refuse(const wxString& reason)
	{
		LOG_DEBUG(LogCategory::KadSearch, reason);
		throw CInvalidPacket("Invalid search expression");
	}

	CFileDataIO& m_file;
	unsigned m_elements = 0;
};

void AddDemandedWords(const SSearchTerm& term, std::vector<wxString>& words)
{
	for (const std::string& word : term.words) {
		words.push_back(wxString::FromUTF8(word));
	}
	// What follows NOT must be absent, and of OR either side will do, so neither adds words. "a
	// AND (b OR c)" demands only a, and so does "a NOT b".
	if (term.kind == SSearchTerm::TermAnd || term.kind == SSearchTerm::TermNot) {
		AddDemandedWords(*term.left, words);
	}
	if (term.kind == SSearchTerm::TermAnd) {
		AddDemandedWords(*term.right, words);
	}
}

} // namespace

std::unique_ptr<SSearchTerm> CreateSearchExpressionTree(CFileDataIO& file)
{
	return TreeReader(file).Read(0);
}

std::vector<wxString> GetDemandedWords(const SSearchTerm& term)
{
	std::vector<wxString> words;
	AddDemandedWords(term, words);
	return words;
}

} // namespace Kademlia
