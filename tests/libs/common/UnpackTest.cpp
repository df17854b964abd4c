/*
 * Archives are built in memory, written to a temporary file and unpacked in place. The helper
 * returns the flag, the kind and the content of the file afterwards, so one comparison shows both
 * the result and whether a refused archive kept its bytes. The cases cover nested and joined
 * archives, damage, limits of size and effort, and random changes. Guessing the kind of a file, on
 * which unpacking reports, and listing a directory are tested alongside.
 */
#include <filesystem>

#include <gtest/gtest.h>
#include <wx/mstream.h>
#include <wx/zipstrm.h>
#include <wx/zstream.h>

#include "libs/common/DirIterator.h"
#include "libs/common/Path.h"
#include "libs/common/Unpack.h"
#include "support/Mutate.h"
#include "support/TempDir.h"

namespace {

const std::vector<std::string> MEMBERS{"ipfilter.dat", "guarding.p2p"};

std::string ContentOf(const wxMemoryOutputStream& stream)
{
	std::string content(static_cast<std::size_t>(stream.GetLength()), '\0');
	stream.CopyTo(content.data(), content.size());
	return content;
}

std::string GZip(const std::string& content)
{
	wxMemoryOutputStream packed;
	// The temporary stream ends with this statement, which writes the checksum and length that the
	// result needs.
	wxZlibOutputStream(packed, 9, wxZLIB_GZIP).Write(content.data(), content.size());
	return ContentOf(packed);
}

std::string Zip(const std::vector<std::pair<const char*, std::string>>& members, int level = 9)
{
	wxMemoryOutputStream packed;
	wxZipOutputStream zip(packed, level);
	for (const auto& [name, content] : members) {
		zip.PutNextEntry(name);
		zip.Write(content.data(), content.size());
	}
	// Writes the directory of the archive. It must come before the copy, since zip itself lives
	// until the return.
	zip.Close();
	return ContentOf(packed);
}

struct Unpacked {
	bool isUnpacked;
	FileKind kind;
	std::string content;
	friend bool operator==(const Unpacked&, const Unpacked&) = default;
};

// Unpacks the file "list" onto itself and reads it back.
Unpacked Unpack(const std::string& packed, uint64_t maxSize = MAX_UNPACKED)
{
	const TempDir dir;
	WriteWholeFile(dir.File("list"), packed);
	const UnpackResult result = UnpackArchive(CPath(dir.File("list")), MEMBERS, maxSize);
	// The file for the new content must be gone after success and failure alike.
	EXPECT_FALSE(std::filesystem::exists(dir.File(".list.new")));
	return {result.isUnpacked, result.kind, ReadWholeFile(dir.File("list"))};
}

// Flips the lowest bit of one byte, counted from the end, where 1 is the last byte.
std::string Damage(std::string packed, std::size_t fromEnd)
{
	packed[packed.size() - fromEnd] ^= 1;
	return packed;
}

} // namespace

TEST(FileKind, TheFirstBytesTellIt)
{
	const TempDir dir;
	const CPath path(dir.File("file"));
	// The file doesn't exist yet, which is an error and not an unknown kind.
	EXPECT_EQ(GuessFileType(path), FileKindError);
	// Two letters make a zip, one is still text. EF may begin a text but not follow its first
	// letter, a zero byte spoils it, and a control byte after ten characters is no longer looked
	// at.
	for (const auto& [content, kind] : std::vector<std::pair<std::string, FileKind>>{
	         {"", FileKindUnknown},
	         {"PK", FileKindZip},
	         {"P", FileKindText},
	         {"\x1F\x8B", FileKindGZip},
	         {"\x1F", FileKindUnknown},
	         {"\x0E\x01", FileKindMet},
	         {"\xE0", FileKindMet},
	         {"\xEF\xBB\xBF# list\r\n", FileKindText},
	         {"\xEF"
	          "a",
	             FileKindText},
	         {"a\xEF", FileKindUnknown},
	         {"0123456789\x01", FileKindText},
	         {std::string("text\0", 5), FileKindUnknown},
	     }) {
		WriteWholeFile(path.GetNative(), content);
		EXPECT_EQ(GuessFileType(path), kind) << content;
	}
}

TEST(Unpack, ArchivesAreUnpackedUntilSomethingElseComesOut)
{
	const std::string text(100'000, 'x');
	EXPECT_EQ(Unpack("text"), (Unpacked{false, FileKindText, "text"}));
	EXPECT_EQ(Unpack("\x0Emet"), (Unpacked{false, FileKindMet, "\x0Emet"}));
	EXPECT_EQ(Unpack(GZip(text)), (Unpacked{true, FileKindText, text}));
	// Joined gzip parts give one text, and what follows them without being gzip is left out.
	EXPECT_EQ(Unpack(GZip("one ") + GZip(text) + "rest"), (Unpacked{true, FileKindText, "one " + text}));
	// Three layers are opened one after the other, until the content is no archive.
	EXPECT_EQ(Unpack(GZip(Zip({{"ipfilter.dat", GZip(text)}}))), (Unpacked{true, FileKindText, text}));
	for (const int level : {0, 9}) {
		// The name must match exactly, with its directory and case. The empty member is passed
		// over, and the next one that is wanted and has content wins over the later "no". Level 0
		// stores the members, 9 compresses them.
		EXPECT_EQ(Unpack(Zip({{"dir/ipfilter.dat", "no"}, {"IPFILTER.DAT", "no"}, {"ipfilter.dat", ""},
		                         {"guarding.p2p", text}, {"ipfilter.dat", "no"}},
		              level)),
		    (Unpacked{true, FileKindText, text}));
	}
}

TEST(Unpack, ADamagedOrEndlessArchiveStaysAsItIs)
{
	const std::string text(100'000, 'x');
	std::string endless = "text";
	for (int i = 0; i < 9; ++i) {
		// Nine layers are more than will be opened, though the innermost is plain text.
		endless = GZip(endless);
	}
	EXPECT_EQ(Unpack(endless).kind, FileKindError);

	const std::string gzip = GZip(text);
	std::string badChecksum = Zip({{"ipfilter.dat", text}}, 0);
	// At level 0 the text lies in the archive as it is, so this changes one letter of it and only
	// the checksum can tell.
	badChecksum[50'000] = 'y';
	const std::string foreign = Zip({{"other", text}});
	for (const std::string& packed :
	    {gzip.substr(0, gzip.size() - 9), Damage(gzip, 8), gzip + Damage(gzip, 8), gzip + gzip.substr(0, 20),
	        badChecksum, foreign, std::string("PK"), std::string("\x1F\x8B")}) {
		EXPECT_EQ(Unpack(packed), (Unpacked{false, FileKindError, packed}));
	}
	// The outer layer was fine and has been replaced by what it held. The error comes from the
	// inner one, which has no wanted member.
	EXPECT_EQ(Unpack(GZip(foreign)), (Unpacked{true, FileKindError, foreign}));
}

TEST(Unpack, ASmallArchiveCannotFillTheDisk)
{
	const std::string text(1000, 'x');
	for (const std::string& packed :
	    {GZip(text), GZip(text.substr(1)) + GZip("x"), Zip({{"ipfilter.dat", text}})}) {
		EXPECT_EQ(Unpack(packed, 1000), (Unpacked{true, FileKindText, text}));
		EXPECT_EQ(Unpack(packed, 999), (Unpacked{false, FileKindError, packed}));
	}
}

TEST(Unpack, EmptyMembersOfOneNameDontTakeTheTimeOfAllOthers)
{
	// One empty member is passed over, but the search gives up before it has gone through 500.
	std::vector<std::pair<const char*, std::string>> members(500, {"ipfilter.dat", ""});
	members.emplace_back("ipfilter.dat", "text");
	EXPECT_EQ(Unpack(Zip(members)).kind, FileKindError);
}

TEST(Unpack, AnyArchiveIsRead)
{
	const std::string text = "127.0.0.1 - 127.0.0.2, 100, a range\n";
	ForEachMutation(
	    {BytesOf(GZip(text) + GZip(text)), BytesOf(Zip({{"other", text}, {"ipfilter.dat", text}}))},
	    [](std::span<const uint8_t> input) {
		    // The text has 36 bytes, so neither two copies nor the archives come near the bound.
		    EXPECT_LE(Unpack(std::string(TextOf(input))).content.size(), 1000);
	    },
	    {.rounds = 300});
}

TEST(DirIterator, NamesOfTheWantedKindAreListed)
{
	const TempDir dir;
	std::filesystem::create_directory(dir.File("folder"));
	for (const char* name : {"1.part.met", "2.part.met", "other", ".hidden"}) {
		WriteWholeFile(dir.File(name), "");
	}
	const auto list = [&](int kinds, const wxString& pattern) {
		std::vector<std::string> names;
		CDirIterator entries{CPath(dir.Path().string())};
		// The kinds and the pattern are given once, and an invalid path marks the end.
		for (CPath name = entries.GetFirstFile(kinds, pattern); name.IsOk(); name = entries.GetNextFile()) {
			names.push_back(name.GetNative());
		}
		// A directory lists its names in no fixed order.
		std::ranges::sort(names);
		return names;
	};
	using Names = std::vector<std::string>;
	EXPECT_EQ(list(wxDIR_FILES, "*.part.met"), (Names{"1.part.met", "2.part.met"}));
	// Hidden names have to be asked for, an empty pattern accepts each name, and the folder is
	// left out.
	EXPECT_EQ(list(wxDIR_FILES | wxDIR_HIDDEN, ""), (Names{".hidden", "1.part.met", "2.part.met", "other"}));
	EXPECT_EQ(list(wxDIR_DIRS, ""), Names{"folder"});
	EXPECT_TRUE(CDirIterator(CPath(dir.Path().string())).HasSubDirs());

	CDirIterator missing{CPath(dir.File("missing"))};
	EXPECT_FALSE(
	    missing.GetFirstFile(wxDIR_FILES).IsOk() || missing.GetNextFile().IsOk() || missing.HasSubDirs());
}
