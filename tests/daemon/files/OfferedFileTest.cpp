/*
 * Compares the bytes that offer a file with what different readers can take. Entry writes the
 * offer into memory and turns it into hex without the leading hash, so that the expected text
 * shows just what depends on the file and its reader. The flags left out of a reader keep their
 * defaults.
 */
#include "daemon/files/OfferedFile.h"

#include <gtest/gtest.h>

#include "KnownFiles.h"
#include "data/MemFile.h"
#include "support/Hex.h"

namespace {

/// The entry without the file hash before it.
std::string Entry(const CKnownFile& file, const OfferReader& reader)
{
	CMemFile out;
	CreateOfferedFilePacket(out, file, reader);
	return HexOf(out.GetData().subspan(MD4HASH_LENGTH));
}

} // namespace

TEST(OfferedFile, SaysWhatItsReaderUnderstands)
{
	const Configuration config;
	const CKnownFile film(SmallFile(wxString::FromUTF8("яü.avi")));
	struct Case {
		OfferReader reader;
		const char* bytes;
	};
	// The name has one letter outside Latin-1 and one inside it: without Unicode, я becomes 3F and
	// ü the single byte FC. The last reader sets two flags of the first but is no server, and gets
	// the same tags as the second.
	for (const Case& c : std::vector<Case>{
	         {{.ownId = 0x01020304,
	              .isServer = true,
	              .acceptsCompression = true,
	              .acceptsTypeNumbers = true,
	              .acceptsUnicode = true},
	             "FB FB FB FB 03 00 00 00 98 23 01 00 00 00 D1 8F C3 BC 2E 61 76 69"
	             " 89 24 01 00 00 00 05 89 25 01 00 00 00 02"},
	         {{.ownId = 0x01020304, .isServer = true},
	             "04 03 02 01 03 00 00 00 96 23 01 00 00 00 3F FC 2E 61 76 69"
	             " 89 24 01 00 00 00 05 95 25 01 00 00 00 56 69 64 65 6F"},
	         {{.acceptsCompression = true, .acceptsTypeNumbers = true},
	             "00 00 00 00 03 00 00 00 96 23 01 00 00 00 3F FC 2E 61 76 69"
	             " 89 24 01 00 00 00 05 95 25 01 00 00 00 56 69 64 65 6F"},
	     }) {
		EXPECT_EQ(Entry(film, c.reader), c.bytes);
	}
}

TEST(OfferedFile, LeavesOutAnUnknownTypeAndAddsARating)
{
	const Configuration config;
	CKnownFile file(SmallFile("a.zzz"));
	const OfferReader server{.isServer = true, .acceptsTypeNumbers = true};
	EXPECT_EQ(
	    Entry(file, server), "00 00 00 00 02 00 00 00 95 23 01 00 00 00 61 2E 7A 7A 7A 89 24 01 00 00 00 05");
	// The count after the id goes from 02 to 03, and the new tag ends with the rating.
	file.SetCommentAndRating("", 3);
	EXPECT_EQ(Entry(file, server),
	    "00 00 00 00 03 00 00 00 95 23 01 00 00 00 61 2E 7A 7A 7A 89 24 01 00 00 00 05 89 50 01 00 00 00 03");
}
