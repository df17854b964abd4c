#include "gui/shared/Collection.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include "data/ED2KLink.h"
#include "data/MemFile.h"
#include "libs/common/Exceptions.h"
#include "libs/common/PathText.h"
#include "libs/common/StringFunctions.h"
#include "libs/common/TextEncoding.h"

namespace {

constexpr uint32_t MAX_HEADER_TAGS = 3;
constexpr uint32_t MAX_FILES = 1024;
constexpr uint32_t MAX_FILE_TAGS = 5;

constexpr uint8_t SHORT_FORM = 0x80; ///< a bit of the type: the name is one byte
constexpr uint8_t TYPE_TEXT = 0x02;
constexpr uint8_t TYPE_SHORT_TEXT = 0x11; ///< one byte long; the next types are longer by one each
constexpr uint8_t TYPE_LAST_SHORT_TEXT = 0x20;

/// Only the types of texts have one.
wxString ReadText(CMemFile& in, uint8_t type)
{
	std::size_t length = 0;
	if (type == TYPE_TEXT) {
		length = in.ReadUInt16();
	} else if (type >= TYPE_SHORT_TEXT && type <= TYPE_LAST_SHORT_TEXT) {
		length = type - TYPE_SHORT_TEXT + 1U;
	}
	const std::vector<uint8_t> bytes = in.ReadBytes(length);
	return TextOfBytes({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

uint64_t ReadSize(CMemFile& in, uint8_t type)
{
	switch (type) {
	case 0x03:
		return in.ReadUInt32();
	case 0x08:
		return in.ReadUInt16();
	case 0x09:
		return in.ReadUInt8();
	case 0x0B:
		return in.ReadUInt64();
	default:
		throw CInvalidPacket("a size of another type");
	}
}

void SkipHeaderTag(CMemFile& in)
{
	const uint8_t type = in.ReadUInt8();
	if (in.ReadUInt16() != 1) {
		throw CInvalidPacket("a long name of a tag");
	}
	switch (in.ReadUInt8()) {
	case 0x01:
	case 0x31:
		(void)ReadText(in, type);
		break;
	case 0x32:
		(void)in.ReadBytes(in.ReadUInt32());
		break;
	default:
		break;
	}
}

LinkedFile ReadFile(CMemFile& in)
{
	LinkedFile file;
	const uint32_t count = in.ReadUInt32();
	if (count > MAX_FILE_TAGS) {
		throw CInvalidPacket("too many tags of a file");
	}
	for (uint32_t i = 0; i < count; ++i) {
		const auto type = static_cast<uint8_t>(in.ReadUInt8() ^ SHORT_FORM);
		switch (in.ReadUInt8()) {
		case 0x28:
			file.hash = in.ReadHash();
			break;
		case 0x01:
			file.name = CPath(ReadText(in, type));
			break;
		case 0x02:
			file.size = ReadSize(in, type);
			break;
		case 0xF6: // a comment
			(void)ReadText(in, type);
			break;
		case 0xF7: // a rating
			(void)in.ReadUInt8();
			break;
		default:
			throw CInvalidPacket("an unknown tag of a file");
		}
	}
	return file;
}

/// Whether its link would name this file and no other.
bool IsSensible(const LinkedFile& file)
{
	const wxString name = file.name.GetRaw();
	return !name.empty() && name.find_first_of("|\r\n") == wxString::npos && file.size > 0 &&
	       !file.hash.IsEmpty();
}

/// A stranger may have written names of megabytes. The daemon would shorten them likewise.
void Add(std::vector<LinkedFile>& files, const LinkedFile& file)
{
	if (IsSensible(file)) {
		files.push_back(
		    {.name = CPath(FitFileName(file.name.GetRaw())), .size = file.size, .hash = file.hash});
	}
}

/// Nothing when it isn't made of records.
std::optional<Collection> ReadRecords(std::span<const uint8_t> content)
{
	CMemFile in(content);
	Collection collection;
	try {
		const uint32_t version = in.ReadUInt32();
		const uint32_t headerTags = in.ReadUInt32();
		if ((version != 1 && version != 2) || headerTags > MAX_HEADER_TAGS) {
			return std::nullopt;
		}
		for (uint32_t i = 0; i < headerTags; ++i) {
			SkipHeaderTag(in);
		}
		const uint32_t count = in.ReadUInt32();
		if (count > MAX_FILES) {
			return std::nullopt;
		}
		for (uint32_t i = 0; i < count; ++i) {
			Add(collection.files, ReadFile(in));
		}
	} catch (const CVarkException&) {
		collection.isWhole = false;
		return collection.files.empty() ? std::nullopt : std::optional(collection);
	}
	return collection;
}

/// The part of a link that names its file: millions of sources or hashes may follow.
std::string_view GetFront(std::string_view link)
{
	constexpr int FIELDS = 5; // "ed2k://", "file", the name, the size and the hash
	std::size_t end = 0;
	for (int field = 0; field < FIELDS && end < link.size(); ++field) {
		end = std::min(link.find('|', end), link.size()) + 1;
	}
	return link.substr(0, end);
}

/// A stranger's file may have millions of lines, so only what can be a link becomes a text.
Collection ReadLinks(std::string_view content)
{
	constexpr std::string_view START = "ed2k://|file|";
	constexpr std::size_t LEAST_LENGTH = START.size() + std::string_view("a|1|").size() + 2 * MD4HASH_LENGTH;
	Collection collection;
	content.remove_prefix(content.starts_with(UTF8_MARK) ? UTF8_MARK.size() : 0);
	while (!content.empty()) {
		const std::size_t end = std::min(content.find('\n'), content.size() - 1) + 1;
		const std::string_view line = Strip(content.substr(0, end));
		content.remove_prefix(end);
		if (!line.starts_with(START) || line.size() < LEAST_LENGTH) {
			continue;
		}
		try {
			const CED2KFileLink link(TextOfBytes(GetFront(line)));
			Add(collection.files,
			    {.name = CPath(link.GetName()), .size = link.GetSize(), .hash = link.GetHash()});
		} catch (const wxString&) { // a damaged one
		}
	}
	return collection;
}

} // namespace

Collection ReadCollection(std::span<const uint8_t> content)
{
	const std::optional<Collection> records = ReadRecords(content);
	return records ? *records : ReadLinks({reinterpret_cast<const char*>(content.data()), content.size()});
}
