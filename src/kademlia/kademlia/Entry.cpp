/*
 * Splits what a publisher has sent into name, size and other tags, matches it against a search,
 * and writes it out again as one tag list. TakeTags moves the name and the size out of the list,
 * so whatever needs them must look in their own places: WriteTagList appends them, and
 * CompareNumber falls back to the size. A search is a tree that SearchTermsMatch walks down to
 * words, texts and numbers.
 */
#include "kademlia/kademlia/Entry.h"

#include <algorithm>
#include <iterator>

#include "data/Keywords.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/net/SearchTerm.h"
#include "libs/common/Format.h"
#include "libs/platform/LetterCase.h"

namespace Kademlia {

namespace {

/// Bytes of all tags. A source has two destinations of 387 bytes, a note a name and a text of 255 letters.
constexpr std::size_t MAX_TAGS_SIZE = 1'100;

bool Compare(SSearchTerm::Kind kind, uint64_t value, uint64_t wanted)
{
	switch (kind) {
	case SSearchTerm::TermGreaterEqual:
		return value >= wanted;
	case SSearchTerm::TermLessEqual:
		return value <= wanted;
	case SSearchTerm::TermGreater:
		return value > wanted;
	case SSearchTerm::TermLess:
		return value < wanted;
	case SSearchTerm::TermEqual:
		return value == wanted;
	case SSearchTerm::TermNotEqual:
		return value != wanted;
	default:
		return false;
	}
}

} // namespace

void CEntry::SetName(std::string name)
{
	m_name = std::move(name);
	// Searches look only at this form, so a name set without it wouldn't be found.
	m_lowerName = ToComparableForm(wxString::FromUTF8(m_name)).utf8_string();
}

void CEntry::TakeTags(TagList tags)
{
	for (CTag& tag : tags) {
		if (tag.GetNameId() == TAG_FILENAME) {
			// The first name wins. A second one is dropped rather than kept in the list, or
			// WriteTagList would write two.
			if (m_name.empty()) {
				SetName(tag.GetStr().utf8_string());
			}
		} else if (tag.GetNameId() == TAG_FILESIZE) {
			m_size = m_size == 0 ? tag.GetInt() : m_size;
		} else if (tag.IsValid()) {
			m_taglist.push_back(std::move(tag));
		}
	}
	m_taglist.shrink_to_fit();
}

bool CEntry::HasWholeFile() const
{
	return (m_taglist.GetInt(TAG_FLAGS) & 1) != 0;
}

uint64_t CEntry::GetSourceCount() const
{
	return m_taglist.GetInt(TAG_SOURCES);
}

void CEntry::WriteTagList(CMemFile& file) const
{
	const auto start = static_cast<int64_t>(file.GetPosition());
	// Room for the count: a tag that can't be written isn't counted, so the number is known only
	// at the end.
	file.WriteUInt8(0);
	unsigned count = 0;
	for (const CTag& tag : m_taglist) {
		count += tag.WriteTo(file, tag.GetEncoding()) ? 1 : 0;
	}
	if (!m_name.empty()) {
		count += CTagString(TAG_FILENAME, wxString::FromUTF8(m_name)).WriteTo(file, EncodingUtf8) ? 1 : 0;
	}
	if (m_size != 0) {
		count += CTagInt64(TAG_FILESIZE, m_size).WriteTo(file, EncodingUtf8) ? 1 : 0;
	}
	const auto end = static_cast<int64_t>(file.GetPosition());
	file.Seek(start);
	file.WriteUInt8(static_cast<uint8_t>(count));
	file.Seek(end);
}

bool CEntry::IsWritable() const
{
	// The name and the size aren't in the list but are written with it.
	if (m_taglist.size() + 2 > TagList::MAX_TAGS) {
		return false;
	}
	CMemFile tags;
	WriteTagList(tags);
	return tags.GetLength() <= MAX_TAGS_SIZE;
}

std::size_t CEntry::GetMemoryUse() const
{
	constexpr std::size_t OBJECT = sizeof(CEntry) + 100; // with its place in an index
	std::size_t size = OBJECT + m_taglist.capacity() * sizeof(CTag);
	for (const CTag& tag : m_taglist) {
		size += tag.IsStr()                        ? tag.GetStr().length() * sizeof(wchar_t)
		        : tag.GetType() == TAGTYPE_ADDRESS ? CI2PAddress::RAW_SIZE
		        : tag.GetType() == TAGTYPE_BLOB    ? tag.GetBlob().size()
		                                           : 0;
	}
	return size + m_name.capacity() + m_lowerName.capacity();
}

bool CEntry::SearchTermsMatch(const SSearchTerm& term) const
{
	switch (term.kind) {
	case SSearchTerm::TermAnd:
		return SearchTermsMatch(*term.left) && SearchTermsMatch(*term.right);
	case SSearchTerm::TermOr:
		return SearchTermsMatch(*term.left) || SearchTermsMatch(*term.right);
	case SSearchTerm::TermNot:
		// Takes two sides: true for what meets the left one but not the right one.
		return SearchTermsMatch(*term.left) && !SearchTermsMatch(*term.right);
	case SSearchTerm::TermWords:
		// An empty list would satisfy all_of, so it is ruled out first. A word may stand inside
		// another: "cat" finds "concatenate".
		return !term.words.empty() && std::ranges::all_of(term.words, [this](const std::string& word) {
			return m_lowerName.find(word) != m_lowerName.npos;
		});
	case SSearchTerm::TermTagString:
		return HasTagString(term);
	default:
		return CompareNumber(term);
	}
}

bool CEntry::HasTagString(const SSearchTerm& term) const
{
	// The end of the name decides, whatever tags came along: "a.tar.gz" is "gz", and a name
	// without a dot has no format.
	if (term.tag == TAG_FILEFORMAT) {
		const std::size_t dot = m_lowerName.rfind('.');
		return dot != m_lowerName.npos && m_lowerName.compare(dot + 1, m_lowerName.npos, term.text) == 0;
	}
	const auto tag = std::ranges::find_if(
	    m_taglist, [&term](const CTag& own) { return own.GetNameId() == term.tag && own.IsStr(); });
	// Only our text is put in small letters here; the wanted one must be so already.
	return tag != m_taglist.end() && std::ranges::equal(tag->GetStr().ToStdWstring(), term.wideText,
	                                     std::equal_to(), platform::ToLower);
}

bool CEntry::CompareNumber(const SSearchTerm& term) const
{
	const auto tag = std::ranges::find_if(
	    m_taglist, [&term](const CTag& own) { return own.GetNameId() == term.tag && own.IsInt(); });
	if (tag != m_taglist.end()) {
		return Compare(term.kind, tag->GetInt(), term.number);
	}
	// An unknown size meets no condition: as 0 it would pass for less than 100.
	return term.tag == TAG_FILESIZE && m_size != 0 && Compare(term.kind, m_size, term.number);
}

} // namespace Kademlia
