/*
 * Asks the kernel about files and the file systems they lie on, and has it flush or reserve space
 * there. The functions share no state; GetFileSystemKind turns to GetFuseKind for a file system
 * run by a program, and IsMountPoint builds on AreOnOneDisk. The questions answered by a kind or a
 * bool report no errors: a failed call gives a fixed answer, such as Other, that a caller can't
 * tell from a real one.
 */
#include "libs/platform/Disk.h"

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <linux/magic.h>
#include <sstream>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include "libs/platform/SystemCall.h"

namespace platform {

namespace {

constexpr unsigned long NTFS_MAGIC = 0x5346544e;
constexpr unsigned long NTFS3_MAGIC = 0x7366746e;
constexpr unsigned long EXFAT_MAGIC = 0x2011BAB0;

/// A file system that runs as a program hides its kind; the mount table names it.
FileSystemKind GetFuseKind(const std::string& path)
{
	struct stat status {};
	if (stat(path.c_str(), &status) == -1) {
		return FileSystemKind::Other;
	}
	// Written as the mount table writes it, for example "8:17", to be compared with the third word
	// of each line.
	const std::string device =
	    std::to_string(major(status.st_dev)) + ":" + std::to_string(minor(status.st_dev));
	std::ifstream table("/proc/self/mountinfo");
	for (std::string line; std::getline(table, line);) {
		std::istringstream words(line);
		std::string mountId;
		std::string parentId;
		std::string lineDevice;
		words >> mountId >> parentId >> lineDevice;
		// A varying number of optional fields stands before this separator, so the type can't be
		// found by counting words. From " - fuseblk /dev/sdb1 rw" the code below cuts "fuseblk".
		const std::size_t typeStart = line.find(" - ");
		if (lineDevice != device || typeStart == line.npos) {
			continue;
		}
		const std::string type = line.substr(typeStart + 3, line.find(' ', typeStart + 3) - typeStart - 3);
		// "fuseblk" alone is how the usual NTFS driver shows itself
		return type == "fuseblk" || type.find("ntfs") != type.npos ? FileSystemKind::Ntfs
		                                                           : FileSystemKind::Other;
	}
	return FileSystemKind::Other;
}

} // namespace

std::optional<FileStatus> GetFileStatus(const std::string& path)
{
	constexpr int64_t SECOND = 1'000'000'000;
	struct stat status {};
	if (stat(path.c_str(), &status) == -1) {
		return std::nullopt;
	}
	// The last change is in nanoseconds: 5 s and 7 ns become 5'000'000'007. It also moves when
	// only the rights change, whereas the time of modification is that of the content, in whole
	// seconds.
	return FileStatus{.isFile = S_ISREG(status.st_mode),
	    .size = static_cast<uint64_t>(status.st_size),
	    .modified = status.st_mtim.tv_sec,
	    .changed = status.st_ctim.tv_sec * SECOND + status.st_ctim.tv_nsec};
}

FileSystemKind GetFileSystemKind(const std::string& path)
{
	struct statfs status {};
	if (statfs(path.c_str(), &status) == -1) {
		return FileSystemKind::Other;
	}
	switch (static_cast<unsigned long>(status.f_type)) {
	case MSDOS_SUPER_MAGIC:
		return FileSystemKind::Fat;
	case NTFS_MAGIC:
	case NTFS3_MAGIC:
		return FileSystemKind::Ntfs;
	case FUSE_SUPER_MAGIC:
		return GetFuseKind(path);
	default:
		return FileSystemKind::Other;
	}
}

bool CanHaveHoles(const std::string& path)
{
	struct statfs status {};
	const bool isKnown = statfs(path.c_str(), &status) == 0;
	const auto type = static_cast<unsigned long>(status.f_type);
	// An unknown file system counts as one that can have holes.
	return !isKnown || (type != MSDOS_SUPER_MAGIC && type != EXFAT_MAGIC);
}

bool IsMountPoint(const std::string& directory)
{
	std::error_code error;
	// The parent of a mounted directory lies on another device. The directory has to exist,
	// because AreOnOneDisk also says false for a missing one. For "/" the answer is false, since
	// it is its own parent.
	return std::filesystem::exists(directory, error) && !AreOnOneDisk(directory, directory + "/..");
}

bool AreOnOneDisk(const std::string& first, const std::string& second)
{
	struct stat one {};
	struct stat other {};
	return stat(first.c_str(), &one) == 0 && stat(second.c_str(), &other) == 0 && one.st_dev == other.st_dev;
}

std::optional<uint64_t> GetFreeSpace(const std::string& path)
{
	struct statvfs status {};
	// A file system that gives zero for both its size and its free space tells nothing, so it
	// isn't taken for a full one.
	if (statvfs(path.c_str(), &status) == -1 || (status.f_blocks == 0 && status.f_bavail == 0)) {
		return std::nullopt;
	}
	// Counts what users without privileges may still take, in units of f_frsize: 1000 units of
	// 4096 bytes are 4'096'000. Widening first keeps the product from overflowing where the
	// factors are narrower.
	return uint64_t{status.f_bavail} * status.f_frsize;
}

std::error_code FlushFileSystem(const std::string& path)
{
	const Descriptor opened(open(path.c_str(), O_RDONLY | O_CLOEXEC));
	return opened.IsOpen() && syncfs(opened.Get()) == 0 ? std::error_code() : LastError();
}

bool HasData(const std::string& path)
{
	const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
	// ENXIO means no data from the start on, which is also so for an empty file. With any other
	// error, or when the file can't be opened, data is assumed.
	return !file.IsOpen() || lseek(file.Get(), 0, SEEK_DATA) != -1 || errno != ENXIO;
}

bool IsNearlyAllHole(const std::string& path)
{
	constexpr off_t UNIT_OF_BLOCKS = 512;
	// One part in so many. A file of 1'000'000'000 bytes must store less than 1'000'000, so at
	// most 1953 blocks pass the first check. Below 1000 bytes the share rounds down to 0, and the
	// answer is false.
	constexpr off_t LEAST_SHARE = 1000;
	struct stat status {};
	// Some file systems count no blocks, and others pack them, so this alone proves nothing.
	if (stat(path.c_str(), &status) == -1 ||
	    status.st_blocks * UNIT_OF_BLOCKS >= status.st_size / LEAST_SHARE) {
		return false;
	}
	const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
	off_t stored = 0;
	// Goes from one stretch of data to the next and adds up their lengths. It gives up as soon as
	// they reach the share, so a file full of data is settled quickly.
	for (off_t end = 0; file.IsOpen() && stored < status.st_size / LEAST_SHARE;) {
		const off_t start = lseek(file.Get(), end, SEEK_DATA);
		if (start == -1) {
			return errno == ENXIO; // there is no more
		}
		// The end of the file counts as a hole, so the last stretch has an end too.
		end = lseek(file.Get(), start, SEEK_HOLE);
		if (end == -1) {
			return false;
		}
		stored += end - start;
	}
	return false;
}

std::error_code ReserveSpace(File& file, uint64_t size, bool isLengthened)
{
	// The kernel refuses a length of 0 as invalid, though there is nothing to do then.
	if (size == 0) {
		return {};
	}
	// not posix_fallocate: that one writes zeros where the file system cannot reserve
	const int mode = isLengthened ? 0 : FALLOC_FL_KEEP_SIZE;
	// Mode 0 makes a shorter file as long as size; the other mode reserves the space but leaves
	// the length as it is. Neither shortens a file.
	return ErrorOf(
	    Insist([&] { return fallocate(file.GetDescriptor(), mode, 0, static_cast<off_t>(size)); }));
}

} // namespace platform
