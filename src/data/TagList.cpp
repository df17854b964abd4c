/*
 * Reads and writes a run of tags behind a one-byte count and looks them up by name. The typed
 * getters build on Find and test the type first, so a missing or differently typed tag gives 0 or
 * an empty value, not an exception. Among tags of the same name only the first is seen.
 */
#include "data/TagList.h"

#include <algorithm>

#include "data/MemFile.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

TagList::TagList(CFileDataIO& file, bool optUTF8)
{
	const uint64_t start = file.GetPosition();
	const uint8_t count = file.ReadUInt8();
	LOG_DEBUG(LogCategory::Tag, CFormat("TagList : pos = %llu, %d tags to read") % start % count);
	reserve(count);
	for (unsigned i = 0; i < count; ++i) {
		emplace_back(file, optUTF8);
	}
}

void TagList::WriteTo(CFileDataIO& file) const
{
	VARK_REQUIRE(size() <= MAX_TAGS, CInvalidParamsEx, "Too many tags for one list");
	// The count stands before the tags but is known only after them, since WriteTo skips some:
	// three tags with one BOOL give 2. An exception from a tag also leaves the file untouched.
	CMemFile buffer;
	uint8_t count = 0;
	for (const CTag& tag : *this) {
		count = static_cast<uint8_t>(count + (tag.WriteTo(buffer, tag.GetEncoding()) ? 1 : 0));
	}
	LOG_DEBUG(
	    LogCategory::Tag, CFormat("TagList : pos = %llu, %d tags to write") % file.GetPosition() % count);
	file.WriteUInt8(count);
	file.WriteBytes(buffer.GetData());
	LOG_DEBUG(LogCategory::Tag, CFormat("TagList : %d tags written") % count);
}

const CTag& TagList::Find(uint8_t name) const
{
	const auto tag = std::ranges::find(*this, name, &CTag::GetNameId);
	return tag != end() ? *tag : EmptyTag;
}

uint64_t TagList::GetInt(uint8_t name) const
{
	const CTag& tag = Find(name);
	return tag.IsInt() ? tag.GetInt() : 0;
}

wxString TagList::GetStr(uint8_t name) const
{
	const CTag& tag = Find(name);
	return tag.IsStr() ? tag.GetStr() : wxString();
}

CI2PAddress TagList::GetAddress(uint8_t name) const
{
	const CTag& tag = Find(name);
	return tag.GetType() == TAGTYPE_ADDRESS ? tag.GetAddress() : CI2PAddress();
}
