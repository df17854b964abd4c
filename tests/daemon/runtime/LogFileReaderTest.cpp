/*
 * Writes log files by hand and reads them back line by line, as a remote control would get them.
 * The tests append to the file, replace, rename, empty and remove it between reads, because the
 * reader must keep its place through all of this. GetString returns false when no whole line is
 * left, and a later call may succeed again.
 */
#include <array>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>

#include <gtest/gtest.h>

#include "daemon/runtime/LogFileReader.h"
#include "support/TempDir.h"

namespace {

std::string AllLines(CLogFileReader& reader)
{
	std::string result;
	for (wxString line; reader.GetString(line);) {
		result += line.utf8_string();
	}
	return result;
}

} // namespace

TEST(LogFileReader, GivesWholeLinesThatAreMeantForARemoteControl)
{
	const TempDir dir;
	const std::string file = dir.File("logfile");
	const std::string longLine(10'000, 'x');
	// The line that begins with a dot is left out, and " half" is held back because its line break
	// has not been written yet.
	WriteWholeFile(file, " one\n.secret\n!zwölf\n" + longLine + "\n half");
	CLogFileReader reader(wxString::FromUTF8(file));
	EXPECT_EQ(AllLines(reader), " one\n!zwölf\n" + longLine + "\n");

	// The two pieces must come out as one line, so the reader may not lose or pass on the first
	// piece at the end of the file.
	std::ofstream(file, std::ios::app) << " and half\n";
	EXPECT_EQ(AllLines(reader), " half and half\n");

	WriteWholeFile(file, " new\n");
	reader.Reset();
	EXPECT_EQ(AllLines(reader), " new\n");
}

TEST(LogFileReader, GoesOnInTheNextFileWhenItHasReadThisOne)
{
	const TempDir dir;
	const std::string file = dir.File("logfile");
	WriteWholeFile(file, " one\n two\n");
	CLogFileReader reader(wxString::FromUTF8(file));
	wxString line;
	EXPECT_TRUE(reader.GetString(line));
	// The open handle still leads to the renamed file, so " two" can be read from there before the
	// reader goes on to " three".
	std::filesystem::rename(file, file + ".bak");
	WriteWholeFile(file, " three\n");
	reader.FollowNewFile();
	EXPECT_EQ(AllLines(reader), " two\n three\n");
	EXPECT_EQ(AllLines(reader), "");

	std::filesystem::remove(file); // while its disk is away, say
	// There is no file to follow at this moment. The wish is kept, and the file is found below
	// without a second call.
	reader.FollowNewFile();
	EXPECT_EQ(AllLines(reader), "");
	WriteWholeFile(file, " four\n");
	EXPECT_EQ(AllLines(reader), " four\n");
}

TEST(LogFileReader, HasTheDiskWriteNothing)
{
	const TempDir dir;
	const std::string file = dir.File("logfile");
	WriteWholeFile(file, " one\n");
	// Under the usual relatime rule, Linux updates an access time that is older than the last
	// change. An ordinary read would therefore move it away from 1 and cause a write to the disk.
	constexpr std::array<timespec, 2> TIMES{{{1, 0}, {2, 0}}}; // last read before the last change
	ASSERT_EQ(utimensat(AT_FDCWD, file.c_str(), TIMES.data(), 0), 0);
	CLogFileReader reader(wxString::FromUTF8(file));
	EXPECT_EQ(AllLines(reader), " one\n");
	struct stat status {};
	ASSERT_EQ(stat(file.c_str(), &status), 0);
	EXPECT_EQ(status.st_atime, 1);
}

TEST(LogFileReader, GoesOnInAFileThatOthersHaveEmptied)
{
	const TempDir dir;
	const std::string file = dir.File("logfile");
	WriteWholeFile(file, " one\n two\n");
	CLogFileReader reader(wxString::FromUTF8(file));
	EXPECT_EQ(AllLines(reader), " one\n two\n");
	// The file now has 7 bytes, fewer than the 10 already read. A reader that stayed at its old
	// position would find nothing.
	WriteWholeFile(file, " three\n");
	EXPECT_EQ(AllLines(reader), " three\n");
}

TEST(LogFileReader, BeginsSomeLinesBeforeTheEnd)
{
	const TempDir dir;
	const std::string file = dir.File("logfile");
	const std::string longLine = std::string(100'000, 'x') + "\n";
	WriteWholeFile(file, " one\n two\n" + longLine + " four\n half");
	CLogFileReader reader(wxString::FromUTF8(file));
	// The unfinished " half" is neither counted nor returned, so 1 gives " four". A number beyond
	// the lines there are, such as 9, gives them all.
	for (const auto& [lines, expected] : std::map<unsigned, std::string>{{0, ""}, {1, " four\n"},
	         {3, " two\n" + longLine + " four\n"}, {9, " one\n two\n" + longLine + " four\n"}}) {
		reader.SkipToLast(lines);
		EXPECT_EQ(AllLines(reader), expected) << lines;
	}
}

TEST(LogFileReader, GivesLinesAgainThatDidNotArrive)
{
	const TempDir dir;
	WriteWholeFile(dir.File("logfile"), " one\n two\n three\n");
	CLogFileReader reader(wxString::FromUTF8(dir.File("logfile")));
	wxString line;
	EXPECT_TRUE(reader.GetString(line));
	reader.Commit();
	EXPECT_EQ(AllLines(reader), " two\n three\n");
	// Goes back to the last Commit, which came after " one", so the two lines read since then are
	// given once more.
	reader.Rollback();
	EXPECT_EQ(AllLines(reader), " two\n three\n");
}
