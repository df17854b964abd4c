/*
 * Paths are split, joined, cleaned, compared and used on a real disk. The text tests need no
 * files, while the others work in a temporary directory that each of them makes for itself. A
 * replacement for the system's rename call lets one test pretend that the disk ignores the case of
 * letters; it is steered by a flag that the whole program shares. The file tests also look at the
 * captured log and at the last assertion, so that an ordinary failure is told apart from a wrong
 * call.
 */
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <strings.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

#include <gtest/gtest.h>

#include "libs/common/Path.h"
#include "libs/common/PathText.h"
#include "libs/common/StringFunctions.h"
#include "support/Asserts.h"
#include "support/CapturedLog.h"
#include "support/TempDir.h"

namespace {

// Turns the bytes from UTF-8 explicitly, because wxString would otherwise read a narrow literal by
// the current locale.
CPath PathOf(const char* text)
{
	return CPath(wxString::FromUTF8(text));
}

/// Whether files lie on a disk that doesn't tell capital letters from small ones.
std::atomic<bool> s_isCaseBlind = false;

} // namespace

/// Takes the place of the system's function in this program.
extern "C" int renameat2(int fromDir, const char* from, int toDir, const char* to, unsigned flags) noexcept
{
	// Two spellings of one name count as taken here, as they would where both lead to the same
	// file. Equal names match too.
	if (s_isCaseBlind && strcasecmp(from, to) == 0) {
		errno = EEXIST;
		return -1;
	}
	// The kernel is called directly, since calling renameat2 by its name would come back to this
	// function.
	return static_cast<int>(syscall(SYS_renameat2, fromDir, from, toDir, to, flags));
}

TEST(Path, NamesAreTakenApartAndPutTogether)
{
	const CPath file("dir.d/archive.tar.gz");
	const auto raw = [](const CPath& path) { return path.GetRaw().utf8_string(); };
	EXPECT_EQ(file.GetExt(), "gz");
	EXPECT_EQ(raw(file.RemoveExt()), "dir.d/archive.tar");
	EXPECT_EQ(raw(file.RemoveAllExt()), "dir.d/archive");
	EXPECT_EQ(raw(file.GetPath()), "dir.d");
	EXPECT_EQ(raw(file.GetFullName()), "archive.tar.gz");
	// The postfix goes before the last extension only, so "tar" stays in front of it; without an
	// extension it goes to the end.
	EXPECT_EQ(raw(file.AddPostfix("(1)")), "dir.d/archive.tar(1).gz");
	EXPECT_EQ(raw(CPath("dir.d/file").AddPostfix("_1")), "dir.d/file_1");
	EXPECT_EQ(raw(CPath("dir.d/file").RemoveExt()), "dir.d/file");
	EXPECT_EQ(raw(CPath("/dir/").GetFullName()), "");
	EXPECT_EQ(raw(CPath("/file").GetPath()), "/");
	// The dot is added where it is missing and not doubled where it is given.
	for (const char* ext : {"part", ".part"}) {
		EXPECT_EQ(raw(CPath("x").AppendExt(ext)), "x.part");
	}
	EXPECT_EQ(raw(CPath("x").AppendExt("")), "x");
	// Joining leaves one separator between the parts, whether both sides bring one or just the
	// left one does. An empty side adds none.
	EXPECT_EQ(raw(CPath("/dir/").JoinPaths(CPath("/file"))), "/dir/file");
	EXPECT_EQ(raw(CPath("/").JoinPaths(CPath("file"))), "/file");
	EXPECT_EQ(raw(CPath().JoinPaths(CPath("x"))), "x");
	EXPECT_EQ(raw(CPath("x").JoinPaths(CPath())), "x");
	// A whole run of separators goes, but just at the side that is asked for.
	EXPECT_EQ(StripSeparators("//a/", wxString::leading), "a/");
	EXPECT_EQ(StripSeparators("/a//", wxString::trailing), "/a");
	EXPECT_EQ(StripSeparators("//", wxString::leading), "");
}

TEST(Path, ANameIsCleanedForTheFileSystem)
{
	// The slash and the tab go in both modes. The colon and the question mark go only when the
	// last argument is true.
	EXPECT_EQ(CleanupName("a/b:c?\t.txt", true, true), "abc.txt");
	EXPECT_EQ(CleanupName("a/b:c?\t.txt", true, false), "ab:c?.txt");
	EXPECT_EQ(CleanupName("my file", false, false), "my%20file");
	// A device name counts up to its first dot, even with a blank before it, so "nul.tar.gz" and
	// "com1 .txt" get an underscore while "console.txt" does not. Dots and blanks at the end are
	// dropped, which leaves nothing of "...".
	for (const auto& [name, clean] : std::vector<std::pair<const char*, const char*>>{{"CON", "_CON"},
	         {"nul.tar.gz", "_nul.tar.gz"}, {"com1 .txt", "_com1 .txt"}, {"com0.txt", "com0.txt"},
	         {"console.txt", "console.txt"}, {"name.", "name"}, {"name . ", "name"}, {"...", ""}}) {
		EXPECT_EQ(CleanupName(name, true, true), clean);
		EXPECT_EQ(CleanupName(name, true, false), name);
	}
	EXPECT_EQ(FitFileName("movie.avi", "(1)"), "movie(1).avi");
	// A name of which nothing usable is left is replaced, and the postfix is still added.
	EXPECT_EQ(FitFileName("..", "(1)"), "Unknown(1)");
	EXPECT_EQ(FitFileName("  "), "Unknown");
	// A long run of blanks would push the real extension out of sight, so three of the 60 are
	// kept.
	EXPECT_EQ(FitFileName("film - 1.avi" + wxString(' ', 60) + ".exe"), "film - 1.avi   .exe");
	for (const wchar_t blank : {L'\u3164', L'\t', L'\u2028'}) { // the last two are shown as blanks
		// 8 letters of "film.avi", 3 blanks and 4 of ".exe" make 15.
		EXPECT_EQ(FitFileName("film.avi" + wxString(blank, 60) + ".exe").length(), 15U);
	}
	wxString gap; // with marks that nobody sees
	for (int i = 0; i < 60; ++i) {
		// A mark after each blank must not split the run into 60 short ones, which would all be
		// kept.
		gap += i % 2 == 0 ? L" \u200E" : L" \u00AD";
	}
	EXPECT_EQ(OneLine(FitFileName("film.avi" + gap + ".exe")).Freq(' '), 3U);
	const wxUniChar letter = wxString::FromUTF8("ж")[0]; // two bytes
	// 123 letters of two bytes, 4 bytes of postfix and 4 of extension make 254. One more letter
	// would make 256, above the 255 bytes that Linux allows for a name.
	EXPECT_EQ(FitFileName(wxString(letter, 140) + ".avi", "(10)"), wxString(letter, 123) + "(10).avi");
	const wxUniChar rawByte = 0x100080;
	// The size that counts is that of the native name, not the number of characters.
	EXPECT_EQ(ToNativePath(FitFileName(wxString(rawByte, 300))).size(), 252U);
}

TEST(Path, ALongPathIsShortenedForDisplay)
{
	const CPath path("C:/very/long/directory/file.txt");
	// The path has 31 characters, so it just fits.
	EXPECT_EQ(CPath::TruncatePath(path, 31, true), path.GetRaw());
	// The 5 characters of the mark and the 23 of "long/directory/file.txt" make exactly 28. With a
	// limit of 20 "directory" no longer fits and the bare name remains; with 5 not even that does.
	EXPECT_EQ(CPath::TruncatePath(path, 28, true), "[...]long/directory/file.txt");
	EXPECT_EQ(CPath::TruncatePath(path, 20, true), "file.txt");
	EXPECT_EQ(CPath::TruncatePath(path, 5, true), "");
	// Without the last argument the end is cut instead: 5 characters of the path and 5 of the
	// mark.
	EXPECT_EQ(CPath::TruncatePath(path, 10), "C:/ve[...]");
}

TEST(Path, DifferentSpellingsOfOnePathAreTheSame)
{
	const wxString here = wxString::FromUTF8(std::filesystem::current_path().string());
	// Dots are resolved before comparing, and a relative path is taken from the current directory,
	// so both need no existing file.
	EXPECT_EQ(CPath("/dir/../file"), CPath("/file"));
	EXPECT_EQ(CPath("file"), CPath(here + "/./file"));
	EXPECT_NE(CPath("/a/file"), CPath("/a/File"));
	// A slash at the end makes a difference for equality but not for IsSameDir.
	EXPECT_NE(CPath("/a/b"), CPath("/a/b/"));
	EXPECT_TRUE(CPath("/a/b").IsSameDir(CPath("/a/b/")));
	EXPECT_FALSE(CPath("/").IsSameDir(CPath("/a")));
	EXPECT_TRUE(CPath("/").IsSameDir(CPath("//")));

	// The beginning is compared by whole names: "/a" leads to "/a/bc" but not to "/abc". An empty
	// path is the beginning of none.
	EXPECT_TRUE(CPath("/a/bc").StartsWith(CPath("/a")));
	EXPECT_TRUE(CPath("/a/bc").StartsWith(CPath("/a/bc/")));
	EXPECT_TRUE(CPath("/a").StartsWith(CPath("/")));
	EXPECT_FALSE(CPath("/abc").StartsWith(CPath("/a")));
	EXPECT_FALSE(CPath("/Music/x").StartsWith(CPath("/music")));
	EXPECT_FALSE(CPath("/a").StartsWith(CPath()));
}

TEST(Path, AFileWhoseNameIsNotUtf8IsUsedAndStoredLikeAnyOther)
{
	const TempDir dir;
	WriteWholeFile(dir.File("\xE9t\xE9"), "warm");
	// A lone byte E9 is no valid UTF-8. The path still has to find the file and give back the same
	// bytes, while the printable form shows the byte as "é".
	const CPath path = CPath::FromUniv(wxString::From8BitData(dir.File("\xE9t\xE9").c_str()));
	EXPECT_EQ(path.GetFileSize(), 4);
	EXPECT_EQ(path.GetFullName().GetPrintable(), wxString::FromUTF8("été"));
	EXPECT_EQ(path.GetNative(), dir.File("\xE9t\xE9"));

	const CPath ordinary = PathOf("жизнь");
	EXPECT_EQ(ordinary.GetPrintable(), ordinary.GetRaw());
	// The stored form has one character for each byte of the UTF-8 name. FromUniv takes it back,
	// and also accepts a text that was stored as it is.
	EXPECT_EQ(CPath::ToUniv(ordinary), wxString::From8BitData("жизнь"));
	EXPECT_EQ(CPath::FromUniv(CPath::ToUniv(ordinary)), ordinary);
	EXPECT_EQ(CPath::FromUniv(ordinary.GetRaw()), ordinary);
}

TEST(Path, ANameOfBytesThatNoCharacterHasCanBeWrittenIntoTexts)
{
	// The first sequence stands for 0x110000, one past the last Unicode character, and the second
	// for 0x7FFFFFFF. The bytes must survive the way through wxString, and the texts must still
	// convert to UTF-8, where a failure would give an empty string.
	const std::string name = "\xF4\x90\x80\x80 and \xFD\xBF\xBF\xBF\xBF\xBF.avi";
	const CPath path(wxString(name.c_str(), *wxConvFileName));
	EXPECT_EQ(path.GetNative(), name);
	EXPECT_NE(path.GetRaw().utf8_string(), "");
	EXPECT_NE(path.GetPrintable().utf8_string(), "");
}

TEST(Path, NoCharacterPassesForASeparator)
{
	// The low byte of U+10002F is that of a slash, and U+100000 ends in a zero byte. If those
	// bytes were written alone, the name would lead to another directory or end early.
	const CPath path = PathOf("..\U0010002F..\U0010002Fevil\U00100000");
	EXPECT_EQ(path.GetNative(), "..\uFFFD..\uFFFDevil\uFFFD");
}

TEST(Path, AFileGetsCapitalLettersAlsoOnADiskThatDoesNotTellThemApart)
{
	const TempDir dir;
	const CPath file(dir.File("film.avi"));
	const CPath other(dir.File("Film.AVI"));
	ASSERT_TRUE(file.CreateFile());
	s_isCaseBlind = true;
	// The system reports that the target exists, yet it is the same file under another spelling,
	// so the renaming must succeed.
	EXPECT_TRUE(CPath::RenameFile(file, other));
	EXPECT_FALSE(CPath::RenameFile(other, other));
	// The flag is global, so it is taken back before the next steps and tests.
	s_isCaseBlind = false;
	EXPECT_TRUE(other.FileExists() && !file.FileExists());

	ASSERT_TRUE(file.CreateFile());
	// Now both names exist as separate files, and neither may be lost.
	EXPECT_FALSE(CPath::RenameFile(file, other)) << "these are two";
	EXPECT_TRUE(other.FileExists() && file.FileExists());

	// Leaves the source and a neighbour whose name is close to the target's.
	ASSERT_TRUE(CPath::RemoveFile(other) && CPath(dir.File("Film_.AVI")).CreateFile());
	EXPECT_TRUE(CPath::RenameFile(file, other)) << "whatever else is there";
}

TEST(Path, FilesAreAskedForAndChanged)
{
	const TempDir dir;
	const CPath root(dir.Path().string());
	const CPath file = root.JoinPaths(CPath("file"));
	const CPath other = root.JoinPaths(CPath("other"));
	CapturedLog log;

	EXPECT_TRUE(file.CreateFile());
	WriteWholeFile(file.GetNative(), "content");
	EXPECT_FALSE(file.CreateFile());
	// Still 7 bytes, so the refused CreateFile above has not emptied the file.
	EXPECT_EQ(file.GetFileSize(), 7);
	EXPECT_GT(file.GetModificationTime(), 0);
	EXPECT_GT(root.GetFreeSpace(), 0);
	EXPECT_TRUE(file.IsFile(CPath::readable + CPath::writable));
	EXPECT_FALSE(file.IsDir() || root.IsFile());
	EXPECT_TRUE(CPath("/").IsDir(CPath::readable));
	EXPECT_TRUE(CPath(root.GetRaw() + "/").DirExists());

	EXPECT_TRUE(CPath::BackupFile(file, ".bak"));
	EXPECT_EQ(ReadWholeFile(dir.File("file.bak")), "content");
	EXPECT_TRUE(CPath::CopyFile(file, other));
	// The target exists by now. Copying and renaming refuse to replace it unless, as below, the
	// last argument of RenameFile allows it.
	EXPECT_FALSE(CPath::CopyFile(file, other));
	EXPECT_FALSE(CPath::RenameFile(file, other));
	EXPECT_TRUE(log.Contains("Failed to rename '" + file.GetNative() + "' to"));
	EXPECT_TRUE(CPath::RenameFile(file, other, true));
	EXPECT_FALSE(file.FileExists());
	EXPECT_TRUE(CPath::RemoveFile(other));

	// The file has just been removed, so there is nothing to copy, and no empty backup may be left
	// behind.
	EXPECT_FALSE(CPath::BackupFile(other, ".bak"));
	EXPECT_FALSE(CPath(other.GetRaw() + ".bak").FileExists());
	for (const CPath& missing : {CPath(), other}) {
		EXPECT_EQ(missing.GetFileSize(), -1);
		EXPECT_EQ(missing.GetModificationTime(), -1);
		EXPECT_EQ(missing.GetFreeSpace(), -1);
	}
	EXPECT_TRUE(other.MakeDir() && other.RemoveDir());
	// The failures above are ordinary results and must not raise an assertion.
	EXPECT_EQ(TakeLastAssertion(), "");
}
