#include "data/AbstractFile.h"

#include <algorithm>
#include <utility>

bool CAbstractFile::AddNote(KadNote note)
{
	constexpr std::size_t MAX_NOTES = 100;
	const auto isSameAuthor = [&note](const KadNote& other) {
		return other.author == note.author || (note.dest.IsValid() && other.dest == note.dest);
	};
	const bool isNew = std::erase_if(m_notes, isSameAuthor) == 0;
	m_notes.insert(m_notes.begin(), std::move(note));
	m_notes.resize(std::min(m_notes.size(), MAX_NOTES));
	return isNew;
}

const CTag& CAbstractFile::GetTag(uint8_t name, TagType type) const
{
	const auto tag = std::ranges::find_if(
	    m_tags, [&](const CTag& each) { return each.GetNameId() == name && each.GetType() == type; });
	return tag != m_tags.end() ? *tag : EmptyTag;
}

uint64_t CAbstractFile::GetIntTagValue(uint8_t name) const
{
	uint64_t value = 0;
	return GetIntTagValue(name, value) ? value : 0;
}

bool CAbstractFile::GetIntTagValue(uint8_t name, uint64_t& value) const
{
	const auto tag = std::ranges::find_if(
	    m_tags, [&](const CTag& each) { return each.GetNameId() == name && each.IsInt(); });
	if (tag == m_tags.end()) {
		return false;
	}
	value = tag->GetInt();
	return true;
}

const wxString& CAbstractFile::GetStrTagValue(uint8_t name) const
{
	static const wxString none;
	const CTag& tag = GetTag(name, TAGTYPE_STRING);
	return tag.IsStr() ? tag.GetStr() : none;
}

void CAbstractFile::AddTagUnique(CTag tag)
{
	const auto old = std::ranges::find_if(m_tags, [&](const CTag& each) {
		return tag.GetNameId() != 0 && each.GetNameId() == tag.GetNameId() && each.GetType() == tag.GetType();
	});
	if (old != m_tags.end()) {
		*old = std::move(tag);
	} else {
		m_tags.push_back(std::move(tag));
	}
}
