#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include <wx/string.h>

class CFileDataIO;

namespace Kademlia {

/// In the number with which a keyword request begins: a condition follows.
inline constexpr uint16_t HAS_CONDITION = 0x8000;

/// The condition that a keyword search asks for: one comparison, or two conditions joined. Texts are UTF-8 in
/// small letters.
///
/// In packets the operator comes before its operands:
///
///     00 CODE LEFT RIGHT      0 AND, 1 OR, 2 NOT: the left one, but not the right one
///     01 STRING               the words in the name of the file
///     02 STRING TAG           the value of a tag
///     03 UINT32 CODE TAG      0 =  1 >  2 <  3 >=  4 <=  5 <>
///     08 UINT64 CODE TAG      the same
struct SSearchTerm {
	enum Kind : uint8_t {
		TermAnd,
		TermOr,
		TermNot,
		TermWords,
		TermTagString,
		TermGreaterEqual,
		TermLessEqual,
		TermGreater,
		TermLess,
		TermEqual,
		TermNotEqual,
	};

	Kind kind = TermAnd;
	uint8_t tag = 0;                ///< that a comparison looks at
	std::vector<std::string> words; ///< of TermWords
	std::string text;               ///< of TermTagString
	std::wstring wideText;          ///< the same, as tags have it
	uint64_t number = 0;            ///< of the other comparisons
	std::unique_ptr<SSearchTerm> left;
	std::unique_ptr<SSearchTerm> right;
};

/// Throws CInvalidPacket for anything that is no sensible expression, a very long one too.
[[nodiscard]] std::unique_ptr<SSearchTerm> CreateSearchExpressionTree(CFileDataIO& file);

/// The words that every name must have which meets the condition.
[[nodiscard]] std::vector<wxString> GetDemandedWords(const SSearchTerm& term);

} // namespace Kademlia
