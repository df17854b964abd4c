/*
 * Exercises file access, mostly in temporary directories: how the open modes treat existing and
 * missing files, reading past the end, and lengths beyond 32 bits. The larger half is about
 * ModeSafeWrite, where new content goes to a neighbour with the suffix .new and only a successful
 * Close puts it in place of the old file. Dropping the object, a refused rename, a full disk or a
 * killed process must therefore leave what is under the real name whole.
 */
#include "data/CFile.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "libs/common/Exceptions.h"
#include "support/Asserts.h"
#include "support/CapturedLog.h"
#include "support/FullDisk.h"
#include "support/KillAfter.h"
#include "support/TempDir.h"

namespace fs = std::filesystem;

namespace {

void WriteText(CFile& file, const std::string& text)
{
	file.Write(text.data(), text.size());
}

bool SaveSafely(const std::string& path, const std::string& text, int access = CFile::ACCESS_DEFAULT)
{
	CFile file(CPath(wxString::FromUTF8(path)), CFile::ModeSafeWrite, access);
	WriteText(file, text);
	return file.Close();
}

/// Saves long texts of one letter for ever.
void SaveForEver(const std::string& path, const std::function<void()>& onSaved)
{
	// Neighbouring saves use different letters, so a file mixed from two of them can be told from
	// a whole one.
	for (char letter = 'A';; letter = letter == 'Z' ? 'A' : static_cast<char>(letter + 1)) {
		CFile file(CPath(wxString::FromUTF8(path)), CFile::ModeSafeWrite);
		for (int i = 0; i < 100; ++i) {
			WriteText(file, std::string(1000, letter));
		}
		if (!file.Close()) {
			return;
		}
		// Reported only after Close succeeded, so a counted save is already under its real name.
		onSaved();
	}
}

bool IsOneWholeText(const std::string& text)
{
	// SaveForEver writes 100 times 1000 characters; the length reveals a cut file, the search a
	// mixed one.
	return text.size() == 100000 && text.find_first_not_of(text[0]) == text.npos;
}

} // namespace

TEST(CFile, EachModeTreatsAnExistingFileItsOwnWay)
{
	struct Case {
		CFile::OpenMode mode;
		const char* existing; ///< content after "XY" was written over "abc"; "refused" when it can't be
		const char* missing;
	};
	for (const Case& c : std::vector<Case>{
	         {CFile::ModeRead, "refused", "refused"},
	         {CFile::ModeWrite, "XY", "XY"},
	         {CFile::ModeReadWrite, "XYc", "refused"},
	         {CFile::ModeWriteExclusive, "refused", "XY"},
	         {CFile::ModeSafeWrite, "XY", "XY"},
	     }) {
		for (const bool exists : {true, false}) {
			const TempDir dir;
			if (exists) {
				WriteWholeFile(dir.File("file"), "abc");
			}
			std::string result = "refused";
			try {
				CFile file(CPath(wxString::FromUTF8(dir.File("file"))), c.mode);
				// A refusal shows either here or as an exception, and both leave the result at
				// "refused".
				if (file.IsOpened()) {
					WriteText(file, "XY");
					EXPECT_TRUE(file.Close());
					result = ReadWholeFile(file.GetFilePath().GetNative());
				}
			} catch (const CIOFailureException&) {
			}
			EXPECT_EQ(result, exists ? c.existing : c.missing) << c.mode;
		}
	}
}

TEST(CFile, ReadsFieldsUpToTheEnd)
{
	const TempDir dir;
	WriteWholeFile(dir.File("file"), "\x01\x02\x03\x04\x05");
	CFile file(CPath(wxString::FromUTF8(dir.File("file"))));
	EXPECT_EQ(file.ReadUInt32(), 0x04030201U);
	EXPECT_EQ(file.GetAvailable(), 1U);
	EXPECT_THROW((void)file.ReadUInt16(), CEOFException);
	// Seeking beyond the five bytes is allowed; what is available is then 0, not 5 - 10 wrapped
	// around.
	EXPECT_EQ(file.Seek(10), 10U);
	EXPECT_EQ(file.GetAvailable(), 0U);
	EXPECT_TRUE(file.Close());
	EXPECT_THROW((void)file.Close(), CInvalidStateEx);
	EXPECT_THROW((void)file.ReadUInt8(), CInvalidStateEx);
	EXPECT_NE(TakeLastAssertion(), "");
}

TEST(CFile, AFailedOpenLeavesOneLine)
{
	const CapturedLog log;
	CFile file(CPath("/missing/file"));
	EXPECT_FALSE(file.IsOpened());
	EXPECT_EQ(log.Lines(), std::vector<std::string>{
	                           "CFile: Error when opening file (/missing/file): No such file or directory"});
}

TEST(CFile, GrowsBeyond32Bits)
{
	const TempDir dir;
	CFile file;
	ASSERT_TRUE(file.Create(CPath(wxString::FromUTF8(dir.File("file")))));
	EXPECT_TRUE(file.SetLength(5'000'000'000));
	EXPECT_EQ(file.GetLength(), 5'000'000'000U);
	EXPECT_FALSE(CFile().Create(file.GetFilePath()));
}

TEST(CFileSafeWrite, OnlyCloseReplacesTheOldFile)
{
	const TempDir dir;
	const std::string path = dir.File("known.met");
	WriteWholeFile(path, "old");
	{
		CFile file(CPath(wxString::FromUTF8(path)), CFile::ModeSafeWrite);
		// The block ends without Close, so the destructor must discard the half text.
		WriteText(file, "half");
	}
	EXPECT_EQ(ReadWholeFile(path), "old");
	EXPECT_TRUE(SaveSafely(path, "new"));
	EXPECT_EQ(ReadWholeFile(path), "new");
	EXPECT_FALSE(fs::exists(path + ".new"));
}

TEST(CFileSafeWrite, ASecretIsOnlyForItsOwner)
{
	const TempDir dir;
	const std::string path = dir.File("key");
	// A leftover temporary file with wider permissions must not pass them on to the secret.
	WriteWholeFile(path + ".new", "left behind");
	fs::permissions(path + ".new", fs::perms(0644));
	EXPECT_TRUE(SaveSafely(path, "secret", CFile::ACCESS_PRIVATE));
	EXPECT_EQ(fs::status(path).permissions(), fs::perms(0600));
}

TEST(CFileSafeWrite, ARefusedRenameIsAFailure)
{
	const TempDir dir;
	// A file can't be renamed over a directory, so Close has to report the failure.
	fs::create_directory(dir.File("target"));
	EXPECT_FALSE(SaveSafely(dir.File("target"), "new"));
	EXPECT_TRUE(fs::is_directory(dir.File("target")));
}

TEST(CFileSafeWrite, AFullDiskLeavesTheOldFile)
{
	const TempDir dir;
	const std::string path = dir.File("known.met");
	WriteWholeFile(path, "old");
	const FullDisk full(1000);
	EXPECT_THROW(SaveSafely(path, std::string(1001, 'x')), CIOFailureException);
	EXPECT_EQ(ReadWholeFile(path), "old");
}

TEST(CFileSafeWrite, AKilledProcessLeavesAWholeFile)
{
	const TempDir dir;
	const std::string path = dir.File("known.met");
	for (unsigned saves = 1; saves <= 10; ++saves) {
		// More saves than asked for may finish before the kill, hence "at least". The first round
		// needs one, as there is no file to read before it.
		ASSERT_GE(KillAfter(saves, [&](const auto& onSaved) { SaveForEver(path, onSaved); }), saves);
		EXPECT_TRUE(IsOneWholeText(ReadWholeFile(path)));
	}
}
