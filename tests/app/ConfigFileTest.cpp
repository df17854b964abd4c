/*
 * Writes settings files into a temporary directory, opens them with CConfigFile and checks what
 * comes back. The usual path is to prepare the file and perhaps its .bak beside it, open it,
 * change a setting, Flush, and then look at the disk again with ReadBack. A log captured by a test
 * shows whether the user was told of a loss. Opening is more than reading: it can change
 * permissions, bring a backup back or put copies aside, so the order of writing files and opening
 * them matters here.
 */
#include "app/ConfigFile.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "support/Asserts.h"
#include "support/CapturedLog.h"
#include "support/TempDir.h"

namespace {

namespace fs = std::filesystem;

// Opens the file anew at each call, so the answer comes from the disk and not from the memory of a
// CConfigFile that the test still holds. An absent key gives "missing". The file must be one that
// Open accepts, as a nullptr from it would be dereferenced here.
std::string ReadBack(const std::string& file, const char* key)
{
	return CConfigFile::Open(wxString::FromUTF8(file))->Read(key, "missing").utf8_string();
}

} // namespace

TEST(ConfigFile, TextsComeBackAsTheyWere)
{
	const TempDir dir;
	const std::string file = dir.File("orvex.conf");
	// Each text would suffer from a different kind of processing: expansion of variables,
	// conversion of the character set, trimming and unescaping, splitting into lines. The rounds
	// share one file, so a later one also replaces the value of the round before.
	for (const std::string text : {"$HOME ${PATH} $(USER)", "é ü 日本", " \"a\" \\ [b]=c # ", "two\nlines"}) {
		const auto config = CConfigFile::Open(wxString::FromUTF8(file));
		config->Write("/Group/Key", wxString::FromUTF8(text));
		EXPECT_TRUE(config->Flush());
		EXPECT_EQ(ReadBack(file, "/Group/Key"), text);
	}
}

TEST(ConfigFile, OnlyItsOwnerCanReadIt)
{
	const TempDir dir;
	const std::string file = dir.File("orvex.conf");
	WriteWholeFile(file, "[i2p]\ntcpPrivKey=secret\n");
	// Group and others may read the file at first. Opening alone has to take that right away,
	// before anything is written.
	fs::permissions(file, fs::perms(0644));

	const auto config = CConfigFile::Open(file);
	EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));
	config->Write("/i2p/udpPrivKey", "secret too");
	EXPECT_TRUE(config->Flush());
	// New content goes through another file first, so a save could bring the wider permissions
	// back.
	EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));
}

TEST(ConfigFile, WhatOtherEditorsWriteIsRead)
{
	const TempDir dir;
	const std::string file = dir.File("orvex.conf");
	// Three things at once: a byte order mark before the first group, an é as the single Latin-1
	// byte E9, which is not valid UTF-8, and a last line without a newline.
	WriteWholeFile(file, "\xEF\xBB\xBF[Pelda]\nNick=Ren\xe9\nMaxUpload=7");
	EXPECT_EQ(ReadBack(file, "/Pelda/Nick"), "René");
	EXPECT_EQ(ReadBack(file, "/Pelda/MaxUpload"), "7");

	// The group [Pelda] comes twice with another one between. The keys of both parts have to be
	// found under the same path.
	WriteWholeFile(file, "[Pelda]\nNick=Ann\n[i2p]\nI2PServerIP=host\n[Pelda]\nMaxUpload=8\n");
	EXPECT_EQ(ReadBack(file, "/Pelda/Nick"), "Ann");
	EXPECT_EQ(ReadBack(file, "/Pelda/MaxUpload"), "8");
	EXPECT_EQ(TakeLastAssertion(), "");
}

TEST(ConfigFile, AFailedSaveKeepsTheOldFileAndIsTriedAgain)
{
	const TempDir dir;
	const std::string file = dir.File("orvex.conf");
	WriteWholeFile(file, "[Pelda]\nNick=old\n");
	const auto config = CConfigFile::Open(file);
	const CapturedLog log;
	// A directory can't be opened for writing even by root, whom missing permissions would not
	// stop.
	fs::create_directory(dir.File(".orvex.conf.new")); // in the way of new content
	EXPECT_TRUE(config->Flush());                      // there is none yet
	config->Write("/Pelda/Nick", "new");
	EXPECT_FALSE(config->Flush());
	EXPECT_TRUE(log.Contains("Cannot save the configuration file"));
	EXPECT_EQ(ReadBack(file, "/Pelda/Nick"), "old");

	// No Write comes before the next Flush, so the failed one must have kept the change as still
	// to be saved.
	fs::remove(dir.File(".orvex.conf.new"));
	EXPECT_TRUE(config->Flush());
	EXPECT_EQ(ReadBack(file, "/Pelda/Nick"), "new");
}

TEST(ConfigFile, AFileThatCannotBeReadIsNotTakenForAnEmptyOne)
{
	const TempDir dir;
	const std::string file = dir.File("orvex.conf");
	const CapturedLog log;
	fs::create_directory(file);
	// The result is nullptr and not an object without settings, which a later save could put in
	// the place of the real ones.
	EXPECT_EQ(CConfigFile::Open(file), nullptr);
	fs::remove(file);
	// A plain open of a FIFO for reading waits for a writer. None ever comes here, so Open has to
	// refuse it without waiting or the test hangs.
	ASSERT_EQ(mkfifo(file.c_str(), 0600), 0);
	EXPECT_EQ(CConfigFile::Open(file), nullptr);
	EXPECT_EQ(log.Lines().size(), 2U);
	EXPECT_TRUE(log.Contains("Cannot read the configuration file"));
}

TEST(ConfigFile, ADamagedFileGetsTheContentOfItsBackup)
{
	const TempDir dir;
	const std::string file = dir.File("orvex.conf");
	WriteWholeFile(file + ".bak", "[i2p]\ntcpPrivKey=secret\n");
	const CapturedLog log;
	const std::string zeros(100, '\0');
	// An empty file, one of zero bytes alone, and one that starts as proper text and breaks off in
	// the middle of a value. In the third the beginning looks right, so the zeros after it have to
	// be noticed.
	for (const std::string& damaged : {std::string(), zeros, "[i2p]\ntcpPrivKey=se" + zeros}) {
		WriteWholeFile(file, damaged);
		const auto config = CConfigFile::Open(file);
		EXPECT_EQ(config->Read("/i2p/tcpPrivKey", ""), "secret");
		EXPECT_TRUE(config->Flush());
		// The backup was written once, before the loop. It has to survive each round, because the
		// next one needs it again.
		EXPECT_EQ(ReadWholeFile(file), ReadWholeFile(file + ".bak"));
	}
	EXPECT_TRUE(log.Contains("Its backup takes its place"));
}

TEST(ConfigFile, SettingsThatBeginAnewLeaveTheBackupsOfOthers)
{
	const TempDir dir;
	const std::string file = dir.File("orvex.conf");
	const CapturedLog log;
	// There is a backup but no settings file at first, and the backup's content is not taken over.
	// "first" moves to .bak.1; that name is then taken, so "second" moves to .bak.2.
	for (const char* key : {"first", "second"}) {
		WriteWholeFile(file + ".bak", key);
		EXPECT_EQ(ReadBack(file, "/i2p/tcpPrivKey"), "missing");
	}
	EXPECT_FALSE(fs::exists(file + ".bak"));
	EXPECT_EQ(ReadWholeFile(file + ".bak.1"), "first");
	EXPECT_EQ(ReadWholeFile(file + ".bak.2"), "second");
}

TEST(ConfigFile, ADeletedFileIsWrittenAgain)
{
	const TempDir dir;
	const std::string file = dir.File("orvex.conf");
	WriteWholeFile(file, "[Pelda]\nNick=Ann\n");
	const auto config = CConfigFile::Open(file);
	fs::remove(file);
	// Nothing was changed since opening, yet Flush must write the settings it holds, because the
	// file itself has gone.
	EXPECT_TRUE(config->Flush());
	EXPECT_EQ(ReadBack(file, "/Pelda/Nick"), "Ann");
}

TEST(ConfigFile, ACutFileAndTheBackupOfItsSettingsAreKept)
{
	const TempDir dir;
	const std::string file = dir.File("orvex.conf");
	const std::string whole = "[Pelda]\nNick=Ann\n[ExternalConnect]\nECPassword=secret\n";
	// The first text breaks off inside a group name, which shows in its third line. The second is
	// well formed to its end, and only a comparison with the backup reveals that a group is
	// missing.
	for (const auto& [cut, reason] : std::vector<std::pair<std::string, std::string>>{
	         {"[Pelda]\nNick=Ann\n[ExternalC", "line 3 can't be read"},
	         {"\xEF\xBB\xBF# mine\n[Pelda]\nNick=Ann\n", "a group [ExternalConnect]"},
	     }) {
		WriteWholeFile(file, cut);
		WriteWholeFile(file + ".bak", whole);
		// The warning has to come at both starts, while the copy is made at the first one alone.
		for (int start = 0; start < 2; ++start) {
			const CapturedLog log;
			EXPECT_EQ(ReadBack(file, "/Pelda/Nick"), "Ann");
			EXPECT_TRUE(log.Contains(reason)) << reason;
		}
		EXPECT_EQ(ReadWholeFile(file + ".1"), cut);
		EXPECT_EQ(ReadWholeFile(file + ".bak.1"), whole);
		EXPECT_FALSE(fs::exists(file + ".2")) << "a second start needs no second copy";
		// Frees the name for the next round. The copy .bak.1 can stay, since both rounds use the
		// same backup text.
		fs::remove(file + ".1");
	}
	WriteWholeFile(file, whole);
	EXPECT_EQ(ReadBack(file, "/Pelda/Nick"), "Ann");
	EXPECT_FALSE(fs::exists(file + ".1"));
}

TEST(ConfigFile, AGroupThatTheUserHasRemovedIsNoLoss)
{
	const TempDir dir;
	const std::string file = dir.File("orvex.conf");
	WriteWholeFile(file, "[Pelda]\nNick=Ann\n[Cat#1]\nTitle=Films\n");
	fs::copy_file(file, file + ".bak");
	{
		const auto config = CConfigFile::Open(file);
		EXPECT_TRUE(config->DeleteGroup("/Cat#1"));
		// From now on the file lacks a group that was in its backup, which is also how a loss
		// looks. A deletion by the user must not lead to that warning.
		EXPECT_TRUE(config->Flush());
	} // and then it is killed
	const CapturedLog log;
	EXPECT_EQ(ReadBack(file, "/Pelda/Nick"), "Ann");
	EXPECT_FALSE(log.Contains("Settings may be missing"));
}

TEST(ConfigFile, AChangeIsAlsoSavedWithoutWaiting)
{
	const TempDir dir;
	const std::string file = dir.File("remote.conf");
	const auto config = CConfigFile::Open(file);
	config->Write("/GUI/Sash", 1);
	config->FlushInBackground();
	config->Write("/GUI/Sash", 2);
	config->FlushInBackground(); // may come too early
	// Flush has to leave the newest value on the disk whatever became of the two background saves.
	// If an older one finished last, ReadBack would give 1.
	EXPECT_TRUE(config->Flush());
	EXPECT_EQ(ReadBack(file, "/GUI/Sash"), "2");

	config->GiveUp();
	config->Write("/GUI/Sash", 3);
	// After GiveUp a Flush still reports success but leaves the disk alone, so the 3 never gets
	// there.
	EXPECT_TRUE(config->Flush());
	EXPECT_EQ(ReadBack(file, "/GUI/Sash"), "2") << "the file is another process's";
}
