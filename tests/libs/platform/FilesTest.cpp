/*
 * Checks the file functions against the real system: replacing and renaming, opening, locks on
 * files and folders, disk space and access rights. Most calls return an error code, so
 * EXPECT_FALSE on them expects success. The helpers ask the kernel, through stat and /proc/locks,
 * and not the classes under test.
 */
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <regex>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

#include <gtest/gtest.h>

#include "libs/platform/Access.h"
#include "libs/platform/Disk.h"
#include "libs/platform/FolderLock.h"
#include "libs/platform/LockFile.h"
#include "libs/platform/ReplaceFile.h"
#include "support/FullDisk.h"
#include "support/Patience.h"
#include "support/TempDir.h"

using namespace platform;
namespace fs = std::filesystem;

namespace {

struct stat StatusOf(const std::string& path)
{
	struct stat status {};
	EXPECT_EQ(stat(path.c_str(), &status), 0) << path;
	return status;
}

int AccessOf(const std::string& path)
{
	return static_cast<int>(StatusOf(path).st_mode & 0777);
}

uint64_t DiskBytesOf(const std::string& path)
{
	// Linux counts st_blocks in units of 512 bytes, whatever the block size of the file system is.
	return static_cast<uint64_t>(StatusOf(path).st_blocks) * 512;
}

/// Returns when somebody waits for the lock on the file.
void WaitForWaiter(const std::string& path)
{
	// In /proc/locks an arrow marks a waiter, and the inode number stands between a colon and a
	// space. Both are in the pattern, so that 12 isn't found in 123 or 312.
	const std::regex waiter("-> FLOCK .*:" + std::to_string(StatusOf(path).st_ino) + " ");
	ASSERT_TRUE(ComesTrue([&] { return std::regex_search(ReadWholeFile("/proc/locks"), waiter); }));
}

} // namespace

TEST(ReplaceFile, PutsTheNewContentInPlaceWithItsOwnRights)
{
	const TempDir dir;
	const std::string file = dir.File("settings");
	WriteWholeFile(file, "old");
	// A leftover under the temporary name must not stop the next attempt, and is gone after it.
	WriteWholeFile(dir.File(".settings.new"), "left behind by a crash");
	ASSERT_FALSE(ReplaceFile(file, "new"));
	EXPECT_EQ(ReadWholeFile(file), "new");
	EXPECT_EQ(AccessOf(file), 0600);
	EXPECT_FALSE(fs::exists(dir.File(".settings.new")));
}

TEST(ReplaceFile, LeavesTheOldFileAloneWhenItFails)
{
	const TempDir dir;
	const std::string file = dir.File("settings");
	WriteWholeFile(file, "old");
	fs::create_directory(dir.File("directory"));
	EXPECT_EQ(ReplaceFile(dir.File("directory"), "new"), std::errc::is_a_directory);
	EXPECT_EQ(ReplaceFile(dir.File("missing/file"), "new"), std::errc::no_such_file_or_directory);

	const FullDisk full(1000);
	// One byte more than the limit, so the writing fails before the old file is replaced.
	EXPECT_EQ(ReplaceFile(file, std::string(1001, 'x')), std::errc::file_too_large);
	EXPECT_EQ(ReadWholeFile(file), "old");
	// Just the settings and the directory: no failed attempt has left a temporary file.
	EXPECT_EQ(std::distance(fs::directory_iterator(dir.Path()), {}), 2);
}

TEST(RenameWithoutReplacing, RefusesATakenName)
{
	const TempDir dir;
	WriteWholeFile(dir.File("a"), "a");
	WriteWholeFile(dir.File("b"), "b");
	EXPECT_EQ(RenameWithoutReplacing(dir.File("a"), dir.File("b")), std::errc::file_exists);
	EXPECT_EQ(ReadWholeFile(dir.File("b")), "b");
	EXPECT_FALSE(RenameWithoutReplacing(dir.File("a"), dir.File("c")));
	EXPECT_EQ(ReadWholeFile(dir.File("c")), "a");
}

TEST(File, RefusesADirectory)
{
	File file;
	EXPECT_EQ(file.Open("/", File::Mode::Read), std::errc::is_a_directory);
	EXPECT_FALSE(file.IsOpen());
}

TEST(File, IsOpenedOnceAFileServerGivesItBack)
{
	const TempDir dir;
	WriteWholeFile(dir.File("part"), "data");
	File lent;
	ASSERT_FALSE(lent.Open(dir.File("part"), File::Mode::Read));
	const int server = lent.GetDescriptor();
	// The kernel tells the holder of a lease by a signal that somebody wants the file. The
	// default, SIGIO, would end the program, while SIGURG is ignored.
	ASSERT_EQ(fcntl(server, F_SETSIG, SIGURG), 0); // which nobody minds
	ASSERT_EQ(fcntl(server, F_SETLEASE, F_RDLCK), 0);
	const std::jthread giveBack([&] {
		// F_GETLEASE gives F_UNLCK as soon as the open below asks for the file, since opening it
		// for writing breaks a read lease. Only then does the thread give the lease back, so Open
		// meets a file that isn't free yet.
		EXPECT_TRUE(ComesTrue([&] { return fcntl(server, F_GETLEASE) == F_UNLCK; }));
		EXPECT_EQ(fcntl(server, F_SETLEASE, F_UNLCK), 0);
	});
	File file;
	EXPECT_FALSE(file.Open(dir.File("part"), File::Mode::ReadWrite));
}

TEST(File, IsReadWholeOnlyWhenMemoryHoldsIt)
{
	const TempDir dir;
	WriteWholeFile(dir.File("hole"), "start");
	// One TiB in length but hardly anything on the disk. The size has to be refused before memory
	// is asked for.
	fs::resize_file(dir.File("hole"), uint64_t{1} << 40);
	std::string content;
	EXPECT_EQ(platform::ReadWholeFile(dir.File("hole"), content), std::errc::file_too_large);
}

TEST(LockFile, HasOneHolderAtATime)
{
	const TempDir dir;
	LockFile first;
	LockFile second;
	ASSERT_FALSE(first.TryLock(dir.File("lock")));
	// The lock belongs to the open file and not to the process, so two objects in one program
	// exclude each other like two programs.
	EXPECT_EQ(second.TryLock(dir.File("lock")), std::errc::resource_unavailable_try_again);
	first.Unlock();
	EXPECT_FALSE(second.TryLock(dir.File("lock")));
}

TEST(LockFile, AWaiterIsNotFooledByADeletedFile)
{
	const TempDir dir;
	LockFile first;
	LockFile waiter;
	ASSERT_FALSE(first.Lock(dir.File("lock")));
	std::thread waiting([&] { EXPECT_FALSE(waiter.Lock(dir.File("lock"))); });
	// Without this the file might be deleted before the waiter has opened it, and it would never
	// wait on the old one.
	WaitForWaiter(dir.File("lock"));
	fs::remove(dir.File("lock"));
	first.Unlock();
	waiting.join();
	// The waiter got the lock of a file that no longer has a name, which would keep nobody out. It
	// has to lock the file now at this path instead, as this refusal shows.
	EXPECT_EQ(first.TryLock(dir.File("lock")), std::errc::resource_unavailable_try_again);
}

TEST(LockFile, StaysWithAFolderThatIsElsewhere)
{
	const TempDir dir;
	fs::create_directory(dir.File("config"));
	LockFile holder;
	ASSERT_FALSE(holder.TryLock(dir.File("config/lock")));
	fs::rename(dir.File("config"), dir.File("moved"));
	fs::create_directory(dir.File("config")); // as where a disk was mounted
	holder.Renew(dir.File("config/lock"));
	// Renew must not create a lock file in the folder that now has the old name; the lock stays
	// with the moved one.
	EXPECT_TRUE(fs::is_empty(dir.File("config")));
	LockFile other;
	EXPECT_EQ(other.TryLock(dir.File("moved/lock")), std::errc::resource_unavailable_try_again);
}

TEST(Disk, ASparseFileTakesItsSpaceOnlyWhenReserved)
{
	constexpr uint64_t SIZE = 1 << 20;
	const TempDir dir;
	const std::string path = dir.File("part");
	File file;
	ASSERT_FALSE(file.Open(path, File::Mode::Write));
	ASSERT_FALSE(file.SetLength(SIZE));
	EXPECT_EQ(fs::file_size(path), SIZE);
	EXPECT_LT(DiskBytesOf(path), SIZE);

	// Written before the space is reserved, to show that reserving doesn't overwrite it. The fifth
	// byte read below is a zero from the hole behind it.
	ASSERT_FALSE(file.Write("kept", 4));
	ASSERT_FALSE(ReserveSpace(file, SIZE));
	EXPECT_GE(DiskBytesOf(path), SIZE);
	EXPECT_EQ(ReadWholeFile(path).substr(0, 5), std::string("kept\0", 5));
}

TEST(Disk, OneThatDoesNotTellItsSizeIsNotFull)
{
	// /proc reports a size of zero blocks. That must give no answer, not an answer of zero bytes
	// free.
	EXPECT_FALSE(GetFreeSpace("/proc"));
}

TEST(Access, OnlyTheOwnerIsLeft)
{
	const TempDir dir;
	WriteWholeFile(dir.File("keys"), "secret");
	// Group and others lose their rights, while the owner keeps reading and writing: 0664 becomes
	// 0600.
	fs::permissions(dir.File("keys"), fs::perms(0664));
	ASSERT_FALSE(MakePrivate(dir.File("keys")));
	EXPECT_EQ(AccessOf(dir.File("keys")), 0600);
	ASSERT_FALSE(MakePrivateDirectory(dir.File("config")));
	EXPECT_EQ(AccessOf(dir.File("config")), 0700);
	EXPECT_EQ(MakePrivateDirectory(dir.File("keys")), std::errc::file_exists);
}

TEST(FolderLock, NoOtherUserKeepsUsFromOurFolder)
{
	const TempDir folder;
	const std::string name = FolderLock::IdentityOf(folder.Path().string());
	constexpr uid_t NOBODY = 65534;
	FolderLock stolen;
	if (geteuid() != 0 || seteuid(NOBODY) != 0) {
		GTEST_SKIP() << "this user can't be another one, too";
	}
	// The result is kept and checked after the next line, because a failed assertion here would
	// leave the remaining tests running as the other user.
	const std::error_code error = stolen.TryLock(name);
	ASSERT_EQ(seteuid(0), 0);
	ASSERT_FALSE(error);
	for (int attempt = 0; attempt < 5000; ++attempt) { // until its queue is full
		ASSERT_NE(FolderLock().TryLock(name), std::errc::resource_unavailable_try_again) << attempt;
	}
}

TEST(FolderLock, KeepsAFolderForOneAndLetsItsDiskGo)
{
	const TempDir folder;
	const std::string path = folder.Path().string();
	{
		FolderLock first;
		FolderLock second;
		EXPECT_FALSE(first.TryLock(FolderLock::IdentityOf(path)));
		for (int attempt = 0; attempt < 5000; ++attempt) { // a service starts again and again
			ASSERT_EQ(
			    second.TryLock(FolderLock::IdentityOf(path)), std::errc::resource_unavailable_try_again);
		}
		// The detour over the parent leads to the same folder, so its identity must be the same,
		// too.
		EXPECT_EQ(
		    first.GetIdentity(), FolderLock::IdentityOf(path + "/../" + folder.Path().filename().string()));
		EXPECT_EQ(second.GetIdentity(), "");
		// An open descriptor inside the folder would keep its disk from being unmounted, so the
		// lock has to do without one.
		for (const fs::directory_entry& open : fs::directory_iterator("/proc/self/fd")) {
			std::error_code gone; // the descriptor of this loop
			EXPECT_FALSE(fs::read_symlink(open, gone).string().starts_with(path));
		}
	}
	FolderLock ofTheOldOne;
	EXPECT_FALSE(ofTheOldOne.TryLock(FolderLock::IdentityOf(path)));
	// Works only on an empty folder, so it would also fail if the lock had left a file there.
	fs::remove(path);
	std::this_thread::sleep_for(std::chrono::milliseconds(20)); // clocks of files are coarse
	fs::create_directory(path);                                 // often with the number of the old one
	// The lock on the old folder is still held. The new one has the same path and maybe the same
	// inode number, yet must count as another folder.
	EXPECT_FALSE(FolderLock().TryLock(FolderLock::IdentityOf(path)));
}
