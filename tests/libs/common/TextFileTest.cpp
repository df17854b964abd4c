/*
 * Text files are written as raw bytes and read as lines, and the other way round. Reading covers
 * the flags, several encodings, damaged input and random changes to it. Writing shows that new
 * content takes the place of the old in one step, and that a failure is returned while the use of
 * a closed file raises an assertion.
 */
#include <gtest/gtest.h>

#include "libs/common/TextFile.h"
#include "support/Asserts.h"
#include "support/Mutate.h"
#include "support/TempDir.h"

namespace {

using Lines = std::vector<wxString>;

// Sends the bytes through a real file, whose directory goes away on return. The result of Open is
// not looked at, so refused content simply gives no lines.
Lines LinesOf(const std::string& content, int flags = TextReadAll)
{
	const TempDir dir;
	WriteWholeFile(dir.File("list"), content);
	CTextFile file;
	file.Open(dir.File("list"), CTextFile::read);
	return file.ReadLines(flags);
}

} // namespace

TEST(TextFile, TheFlagsSayWhichLinesCount)
{
	// With no flags the newline at the end is followed by one more, empty line.
	EXPECT_EQ(LinesOf("a\r\nb\n", 0), (Lines{"a", "b", ""}));
	EXPECT_EQ(LinesOf("a\r\nb\n", TextReadSkipEmpty), (Lines{"a", "b"}));
	// Blanks around a line are cut before it is judged, and a long comment must go as a whole, not
	// leave its tail as a line.
	EXPECT_EQ(LinesOf("  # note\n   \n  x  \n\t#" + std::string(5000, 'c') + "\ny"), (Lines{"x", "y"}));
	EXPECT_EQ(LinesOf(" # ", 0), (Lines{" # "}));
	// The length is given because of the zero bytes. A line ends at the first of them.
	EXPECT_EQ(LinesOf(std::string("\0a\nb\0c", 6), 0), (Lines{"", "b"}));
	EXPECT_EQ(LinesOf("\xE9t\xE9"), (Lines{wxString::FromUTF8("été")}));
	// The mark at the start of the file must go first, or the "#" would not begin the line.
	EXPECT_EQ(LinesOf("\xEF\xBB\xBF# note\nx"), (Lines{"x"}));
	// UTF-16 with the low byte first: 16 04 is U+0416.
	EXPECT_EQ(LinesOf(std::string("\xFF\xFE\x16\x04\n\0y\0", 8)), (Lines{wxString::FromUTF8("Ж"), "y"}));
	EXPECT_EQ(LinesOf(""), Lines{});
}

TEST(TextFile, ALongLineKeepsEveryCharacter)
{
	// The "x" puts the letters of two bytes at odd offsets, so a buffer of even size would end in
	// the middle of one.
	const wxString line = "x" + wxString(wxString::FromUTF8("ж")[0], 2000);
	EXPECT_EQ(LinesOf(line.utf8_string()), Lines{line});
}

TEST(TextFile, DamagedWideCharactersAreRefused)
{
	const TempDir dir;
	// Half of a surrogate pair, an odd number of bytes, and a four-byte character beyond Unicode.
	for (const std::string& content : {std::string("\xFF\xFE\xDD\xDD\xDD\xDD"), std::string("\xFF\xFEx"),
	         std::string("\xFF\xFE\0\0\xDD\xDD\xDD\xDD", 8)}) {
		WriteWholeFile(dir.File("list"), content);
		EXPECT_FALSE(CTextFile().Open(dir.File("list"), CTextFile::read));
	}
	EXPECT_EQ(TakeLastAssertion(), "");
}

TEST(TextFile, AnyContentIsReadOrRefused)
{
	ForEachMutation({BytesOf("# ж\r\n  /home/я/Музыка\n\n/x#\n"), BytesOf("\xFF\xFE\x16\x04x")},
	    [](std::span<const uint8_t> input) {
		    // A line takes at least one byte of input.
		    EXPECT_LE(LinesOf(std::string(TextOf(input))).size(), input.size());
	    },
	    {.rounds = 300});
}

TEST(TextFile, NewLinesReplaceTheOldOnesAtOnce)
{
	const TempDir dir;
	const wxString name = dir.File("list");
	WriteWholeFile(dir.File("list"), "old");
	CTextFile file;
	ASSERT_TRUE(file.Open(name, CTextFile::write));
	EXPECT_TRUE(file.WriteLine("a\nb"));
	// The old content stays until the writing is finished, which WriteLines does by itself.
	EXPECT_EQ(ReadWholeFile(dir.File("list")), "old");
	EXPECT_TRUE(file.WriteLines({"c", "d"}));
	// The line break inside the first text is written like the others, and the last line gets
	// none.
	EXPECT_EQ(ReadWholeFile(dir.File("list")), "a\r\nb\r\nc\r\nd");

	ASSERT_TRUE(file.Open(name, CTextFile::write));
	// Closing without a line written is a valid way to empty the file.
	EXPECT_TRUE(file.Close());
	EXPECT_EQ(ReadWholeFile(dir.File("list")), "");
}

TEST(TextFile, WhatCannotBeSavedIsReported)
{
	const TempDir dir;
	CTextFile file;
	EXPECT_FALSE(file.Open(dir.File("missing/list"), CTextFile::write));
	EXPECT_FALSE(file.Open(dir.File("missing"), CTextFile::read));
	EXPECT_TRUE(file.ReadLines().empty());

	ASSERT_TRUE(file.Open(dir.File("list"), CTextFile::write));
	// The directory can still be made after Open, so the file of that name is not created before
	// saving.
	std::filesystem::create_directory(dir.File(".list.new")); // in the way of the new content
	EXPECT_FALSE(file.WriteLines({"a"}));
	EXPECT_FALSE(file.Close());
	EXPECT_EQ(TakeLastAssertion(), "");

	// The file is closed by now, which is a mistake of the caller and raises an assertion, unlike
	// the failures before.
	EXPECT_FALSE(file.WriteLine("a"));
	EXPECT_NE(TakeLastAssertion(), "");
	EXPECT_EQ(file.GetNextLine(), "");
	EXPECT_TRUE(TakeLastAssertion().ends_with("Trying to read from closed file."));
}
