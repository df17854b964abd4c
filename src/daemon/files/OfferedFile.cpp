/*
 * Writes one file as an entry of an offer list: hash, a 32-bit id, the number of tags, then the
 * tags. The reader's abilities decide what the id says, whether the type goes out as a number or a
 * word, and how text is encoded.
 */
#include "daemon/files/OfferedFile.h"

#include "daemon/files/KnownFile.h"
#include "data/FileTypes.h"
#include "data/Keywords.h"
#include "data/ProtocolNumbers.h"

namespace {

constexpr uint32_t COMPLETE_FILE = 0xFBFBFBFB;
constexpr uint32_t INCOMPLETE_FILE = 0xFCFCFCFC;

uint32_t ClientIdFor(const CKnownFile& file, const OfferReader& reader)
{
	if (reader.isServer && reader.acceptsCompression) {
		return file.IsPartFile() ? INCOMPLETE_FILE : COMPLETE_FILE;
	}
	return reader.ownId;
}

/// ISO-8859-1 can't express the others, and a text with a single one of them would be sent empty.
wxString OnlyLatin1(const wxString& text)
{
	wxString latin1;
	for (const wxUniChar character : text) {
		// An "é" (0xE9) stays as it is, while "€" (0x20AC) becomes a question mark.
		latin1 += character.GetValue() > 0xFF ? wxUniChar('?') : character;
	}
	return latin1;
}

void AddFileType(TagList& tags, const CPath& name, const OfferReader& reader)
{
	const FileType type = GetFileType(name);
	const unsigned number = GetNetworkFileTypeValue(type);
	const wxString term = GetFileTypeSearchTerm(type);
	if (reader.isServer && reader.acceptsTypeNumbers && number != 0) {
		tags.push_back(CTagInt64(TAG_FILETYPE, number));
	} else if (!term.empty()) {
		// Also reached by a server that takes numbers when the type has none; a type without a
		// term gets no tag at all.
		tags.push_back(CTagString(TAG_FILETYPE, term));
	}
}

} // namespace

void CreateOfferedFilePacket(CFileDataIO& files, const CKnownFile& file, const OfferReader& reader)
{
	const wxString name = GetPublicName(file.GetFileName());
	TagList tags{CTagString(TAG_FILENAME, reader.acceptsUnicode ? name : OnlyLatin1(name)),
	    CTagInt64(TAG_FILESIZE, file.GetFileSize())};
	if (file.GetFileRating() != 0) {
		tags.push_back(CTagInt64(TAG_FILERATING, file.GetFileRating()));
	}
	AddFileType(tags, file.GetFileName(), reader);

	files.WriteHash(file.GetFileHash());
	files.WriteUInt32(ClientIdFor(file, reader));
	// Rating and type are optional, so the count can be written only when the list is finished.
	files.WriteUInt32(static_cast<uint32_t>(tags.size()));
	for (const CTag& tag : tags) {
		tag.WriteTo(files, reader.acceptsUnicode ? EncodingUtf8 : EncodingNone);
	}
}
