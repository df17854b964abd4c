/*
 * Runs the list of shared files against real directories, with a daemon whose clock and event loop
 * are moved by the tests. Files are written or renamed on the disk, Reload or Process begins a
 * look, and its results arrive while RunUntil turns the loop. Until then a test can act as if the
 * disks hadn't answered yet. Many tests wait for a line of the log, so they begin to capture it
 * just before the look they mean. The last tests cover what servers are offered and the turns of
 * keywords.
 */
#include <cstring>
#include <deque>
#include <fstream>
#include <functional>
#include <future>
#include <set>

#include <gtest/gtest.h>

#include "daemon/files/DiskTask.h"
#include "daemon/servers/FakeServer.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/ServerList.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/uploads/PublishKeywordList.h"
#include "daemon/transfers/uploads/SharedFileScan.h"
#include "daemon/transfers/uploads/SharingDaemon.h"
#include "daemon/transfers/uploads/UploadMessages.h"
#include "support/CapturedLog.h"
#include "support/NoRights.h"
#include "support/OtherUser.h"

namespace fs = std::filesystem;

namespace {

/// The names of all shared files, in the order of the alphabet.
std::string Names(const SharingDaemon& daemon)
{
	// A set sorts the names but also drops doubles. Tests that must tell two files of one name
	// apart ask for GetCount as well.
	std::set<std::string> names;
	for (const CKnownFile* file : daemon.peer.transfers.sharedfiles->CopyFileList()) {
		names.insert(file->GetFileName().GetNative());
	}
	std::string text;
	for (const std::string& name : names) {
		text += name + " ";
	}
	return text;
}

/// He asks for the file before the loop goes on.
void AskAtOnce(ScriptedDownloader& peer, const CMD4Hash& file)
{
	CMemFile request;
	WriteFileRequest(request, {.file = file, .size = 2, .name = {}, .wantsStatus = true, .sources = {}}, true,
	    OwnCopy::VERSION);
	// Writing has left the position at the end, and the handler reads from where it stands.
	request.Seek(0);
	OnMultiPacketExt(peer.AtDaemon(), request);
}

/// A category with a folder of its own, in which a film lies.
CCategory AddFilms(SharingDaemon& daemon)
{
	fs::create_directory(daemon.settings.File("Films"));
	// Write puts files into "Shared", so the film is moved from there into the folder of the
	// category.
	rename(daemon.Write("film", "frames"), daemon.settings.File("Films/film"));
	CCategory films;
	films.title = "Films";
	films.incomingDir = CPath(wxString::FromUTF8(daemon.settings.File("Films")));
	// The first category made here gets the index 1, which the tests use to remove or update it; 0
	// is there from the start.
	EXPECT_TRUE(daemon.settings.Prefs().CreateCategory(films));
	return films;
}

} // namespace

TEST(SharedFileList, FollowsWhatLiesOnTheDisk)
{
	SharingDaemon daemon;
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	const auto shares = [&](const std::string& names) {
		files.Reload();
		return daemon.i2p.loop.RunUntil([&] { return Names(daemon) == names; });
	};
	const fs::path song = daemon.Write("song", "la");
	const fs::path film = daemon.Write("film", "frames");
	// Neither this file without content nor the link to nothing below may appear. The name with
	// the byte FF, which no UTF-8 text contains, has to appear unchanged.
	daemon.Write("empty", "");
	daemon.Write("odd\xFF"
	             "name",
	    "odd");
	fs::create_symlink(daemon.settings.File("gone"), daemon.settings.File("Shared/broken"));
	EXPECT_TRUE(shares("film odd\xFF"
	                   "name song "));

	daemon.Write("song", "la la");
	rename(film, film.string() + "2");
	remove(fs::path(daemon.settings.File("Shared/odd\xFF"
	                                     "name")));
	EXPECT_TRUE(shares("film2 song "));
	// "la la" has 5 bytes, where "la" had 2: the same name must not bring back the old record.
	EXPECT_EQ(daemon.Find("song")->GetFileSize(), 5U);
}

TEST(SharedFileList, WhatFileManagersHideIsSharedOnlyOnDemand)
{
	SharingDaemon daemon;
	for (const char* name : {"letter", "letter~", ".letter"}) {
		daemon.Write(name, name);
	}
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	files.Reload();
	for (const bool isWanted : {false, true, false}) { // from then on the setting is enough
		CPreferences::ShareHiddenFiles = isWanted;
		EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
			// Reload is called just once, before the loop. Each later change of the setting has to
			// be noticed by Process, which therefore runs at each turn.
			files.Process(daemon.peer.transfers.Now());
			return Names(daemon) == (isWanted ? ".letter letter letter~ " : "letter ");
		})) << Names(daemon);
	}
}

TEST(SharedFileList, NobodyWaitsForTheHashesOfHolesThatAnArchiveHasBrought)
{
	SharingDaemon daemon;
	// Opening for reading as well as writing needs a file that exists, so an empty one is written
	// first. Seeking beyond its end and writing there leaves a hole that takes no room on file
	// systems that support this.
	const auto writeBehindHole = [&](const char* name, uint64_t hole, const std::string& content) {
		std::ofstream(daemon.Write(name, ""), std::ios::in | std::ios::binary)
		    .seekp(static_cast<std::streamoff>(hole))
		    .write(content.data(), static_cast<std::streamsize>(content.size()));
	};
	// One byte behind 200 GB isn't worth the reading, and the film stays out. The disk image has
	// 100,000 real bytes in 20,100,000 and is shared, so a hole alone is no reason to refuse a
	// file.
	writeBehindHole("a film", 200'000'000'000, "x");
	writeBehindHole("disk image", 20'000'000, std::string(100'000, 'x'));
	const CapturedLog log;
	daemon.Share("song", "la");
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
		return log.Contains("All new files are hashed.") && Names(daemon) == "disk image song ";
	})) << Names(daemon);
}

TEST(SharedFileList, LinksThatCameWithOtherFilesGiveNoSecretsAway)
{
	SharingDaemon daemon;
	CPreferences::ShareHiddenFiles = true;
	const fs::path shared = daemon.settings.File("Shared");
	const fs::path elsewhere = daemon.settings.File("Elsewhere");
	fs::create_directories(elsewhere / ".keys");
	fs::create_directories(shared / ".store");
	for (const char* name : {"film", ".keys/own", ".password"}) {
		WriteWholeFile(elsewhere / name, name);
		// The files are made an hour old, so that they don't count as just written, which would
		// have them looked at again later.
		last_write_time(elsewhere / name, last_write_time(elsewhere / name) - std::chrono::hours(1));
	}
	fs::create_symlink(elsewhere / "film", shared / "film"); // as users do it
	daemon.Write(".store/1", "a book");
	fs::create_symlink(".store/1", shared / "book"); // as programs do it
	// Both this link and the next lead out of the shared folder to something with a hidden name.
	// Hidden files are shared in this test, so that setting can't be what keeps them out.
	fs::create_symlink("../Elsewhere/.keys/own", shared / "readme");
	fs::create_symlink("../Elsewhere/.password", shared / "cover");
	for (unsigned number = 0; number < 30; ++number) {
		fs::create_symlink("/etc/passwd", shared / ("notes" + std::to_string(number)));
	}
	WriteWholeFile(daemon.peer.File("settings"), "secret");
	// these were directories when the user has marked them
	fs::create_directory_symlink(elsewhere / ".keys", shared / "extras");
	// This link leads to the daemon's own directory, where the "settings" with the secret lie.
	fs::create_directory_symlink(daemon.peer.File(""), shared / "more");
	std::vector<CPath> folders;
	for (const char* name : {"Shared", "Shared/extras", "Shared/more"}) {
		folders.emplace_back(wxString::FromUTF8(daemon.settings.File(name)));
	}
	daemon.settings.Prefs().SetSharedFolders(folders);
	const CapturedLog log;
	daemon.Share("song", "la");
	// that is told whenever none waits, also while others are still to come
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
		return log.Contains("All new files are hashed.") && Names(daemon) == "book film song ";
	})) << Names(daemon);
	// 32 links in "Shared" are refused: readme, cover and 30 notes. If 12 of them are summed up in
	// this line, 20 have been told singly, and a folder full of such links can't flood the log.
	EXPECT_TRUE(log.Contains("12 more files in " + shared.string()));
}

TEST(SharedFileList, NobodyElseCanPutALinkToOurFilesInThePlaceOfAFolder)
{
	SharingDaemon daemon;
	const TempDir common;
	// The other user needs the right to create his link in this directory.
	fs::permissions(common.Path(), fs::perms::all);
	fs::create_directory(daemon.settings.File("Letters"));
	const fs::path letter = daemon.settings.File("Letters/dear");
	WriteWholeFile(letter, "dear");
	last_write_time(letter, last_write_time(letter) - std::chrono::hours(1));
	{
		// The link must belong to somebody else, so it is made while this object lives. The block
		// ends before the daemon looks, which then happens as ourselves again.
		const OtherUser other;
		if (!OtherUser::IsHere()) {
			GTEST_SKIP() << "only root can be somebody else";
		}
		fs::create_directory_symlink(daemon.settings.File("Letters"), common.File("films"));
	}
	daemon.settings.Prefs().SetSharedFolders({CPath(wxString::FromUTF8(daemon.settings.File("Shared"))),
	    CPath(wxString::FromUTF8(common.File("films")))});
	const CapturedLog log;
	daemon.Share("song", "la");
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return log.Contains("All new files are hashed."); }));
	// The user has listed "films" himself, and the letter behind it is his own and readable. Only
	// the owner of the link speaks against it.
	EXPECT_EQ(Names(daemon), "song ");
}

TEST(SharedFileList, VeryManyFilesThatHaveGoneHoldNobodyUp)
{
	SharingDaemon daemon;
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	std::deque<CKnownFile> gone;
	for (uint32_t number = 1; number <= 3'000; ++number) {
		HashedFile file = SmallFile("gone", 0);
		// The files differ in nothing but the number written into the hash. With one hash for all
		// they would count as a single file.
		std::memcpy(file.fileHash.GetHash(), &number, sizeof number);
		files.SafeAddKnownFile(gone.emplace_back(file));
	}
	files.Reload();
	std::set<std::size_t> counts; // between which others have had their turn
	// Each turn of the loop notes how many files are left and stops at none. Removing all in one
	// go would give at most the counts 3,000 and 0; four different ones prove that the work was
	// split and the loop ran in between.
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return *counts.insert(files.GetCount()).first == 0; }));
	EXPECT_GE(counts.size(), 4U);
}

/// Somebody's archive may have them. To compare each with all others would take minutes.
TEST(SharedFileList, ThousandsOfFoldersAreSharedWithinSeconds)
{
	SharingDaemon daemon;
	std::vector<CPath> folders;
	for (int i = 0; i < 8'000; ++i) {
		const std::string folder = daemon.settings.File("Folder " + std::to_string(i));
		fs::create_directory(folder);
		folders.emplace_back(wxString::FromUTF8(folder));
	}
	// Only the last of the 8,000 folders has a file, so its name can't appear before the look has
	// come to the end of the list.
	WriteWholeFile(folders.back().GetNative() + "/last", "text");
	daemon.settings.Prefs().SetSharedFolders(folders);
	daemon.peer.transfers.sharedfiles->Reload();
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return Names(daemon) == "last "; }));
}

TEST(SharedFileList, TellsWhatItMayNotRead)
{
	const NoRights none; // comes before the threads that read
	SharingDaemon daemon;
	const fs::path song = daemon.Write("song", "la");
	const fs::path folder = daemon.settings.File("Locked");
	fs::create_directory(folder);
	daemon.settings.Prefs().SetSharedFolders(
	    {CPath(wxString::FromUTF8(song.parent_path().string())), CPath(wxString::FromUTF8(folder.string()))});
	// These rights are taken away only now, as the file had to be written first. They don't hold
	// back root, who may read everything, so the test must not run with his rights.
	permissions(song, fs::perms::none);
	permissions(folder, fs::perms::none);
	const CapturedLog log;
	daemon.peer.transfers.sharedfiles->Reload();
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return log.Contains("known shared file"); }));
	EXPECT_TRUE(log.Contains("a file isn't shared: " + song.string()));
	EXPECT_TRUE(log.Contains("a directory isn't shared: " + folder.string()));
	// The directory can't be listed or emptied without its rights. The file may stay as it is,
	// since deleting it depends on the directory it lies in.
	permissions(folder, fs::perms::owner_all);
}

TEST(SharedFileList, TwoFilesOfOneNameSizeAndDateKeepTheirOwnHashes)
{
	SharingDaemon daemon;
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	fs::create_directory(daemon.settings.File("Shared/Disc"));
	daemon.settings.Prefs().SetSharedFolders({CPath(wxString::FromUTF8(daemon.settings.File("Shared"))),
	    CPath(wxString::FromUTF8(daemon.settings.File("Shared/Disc")))});
	const fs::path first = daemon.Write("VTS_01_1.VOB", "one");
	const fs::path second = daemon.Write("Disc/VTS_01_1.VOB", "two");
	// Both contents have three bytes, so with equal dates the name, size and date say nothing
	// about which file is which. Only the directory and the content do.
	last_write_time(second, last_write_time(first));
	// Compares the hash of each shared file with one made from the content at its path, and
	// returns how many different places were found. It may run while only one file is shared, as
	// the hash must be right then too.
	const auto places = [&] {
		std::set<std::string> found;
		for (const CKnownFile* file : files.CopyFileList()) {
			const fs::path path = file->GetFilePath().JoinPaths(file->GetFileName()).GetNative();
			found.insert(path == first ? "one" : path == second ? "two" : "nowhere");
			const std::string content = ReadWholeFile(path);
			CMD4Hash hash;
			CreateHashFromInput(AsBytes(content), &hash, nullptr);
			EXPECT_EQ(file->GetFileHash(), hash);
		}
		return found.size();
	};
	files.Reload();
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return places() == 2; }));

	const CapturedLog log;
	// Nothing has changed since the first look, so both files must be found by their records, each
	// with its own hash, and none may be hashed again.
	files.Reload();
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return log.Contains("Found 2 known shared files"); }));
	EXPECT_FALSE(log.Contains("unknown")) << "they are hashed once";
	EXPECT_EQ(places(), 2U);
}

TEST(SharedFileList, TwoFilesOfOneNameAreFoundAgainByTheRecordsOfOlderVersions)
{
	SharingDaemon daemon;
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	const std::vector<std::string> names{"One/VTS_01_1.VOB", "Two/VTS_01_1.VOB"};
	std::vector<CPath> folders;
	for (const std::string& name : names) {
		const fs::path folder = fs::path(daemon.settings.File("Shared/" + name)).parent_path();
		fs::create_directory(folder);
		folders.emplace_back(wxString::FromUTF8(folder.string()));
		// Each file contains its own relative name, 16 bytes in both cases, and gets the same
		// fixed date. The contents differ, but the name, size and date of the records are equal.
		last_write_time(daemon.Write(name, name), fs::file_time_type());
	}
	daemon.settings.Prefs().SetSharedFolders(folders);
	files.Reload();
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return files.GetCount() == 2; }));
	// RemoveFile changes the list, so the loop goes over a copy. The files themselves live on as
	// known files and lose their origin and path here, which leaves them with what an older record
	// has.
	for (CKnownFile* file : files.CopyFileList()) {
		files.RemoveFile(*file);
		file->SetOrigin({});
		file->SetFilePath(CPath()); // as after a start
	}
	files.Reload();
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return files.GetCount() == 2; }));
	for (const CKnownFile* file : files.CopyFileList()) {
		EXPECT_TRUE(file->GetFilePath().JoinPaths(file->GetFileName()).FileExists());
	}
}

TEST(SharedFileList, TheOtherCopyOfADeletedFileKeepsWhatTheUserHasChosen)
{
	// The second round replaces both lists before the look, so the choices have to come from the
	// stored records and not from an object that is still in memory.
	for (const bool isDeletedAfterTheEnd : {false, true}) {
		SharingDaemon daemon;
		CTransfers& transfers = daemon.peer.transfers;
		daemon.Share("film", "frames");
		// The same content gives the same hash, so the two files share one entry. Which name it
		// shows isn't fixed, and the test asks for it below instead of assuming one.
		daemon.Write("film copy", "frames");
		const CapturedLog log;
		transfers.sharedfiles->Reload();
		EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return log.Contains("All new files are hashed."); }));

		CKnownFile& shown = *transfers.sharedfiles->CopyFileList().front();
		shown.SetCommentAndRating("good", 5);
		// The automatic priority is switched off first, so that the one set next is the user's own
		// choice.
		shown.SetAutoUpPriority(false);
		shown.SetUploadPriority(PRIORITY_RELEASE);
		shown.GetStatistic().AddRequest();
		// The names are copied, since "shown" refers to an object of the known files and must not
		// be used after these are replaced below.
		const std::string deleted = shown.GetFileName().GetNative();
		const std::string left = deleted == "film" ? "film copy" : "film";
		fs::remove(daemon.settings.File("Shared/" + deleted));
		if (isDeletedAfterTheEnd) {
			EXPECT_TRUE(transfers.knownfiles->SaveAndWait());
			// The shared files go first and come last, because they refer to known files, which
			// must exist for as long as they do.
			transfers.sharedfiles.reset();
			transfers.knownfiles = std::make_unique<CKnownFileList>(transfers.configDir);
			transfers.sharedfiles = std::make_unique<CSharedFileList>(transfers);
		}
		transfers.sharedfiles->Reload();
		ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return Names(daemon) == left + " "; }));
		EXPECT_EQ(daemon.Find(left)->GetFileComment(), "good");
		EXPECT_EQ(daemon.Find(left)->GetUpPriority(), PRIORITY_RELEASE);
		EXPECT_EQ(daemon.Find(left)->GetStatistic().GetAllTime().requests, 1U);
	}
}

TEST(SharedFileList, TheOtherCopyOfAFileThatHasChangedIsSharedInItsPlace)
{
	SharingDaemon daemon;
	const fs::path film = daemon.settings.File("Incoming/film"); // that folder is looked through first
	fs::rename(daemon.Write("film", "frames"), film);
	daemon.Write("copy", "frames");
	const auto look = [&](std::size_t count) {
		// A new capture for each look keeps the line of the look before from ending the wait too
		// early.
		const CapturedLog log;
		daemon.peer.transfers.sharedfiles->Reload();
		return daemon.i2p.loop.RunUntil([&] {
			return log.Contains("All new files are hashed.") &&
			       daemon.peer.transfers.sharedfiles->GetCount() == count;
		});
	};
	EXPECT_TRUE(look(1));
	const auto date = last_write_time(film);
	// "titles" is as long as "frames", and the date is set back below, so size and date look
	// untouched. The film now has a hash of its own, and the copy, hidden behind it until now,
	// must appear as a second file.
	WriteWholeFile(film, "titles");
	last_write_time(film, date);
	EXPECT_TRUE(look(2));
	EXPECT_EQ(Names(daemon), "copy film ");
}

TEST(SharedFileList, AFileThatGetsItsFirstNameBackIsSharedUnderThat)
{
	SharingDaemon daemon;
	const auto waitForLook = [&](const std::function<void()>& begin) {
		const CapturedLog log;
		begin();
		EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return log.Contains("All new files are hashed."); }));
	};
	waitForLook([&] { daemon.Share("song", "la"); });
	// The second round is the harder one: the record now says "tune", and "song" is a name that
	// the same file had before.
	for (const auto& [before, now] : {std::pair("song", "tune"), std::pair("tune", "song")}) {
		fs::rename(daemon.settings.File("Shared/" + std::string(before)),
		    daemon.settings.File("Shared/" + std::string(now)));
		waitForLook([&] { daemon.peer.transfers.sharedfiles->Reload(); });
		EXPECT_EQ(Names(daemon), now + std::string(" "));
	}
}

TEST(SharedFileList, AFileThatHasChangedUnderItsOldDateIsHashedAgain)
{
	SharingDaemon daemon;
	const CMD4Hash old = daemon.Share("song", "la").GetFileHash();
	const fs::path song = daemon.settings.File("Shared/song");
	const fs::file_time_type date = last_write_time(song);
	WriteWholeFile(song, "lo");
	last_write_time(song, date);
	daemon.peer.transfers.sharedfiles->Reload();
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
		const CKnownFile* file = daemon.Find("song");
		// The file may be missing for some turns, after the old entry has gone and before the new
		// hash is ready.
		return file != nullptr && file->GetFileHash() != old;
	}));
	EXPECT_EQ(Names(daemon), "song ");
	// Names would show two entries called "song" as one, so only the count proves that the entry
	// with the old hash has gone.
	EXPECT_EQ(daemon.peer.transfers.sharedfiles->GetCount(), 1U);
}

TEST(SharedFileList, AFileOfAnyDateIsShared)
{
	SharingDaemon daemon;
	const auto write = [&](const char* name, std::chrono::seconds date) {
		const fs::path path = daemon.Write(name, name);
		last_write_time(path, std::chrono::file_clock::from_sys(std::chrono::sys_seconds(date)));
	};
	// The dates lie around the limits of usual number types: below zero, -1, which some functions
	// return as an error, zero, above 2,147,483,647 for signed 32 bits and above 4,294,967,295 for
	// unsigned 32 bits.
	write("1965", std::chrono::seconds(-150'000'000));
	write("1969", std::chrono::seconds(-1));
	write("1970", std::chrono::seconds(0));
	write("2040", std::chrono::seconds(2'210'000'000));
	write("2110", std::chrono::seconds(4'420'000'000));
	for (int start = 0; start < 2; ++start) { // what is known is found again
		daemon.peer.transfers.sharedfiles->Reload();
		EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return Names(daemon) == "1965 1969 1970 2040 2110 "; }));
	}
}

TEST(SharedFileList, AFileThatIsStillBeingCopiedIsSharedAMinuteLater)
{
	SharingDaemon daemon;
	const CapturedLog log;
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	const fs::path film = daemon.Write("film", "half");
	const auto write = [&] { std::fstream(film, std::ios::in | std::ios::out) << "half"; }; // never empty
	write();
	files.Reload();
	// Each turn writes the same four bytes again, which changes the date while the file is being
	// hashed. If the hashing gets done between two writes, the file is shared with its half
	// content, and the test goes on from there.
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
		write();
		return log.Contains("has changed while it was hashed, skipping") ||
		       daemon.Find("film") != nullptr; // the copy has paused
	}));
	daemon.Write("film", "frames");
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
		// Reload isn't called again. The clock moves on by a second with each turn, and Process
		// has to come back to the file by itself; the size 6 tells "frames" from the earlier
		// "half".
		daemon.peer.node.now += std::chrono::seconds(1);
		files.Process(daemon.peer.transfers.Now());
		const CKnownFile* file = daemon.Find("film");
		return file != nullptr && file->GetFileSize() == 6;
	}));
}

TEST(SharedFileList, ADirectoryThatComesBackIsSharedAgain)
{
	SharingDaemon daemon;
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	daemon.Share("film", "frames");
	const fs::path shared = daemon.settings.File("Shared");
	const fs::path away = daemon.settings.File("away");
	for (const bool isPlaceThere : {false, true}) { // the place of a disk may stay
		rename(shared, away);
		if (isPlaceThere) {
			create_directory(shared);
		}
		files.Reload();
		EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return Names(daemon).empty(); }));
		// This does nothing in the first round, where the place is missing. In the second it takes
		// the empty directory away before the real one moves back.
		remove(shared);
		rename(away, shared);
		// Nobody calls Reload when a disk returns, so Process must find the directory again as
		// time goes by.
		EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
			daemon.peer.node.now += std::chrono::seconds(1);
			files.Process(daemon.peer.transfers.Now());
			return Names(daemon) == "film ";
		}));
	}
}

TEST(SharedFileList, TheUserHearsWhichFilesEndWithACategory)
{
	SharingDaemon daemon;
	AddFilms(daemon);
	daemon.Share("song", "la");
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return Names(daemon) == "film song "; }));
	const auto process = [&] { daemon.peer.transfers.sharedfiles->Process(daemon.peer.transfers.Now()); };
	process(); // as each second, also when nothing has changed
	const CapturedLog log;
	daemon.settings.Prefs().RemoveCat(1);
	// Process has to see that the folder went with its category. No Reload is needed for that.
	process();
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return log.Contains("known shared file"); }));
	EXPECT_EQ(Names(daemon), "song ");
	EXPECT_TRUE(log.Contains("1 file in '" + daemon.settings.File("Films") + "' isn't shared any more"));
}

TEST(SharedFileList, WhoWaitsForAFileKeepsHisPlaceWhenItsFolderMoves)
{
	SharingDaemon daemon;
	CCategory films = AddFilms(daemon);
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	files.Reload();
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return Names(daemon) == "film "; }));
	const CKnownFile& film = *daemon.Find("film");
	ScriptedDownloader peer(daemon, 1);
	// With its upload suspended, the film isn't sent at once, and the peer stays in the queue,
	// where the test needs him.
	daemon.Queue().SuspendUpload(film.GetFileHash());
	peer.Ask(OP_STARTUPLOADREQ, film);
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return daemon.Queue().IsOnUploadQueue(peer.AtDaemon()); }));

	const CapturedLog log;
	fs::rename(daemon.settings.File("Films"), daemon.settings.File("Movies"));
	films.incomingDir = CPath(wxString::FromUTF8(daemon.settings.File("Movies")));
	ASSERT_TRUE(daemon.settings.Prefs().UpdateCategory(1, films));
	// The loop isn't turned between this line and the end of the queue's Process, so the new
	// folder hasn't been looked through yet. The queue works ten seconds later in just this state
	// and must not throw the peer out because his file seems to be gone.
	files.Process(daemon.peer.transfers.Now());
	daemon.peer.node.now += std::chrono::seconds(10);
	daemon.Queue().Process(daemon.peer.transfers.Now());
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return log.Contains("known shared file"); }));
	EXPECT_EQ(Names(daemon), "film ");
	EXPECT_TRUE(daemon.Queue().IsOnUploadQueue(peer.AtDaemon()));
	EXPECT_FALSE(log.Contains("isn't shared any more"));
}

TEST(SharedFileList, WhatIsNoLongerSharedGoesBeforeAllDisksHaveAnswered)
{
	SharingDaemon daemon;
	daemon.Share("letters", "Dear lawyer");
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	const CapturedLog log;
	files.Reload(); // its answer comes through the loop, which stands still
	daemon.settings.Prefs().SetSharedFolders({});
	files.Process(daemon.peer.transfers.Now());
	// The loop hasn't run since Reload, so no answer of a disk can have removed the file. Process
	// alone must have done it, from the changed settings.
	EXPECT_EQ(Names(daemon), "");

	bool isBack = false;
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
		// This is asked at each turn, since a file that comes back for a moment would be gone
		// again at the end.
		isBack |= !Names(daemon).empty();
		return log.Contains("known shared file");
	}));
	EXPECT_FALSE(isBack) << "by the look that had begun before";
}

TEST(SharedFileList, TheUserMayChooseOtherDirectoriesWhileAScanTellsWhatIsNotShared)
{
	CShareNews news;
	const auto tell = [&news] {
		for (int line = 0; line < 5'000; ++line) {
			news.Tell(wxString() << line);
		}
	};
	tell();
	// The lines told before the look stay known, so telling them again, even from two threads at
	// once, writes nothing to the log.
	news.BeginLook(false);
	const CapturedLog log;
	std::future<void> scan = std::async(std::launch::async, tell);
	tell();
	// The other thread must have ended before the log is read, or its last lines could be missed.
	scan.get();
	EXPECT_TRUE(log.Lines().empty()) << "he has read them all";
}

TEST(SharedFileList, NoticesOtherDirectoriesAndRefusesThoseOfTheProgram)
{
	SharingDaemon daemon;
	daemon.Share("song", "la");
	const CapturedLog log;
	const std::string config = daemon.peer.File("");
	// The first is the daemon's own directory, which is refused. The second was never created, yet
	// it keeps its public name, as a disk may come back.
	daemon.settings.Prefs().SetSharedFolders(
	    {CPath(wxString::FromUTF8(config)), CPath(wxString::FromUTF8(daemon.settings.File("away")))});
	daemon.peer.transfers.sharedfiles->Process(daemon.peer.transfers.Now());
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return log.Contains("known shared file"); }));
	EXPECT_EQ(Names(daemon), "");
	EXPECT_TRUE(log.Contains("ERROR: Attempted to share " + config));
	EXPECT_EQ(daemon.peer.transfers.sharedfiles->GetDirectories().GetPublicNames().size(),
	    2U); // "away", and downloads

	WriteWholeFile(daemon.settings.File("Incoming/film"), "frames"); // a moment ago: it is looked at again
	daemon.peer.transfers.sharedfiles->Reload();
	const auto countLines = [&](const std::string& text) {
		return std::ranges::count_if(
		    log.Lines(), [&](const std::string& line) { return line.find(text) != std::string::npos; });
	};
	const auto waitForLook = [&] {
		// One log is kept for the whole test, so a new look is recognized by one more line than
		// before, not by the line as such.
		const auto looks = countLines("known shared file");
		return daemon.i2p.loop.RunUntil([&] {
			daemon.peer.node.now += std::chrono::seconds(1);
			daemon.peer.transfers.sharedfiles->Process(daemon.peer.transfers.Now());
			return countLines("known shared file") > looks;
		});
	};
	ASSERT_TRUE(waitForLook());
	const auto countRefusals = [&] {
		return countLines("Attempted to share") + countLines("A shared directory is missing");
	};
	// The count is taken after the look that Reload began. The next one begins by itself because
	// the film is fresh, and only that one could add to the count.
	const auto refusals = countRefusals();
	ASSERT_TRUE(waitForLook());
	EXPECT_EQ(countRefusals(), refusals) << "the user has just read them";
}

TEST(SharedFileList, NobodyHearsWhatIsBeingDownloadedInAnEarlierFolder)
{
	SharingDaemon daemon;
	const auto setFolder = [&](const char* name) {
		fs::create_directories(daemon.settings.File(name));
		CPreferences::TempDir = CPath(wxString::FromUTF8(daemon.settings.File(name)));
		return CPreferences::TempDir;
	};
	const CPath earlier = setFolder("Shared/Temp");
	const wxString link = "ed2k://|file|film|300000|00000000000000000000000000000001|/";
	CDownloadQueue& downloads = *daemon.peer.transfers.downloadqueue;
	ASSERT_TRUE(downloads.AddLink(link));
	// The download must have its folder before the setting changes, since this is how the daemon
	// can still know the earlier one.
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] {
		downloads.Process(daemon.peer.transfers.Now());
		return !downloads.folders.GetAll().empty();
	}));
	WriteWholeFile(daemon.settings.File("Shared/Temp/song"), "la");
	setFolder("Temp");
	// Names of at least three digits and ".part" are kept out here, while "12.part" below, with
	// two digits, is shared as a file of the user.
	for (const char* name : {"001.part", "0023.part.met", "001.part.met.bak"}) { // moved there by the user
		daemon.Write(name, "a film");
	}
	std::vector<CPath> folders = daemon.settings.Prefs().GetSharedFolders();
	folders.push_back(earlier);
	daemon.settings.Prefs().SetSharedFolders(folders);
	daemon.Share("12.part", "a song");
	EXPECT_EQ(Names(daemon), "12.part ");
	// The user has listed the earlier folder himself, and it is still left out, together with the
	// song in it.
	EXPECT_FALSE(daemon.peer.transfers.sharedfiles->GetDirectories().GetAll().contains(earlier.GetRaw()));
}

TEST(SharedFileList, RenamesAFileWithinItsDirectory)
{
	SharingDaemon daemon;
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	CKnownFile& file = daemon.Share("song", "la");
	daemon.Write("film", "frames");
	// The list has an empty name, the two special directories, paths that lead elsewhere, a line
	// break and a name that is taken. "film" lies only on the disk and isn't shared yet, so
	// looking at the shared files wouldn't be enough.
	for (const char* name : {"", ".", "..", "../song", "a/b", "a\nb", "film"}) {
		EXPECT_FALSE(files.RenameFile(file, CPath(name))) << name;
	}
	EXPECT_TRUE(files.RenameFile(file, CPath("tune")));
	EXPECT_EQ(ReadWholeFile(daemon.settings.File("Shared/tune")), "la");
	EXPECT_TRUE(daemon.peer.transfers.knownfiles->SaveAndWait());
	// A second list read from the same directory shows that the new name was stored. Its file was
	// never found on a disk and so has no path.
	const CKnownFileList stored(wxString::FromUTF8(daemon.peer.File("")));
	CKnownFile* const unshared = stored.FindKnownFileByID(file.GetFileHash());
	EXPECT_EQ(unshared->GetFileName().GetRaw(), "tune");

	const TempDir startFolder;
	const std::filesystem::path before = std::filesystem::current_path();
	std::filesystem::current_path(startFolder.Path());
	// Without a path, "tune" would mean a file in the current directory. One is put there to show
	// that a stranger's file isn't renamed.
	WriteWholeFile("tune", "another one");
	EXPECT_FALSE(files.RenameFile(*unshared, CPath("tone"))) << "nobody knows where it lies";
	EXPECT_TRUE(std::filesystem::exists("tune"));
	// The current directory belongs to the whole process, and the temporary one goes away with the
	// test.
	std::filesystem::current_path(before);
}

TEST(SharedFileList, ARenamedFileThatSomebodyHasChangedIsHashedAnew)
{
	SharingDaemon daemon;
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	CKnownFile& file = daemon.Share("song", "la");
	const CMD4Hash hash = file.GetFileHash();
	const std::filesystem::path song = daemon.settings.File("Shared/song");
	const auto date = last_write_time(song);
	WriteWholeFile(song, "lo"); // a program that changes titles leaves size and date as they are
	last_write_time(song, date);
	// The rename must not pass the old hash on to the changed file as if it had just been checked;
	// the look below has to hash it anew.
	EXPECT_TRUE(files.RenameFile(file, CPath("tune")));
	files.Reload();
	EXPECT_TRUE(daemon.i2p.loop.RunUntil(
	    [&] { return daemon.Find("tune") != nullptr && daemon.Find("tune")->GetFileHash() != hash; }));
}

TEST(SharedFileList, ASlowDiskRenamesAFileOnceAtATime)
{
	SharingDaemon daemon;
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	CKnownFile& file = daemon.Share("song", "la");
	std::promise<void> diskIsBack;
	// The future is shared because a plain one can't be copied, and with it neither could the
	// function that holds it.
	const auto wait = [back = diskIsBack.get_future().share()] {
		back.wait();
		return true;
	};
	// This task has the name of the renames in that directory and blocks until the promise is
	// kept. The rename below has to wait behind it, as on a slow disk.
	ASSERT_TRUE(CThreadScheduler::AddTask(std::make_unique<CDiskTask<bool>>(
	    "Renaming in " + file.GetFilePath().GetPrintable(), "another file", wait, [](bool) {})));
	EXPECT_TRUE(files.RenameFile(file, CPath("tune")));
	// The first rename is accepted but not done yet, so a second one for the same file is refused.
	// Once the first has ended, the last line of the test may rename again.
	EXPECT_FALSE(files.RenameFile(file, CPath("tone"))) << "nobody would do it";
	diskIsBack.set_value();
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return file.GetFileName() == CPath("tune"); }));
	EXPECT_TRUE(files.RenameFile(file, CPath("tone")));
}

TEST(SharedFileList, AFileThatIsRenamedWhileItsDiskLooksForItIsNotDownloadedAgain)
{
	SharingDaemon daemon;
	const CTransfers& transfers = daemon.peer.transfers;
	CKnownFile& file = daemon.Share("song", "la");
	const wxString link = "ed2k://|file|song|2|" + file.GetFileHash().Encode() + "|/";
	std::promise<void> diskIsBack;
	const auto lookFor = [&](const wxString& other, auto work, auto onEnd) {
		ASSERT_TRUE(CThreadScheduler::AddTask(std::make_unique<CDiskTask<bool>>(
		    "Looking for files in " + file.GetFilePath().GetPrintable(), other, work, onEnd)));
	};
	const auto wait = [back = diskIsBack.get_future().share()] {
		back.wait();
		return true;
	};
	lookFor("one before", wait, [](bool) {});
	// The link begins a look for the file on its disk, which has to wait behind the blocked task.
	// The file gets its new name in the meantime, so that look no longer finds "song".
	EXPECT_FALSE(transfers.downloadqueue->AddLink(link)) << "the user has it";
	EXPECT_TRUE(transfers.sharedfiles->RenameFile(file, CPath("tune")));
	bool hasLooked = false;
	// Tasks of this name run one after the other. When this one ends, the look that the link began
	// has ended too, and a download would have been added by then.
	lookFor(
	    "one behind", [] { return true; }, [&](bool) { hasLooked = true; });
	diskIsBack.set_value();
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return hasLooked; }));
	EXPECT_EQ(transfers.downloadqueue->GetFileCount(), 0U);
	EXPECT_EQ(Names(daemon), "tune ");
}

TEST(SharedFileList, AfterAStartAFileIsNotDownloadedAgainWhileTheDirectoriesAreLookedThrough)
{
	SharingDaemon daemon;
	const CTransfers& transfers = daemon.peer.transfers;
	const wxString link = "ed2k://|file|tune|2|" + daemon.Share("song", "la").GetFileHash().Encode() + "|/";
	// A new list over the same known files is the state after a start: the hash is known, but
	// nothing is shared until the look ends. The loop isn't turned before the link is added.
	daemon.peer.transfers.sharedfiles = std::make_unique<CSharedFileList>(daemon.peer.transfers);
	transfers.sharedfiles->Reload();
	EXPECT_FALSE(transfers.downloadqueue->AddLink(link, 0));
}

TEST(SharedFileList, AfterAStartNobodyHearsThatAFileIsMissingWhileTheDirectoriesAreLookedThrough)
{
	SharingDaemon daemon;
	const CMD4Hash hash = daemon.Share("song", "la").GetFileHash();
	ScriptedDownloader peer(daemon, 1);
	daemon.peer.transfers.sharedfiles = std::make_unique<CSharedFileList>(daemon.peer.transfers);
	daemon.peer.transfers.sharedfiles->Reload();
	AskAtOnce(peer, CMD4Hash());
	EXPECT_TRUE(peer.AtDaemon().Upload().earlyRequest) << "else he could tell which others we know";
	CMemFile question; // as some ask who know no others
	question.WriteHash(hash);
	question.Seek(0);
	OnSetReqFileID(peer.AtDaemon(), question);
	AskAtOnce(peer, hash);
	// The peer may wait, but before his real answer he must not get a single message that the file
	// is missing, whichever way he has asked.
	EXPECT_EQ(peer.CountUntil(OP_FILEREQANSNOFIL, OP_MULTIPACKETANSWER), 0U);
}

TEST(SharedFileList, WhoAsksForAnotherFileWhileTheDirectoriesAreLookedThroughStaysWithIt)
{
	SharingDaemon daemon;
	const CMD4Hash song = daemon.Share("song", "la").GetFileHash();
	const CMD4Hash poem = daemon.Share("poem", "oh").GetFileHash();
	ScriptedDownloader peer(daemon, 1);
	CTransfers& transfers = daemon.peer.transfers;
	transfers.sharedfiles = std::make_unique<CSharedFileList>(transfers);
	const CapturedLog log;
	transfers.sharedfiles->Reload();
	AskAtOnce(peer, song);
	// The poem is put into the list by hand, as if its directory had answered first. The song is
	// still missing, so the peer's earlier request for it remains open.
	transfers.sharedfiles->SafeAddKnownFile(*transfers.knownfiles->FindKnownFileByID(poem));
	AskAtOnce(peer, poem);
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return log.Contains("Found 2 known shared files"); }));
	// When the look finds the song, the open request must not pull the peer back from the poem he
	// has chosen since.
	EXPECT_EQ(peer.AtDaemon().Upload().GetUploadFile()->GetFileHash(), poem);
}

TEST(SharedFileList, EachServerLearnsOfAllFiles)
{
	SharingDaemon daemon;
	Servers& servers = daemon.peer.servers;
	const auto share = [&](const std::string& name, FilePriority priority) {
		CKnownFile& file = daemon.Share("A song that everybody likes to hear, " + name, name);
		file.SetAutoUpPriority(false);
		file.SetUploadPriority(priority);
		// The raw bytes of the hash are returned, since that is how it stands in the payload of an
		// offer.
		return std::string(AsCharacters({file.GetFileHash().GetHash(), MD4HASH_LENGTH}));
	};
	const std::string high = share("high", PRIORITY_HIGH);
	const std::string low = share("low", PRIORITY_LOW);
	const std::string release = share("release", PRIORITY_RELEASE);
	CPreferences::ConnectToED2K = true;
	daemon.peer.node.network.endpoints.m_networkReady = true;
	const auto connect = [&](const FakeServer& server, uint32_t softFiles) {
		servers.serverlist->AddServer(std::make_unique<CServer>(server.GetDest()));
		CServer& entry = *servers.serverlist->GetServerByDest(server.GetDest());
		entry.softFiles = softFiles;
		servers.serverconnect->ConnectToServer(entry);
		EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return servers.serverconnect->IsConnected(); }));
	};
	// Moves the clock, lets Process run and waits until the server has got one more offer, whose
	// payload is returned. Offers are counted because a server gets several in this test.
	const auto nextOffer = [&](const FakeServer& server,
	                           std::chrono::minutes pause = std::chrono::minutes(1)) {
		const auto countOffers = [&] { return std::ranges::count(server.GetOpcodes(), OP_OFFERFILES); };
		const auto count = countOffers();
		daemon.peer.node.now += pause;
		daemon.peer.transfers.sharedfiles->Process(daemon.peer.transfers.Now());
		EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return countOffers() > count; }));
		return std::string(AsCharacters(server.GetLastPayload()));
	};

	constexpr std::chrono::minutes AT_ONCE{0};
	const FakeServer plain(
	    daemon.i2p.router.GetPort(), "plain", {{OP_LOGINREQUEST, {{OP_IDCHANGE, {7, 0, 0, 0, 0, 0, 0, 0}}}}});
	connect(plain, 2);
	const std::string first = nextOffer(plain, AT_ONCE);
	// An offer begins with the number of files in four bytes, lowest first, and the first entry
	// with its hash. Behind it comes the ID 7 that the server has given us. With a limit of 2,
	// "high" has to wait for the next minute.
	EXPECT_TRUE(first.starts_with(std::string{2, 0, 0, 0} + release + std::string{7, 0, 0, 0}));
	EXPECT_NE(first.find(low), std::string::npos);
	EXPECT_TRUE(nextOffer(plain).starts_with(std::string{1, 0, 0, 0} + high));

	const FakeServer packing(daemon.i2p.router.GetPort(), "packing", FakeServer::Good());
	connect(packing, 0);
	// This server sets no limit, so all three files come in one offer, and the bytes FB stand
	// where the plain server got our ID.
	EXPECT_TRUE(
	    nextOffer(packing, AT_ONCE).starts_with(std::string{3, 0, 0, 0} + release + "\xFB\xFB\xFB\xFB"));
	const std::string added = share("new", PRIORITY_NORMAL);
	EXPECT_TRUE(nextOffer(packing).starts_with(std::string{1, 0, 0, 0} + added));

	const auto move = [&](const char* from, const char* to, std::size_t count) {
		rename(fs::path(daemon.settings.File(from)), daemon.settings.File(to));
		daemon.peer.transfers.sharedfiles->Reload();
		return daemon.i2p.loop.RunUntil(
		    [&] { return daemon.peer.transfers.sharedfiles->GetCount() == count; });
	};
	EXPECT_TRUE(move("Shared", "away", 0) && move("away", "Shared", 4)); // they are known already
	// The server has heard of these four files before. As they were gone in between, all of them
	// must be offered again.
	EXPECT_TRUE(nextOffer(packing).starts_with(std::string{4, 0, 0, 0}));
}

TEST(PublishKeywordList, TakesTurnsAndForgetsWordsWithoutFiles)
{
	CPublishKeywordList list;
	EXPECT_EQ(list.GetNextKeyword(), nullptr);
	for (const char* word : {"one", "two", "three"}) {
		list.AddKeyword(word, HashOf(1), 0);
		list.AddKeyword(word, HashOf(2), 0);
	}
	EXPECT_EQ(list.GetNextKeyword()->GetKeyword(), "one");
	list.RemoveKeyword("two", HashOf(1));
	// A word without files is dropped. Its turn must pass to "three", not to a word that no longer
	// exists.
	list.RemoveKeyword("two", HashOf(2)); // whose turn it was
	EXPECT_EQ(list.GetNextKeyword()->GetKeyword(), "three");
	CPublishKeyword& first = *list.GetNextKeyword();
	EXPECT_EQ(first.GetKeyword(), "one");
	// The third hash was never added to this word, so setting its date must not make it appear
	// below.
	first.SetDue({HashOf(1), HashOf(3)}, 10);
	first.SetDue({HashOf(2)}, 5);
	EXPECT_EQ(first.GetFirstDue(), 5);
	EXPECT_EQ(first.GetDueFiles(9, 5), (std::vector{HashOf(2)}));
	EXPECT_EQ(first.GetDueFiles(10, 5), (std::vector{HashOf(2), HashOf(1)}));
	// With room for one file, the one that has been due longest comes first: 5 before 10. Asking
	// doesn't take files out, so each call sees both.
	EXPECT_EQ(first.GetDueFiles(10, 1), (std::vector{HashOf(2)}));
	first.RemoveReference(HashOf(2));
	EXPECT_EQ(first.GetFirstDue(), 10);
	for (int i = 0; i < 1000; ++i) { // its disk comes and goes
		first.AddReference(HashOf(2));
		first.RemoveReference(HashOf(2));
	}
	first.AddReference(HashOf(2));
	// After a thousand rounds the file is still listed once, and before the one that is due at 10.
	EXPECT_EQ(first.GetDueFiles(10, 5), (std::vector{HashOf(2), HashOf(1)}));
}
