/*
 * Turns what the user wants to find into the bytes of a request, in the form that either a server
 * or Kad reads. CreateSearchData has the text parsed, simplifies the expression and refuses one
 * that is too large. Then it writes expression and conditions as one tree in which operators stand
 * before their operands. The conditions on type, size, sources and extension are collected as
 * functions that write later, because their number decides how many operators must come first.
 */
#include "daemon/servers/SearchRequest.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <limits>

#include <wx/intl.h>

#include "data/Keywords.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "data/Tag.h"

namespace {

constexpr std::ptrdiff_t MAX_OPERATORS = 10;
constexpr std::size_t MAX_TEXT = 10'000; ///< a request can't count much more

/// What stands before each part of a request.
enum Part : uint8_t {
	PART_OPERATOR = 0x00,
	PART_TEXT = 0x01,
	PART_TAG_TEXT = 0x02,
	PART_NUMBER = 0x03,
	PART_NUMBER64 = 0x08, ///< only for Kad
};

/// The last two are only for Kad.
enum Comparison : uint8_t { GREATER = 1, LESS = 2, GREATER_OR_EQUAL = 3, LESS_OR_EQUAL = 4 };

using Writer = std::function<void(CMemFile&)>;

/// Words that must all be found travel as one text.
void JoinWords(CSearchExpr& expression)
{
	const auto isJoint = [](const SearchItem& item) { return item.kind == SearchItem::And; };
	const auto isOther = [](const SearchItem& item) {
		return item.kind == SearchItem::Or || item.kind == SearchItem::Not;
	};
	// A single OR or NOT keeps the whole tree as it is, since joining the words would lose what
	// the operator applies to.
	if (std::ranges::none_of(expression, isJoint) || std::ranges::any_of(expression, isOther)) {
		return;
	}
	wxString words;
	for (const SearchItem& item : expression) {
		// Operators have no text and drop out here: And, And, a, b, c becomes the one text "a b
		// c".
		if (!item.text.empty()) {
			words += (words.empty() ? "" : " ") + item.text;
		}
	}
	expression = {{SearchItem::Text, words}};
}

/// In capitals the Turkish "ışık" is "IŞIK", and the nodes, which know no countries, take that for "işik".
void AddCapitals(CSearchExpr& expression)
{
	constexpr wchar_t DOTLESS = 0x131;
	// By now plain words are one text, so this covers several words as well. An expression with
	// operators is left alone.
	if (expression.size() != 1) {
		return;
	}
	const SearchItem typed = expression.front();
	SearchItem dotted = typed;
	// Nothing is added unless a letter was replaced. "ışık" becomes Or, "işik", "ışık", three
	// items, which CreateSearchData then joins to the conditions like any other tree.
	if (dotted.text.Replace(wxUniChar(DOTLESS), "i") > 0) {
		expression = {{SearchItem::Or, {}}, dotted, typed};
	}
}

void WriteItem(CMemFile& out, const SearchItem& item)
{
	if (item.kind == SearchItem::Text) {
		out.WriteUInt8(PART_TEXT);
		out.WriteString(item.text);
	} else {
		out.WriteUInt8(PART_OPERATOR);
		out.WriteUInt8(item.kind);
	}
}

/// The file's tag has this text.
Writer TagText(uint8_t tag, const wxString& text, StringEncoding encoding, SearchReader reader)
{
	// The values are captured by copy, because the function runs after ConditionsOf has returned
	// and its locals are gone.
	return [=](CMemFile& out) {
		out.WriteUInt8(PART_TAG_TEXT);
		out.WriteString(text, encoding);
		if (reader == SearchReader::Server) {
			out.WriteUInt16(1); // the length of the tag's name
		}
		out.WriteUInt8(tag);
	};
}

/// The file's number compares like this.
Writer Number(uint8_t tag, uint64_t value, Comparison comparison, SearchReader reader)
{
	if (reader == SearchReader::Server) {
		return [=](CMemFile& out) {
			out.WriteUInt8(PART_NUMBER);
			out.WriteUInt8(comparison);
			out.WriteTag(CTagInt64(tag, value));
		};
	}
	return [=](CMemFile& out) {
		// 4294967295 still fits into the short form, and 4294967296 is the first value that needs
		// the long one.
		if (value > std::numeric_limits<uint32_t>::max()) {
			out.WriteUInt8(PART_NUMBER64);
			out.WriteUInt64(value);
		} else {
			out.WriteUInt8(PART_NUMBER);
			out.WriteUInt32(static_cast<uint32_t>(value));
		}
		out.WriteUInt8(comparison);
		out.WriteUInt8(tag);
	};
}

std::vector<Writer> ConditionsOf(const CSearchParams& params, SearchReader reader)
{
	const bool isForKad = reader == SearchReader::Kad;
	std::vector<Writer> conditions;
	if (!params.fileType.empty() && !params.fileType.IsSameAs("Any", false)) {
		const bool isProgram = params.fileType == "Arc" || params.fileType == "Iso";
		conditions.push_back(
		    TagText(TAG_FILETYPE, isProgram ? wxString("Pro") : params.fileType, EncodingNone, reader));
	}
	// For sizes and availability zero means that there is no limit, so no condition is written.
	if (params.minSize > 0) {
		conditions.push_back(
		    Number(TAG_FILESIZE, params.minSize, isForKad ? GREATER_OR_EQUAL : GREATER, reader));
	}
	if (params.maxSize > 0) {
		conditions.push_back(Number(TAG_FILESIZE, params.maxSize, isForKad ? LESS_OR_EQUAL : LESS, reader));
	}
	if (params.minAvailability > 0) {
		conditions.push_back(
		    Number(TAG_SOURCES, params.minAvailability, isForKad ? GREATER_OR_EQUAL : GREATER, reader));
	}
	if (const wxString extension = ReadExtension(params.fileExtension); !extension.empty()) {
		conditions.push_back(TagText(TAG_FILEFORMAT, extension, EncodingUtf8, reader));
	}
	return conditions;
}

} // namespace

wxString ReadExtension(const wxString& typed)
{
	// Spaces go first, so that the prefixes are found at the start. One asterisk and then one dot
	// are removed: " *.mp3 " gives "mp3", "tar.gz" stays whole, and "*" gives an empty text, which
	// means any extension.
	wxString extension = ToCommonForm(typed).Trim().Trim(false);
	extension.StartsWith("*", &extension);
	extension.StartsWith(".", &extension);
	return extension;
}

SearchRequest CreateSearchData(const CSearchParams& params, SearchReader reader)
{
	ParsedSearch search = ReadSearchText(params.text);
	CSearchExpr& expression = search.expression;
	// Joining comes before the operators are counted, so a dozen words side by side don't reach
	// the limit: they are one text without operators.
	JoinWords(expression);
	if (std::ranges::count_if(expression, [](const auto& item) { return item.kind != SearchItem::Text; }) >
	        MAX_OPERATORS ||
	    params.text.length() + params.fileType.length() + params.fileExtension.length() > MAX_TEXT) {
		search.errors.push_back(_("Search expression is too complex"));
	}
	if (!search.errors.empty()) {
		return {{}, std::move(search.errors)};
	}
	// An empty text would be a part of its own in the request. Without it the conditions stand
	// alone, and if there are none either, the request is empty.
	if (expression.size() == 1 && expression.front().text.empty()) {
		expression.clear();
	}
	// This follows the check of the limit, so the Or that it may add isn't counted.
	if (reader == SearchReader::Kad) {
		AddCapitals(expression);
	}

	const std::vector<Writer> conditions = ConditionsOf(params, reader);
	CMemFile out;
	const SearchItem joint{SearchItem::And, {}};
	if (expression.size() > 1) {
		// Each And takes what precedes a condition as its first operand. With two conditions the
		// order is And, And, expression, c1, c2, which reads as (expression AND c1) AND c2.
		for (std::size_t i = 0; i < conditions.size(); ++i) {
			WriteItem(out, joint);
		}
	} else if (!expression.empty() && !conditions.empty()) {
		WriteItem(out, joint);
	}
	for (const SearchItem& item : expression) {
		WriteItem(out, item);
	}
	for (std::size_t i = 0; i < conditions.size(); ++i) {
		// With one text or none the conditions form a chain of their own: a text and three
		// conditions give And, text, And, c1, And, c2, c3. The last condition gets no And, as
		// nothing follows that could be its second operand.
		if (expression.size() <= 1 && i + 1 < conditions.size()) {
			WriteItem(out, joint);
		}
		conditions[i](out);
	}
	return {{out.GetData().begin(), out.GetData().end()}, {}};
}
