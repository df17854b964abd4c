/*
 * Creates the data file and the record of a new download, in an order that lets each failure be
 * undone. Folder and file system are checked before a number is taken; then the data file is made,
 * and the record only after it. When either fails, both are removed and the number is given back.
 */
#include "daemon/files/NewPartFiles.h"

#include <filesystem>

#include "daemon/files/Disks.h"
#include "daemon/files/FolderLock.h"
#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetFiles.h"
#include "data/PartSize.h"
#include "libs/platform/Disk.h"
#include "libs/platform/File.h"

namespace {

/// Some file systems lengthen a file only by writing to it.
bool IsMissingThere(const std::error_code& error)
{
	return error == std::errc::operation_not_permitted || error == std::errc::operation_not_supported ||
	       error == std::errc::function_not_supported || error == std::errc::invalid_argument;
}

/// @param length the one that the file should have at once, and then the one that it has
std::error_code CreateData(const std::string& path, uint64_t& length)
{
	platform::File file;
	std::error_code error = file.Open(path, platform::File::Mode::WriteNew);
	if (!error && length > 0) {
		error = file.SetLength(length);
		if (IsMissingThere(error)) {
			error.clear();
			// Not a failure: the 0 tells the caller that the file has not got its length yet.
			length = 0;
		}
	}
	// Closed by hand, because closing can fail too; an earlier error takes precedence.
	const std::error_code closed = file.Close();
	return error ? error : closed;
}

void Remove(const CPath& metFile)
{
	std::error_code error;
	// Errors are ignored here, as some of these files may not exist yet.
	std::filesystem::remove(PartDataPath(metFile).GetNative(), error);
	for (const CPath& file : GetRecordFiles(metFile)) {
		std::filesystem::remove(file.GetNative(), error);
	}
}

} // namespace

NewPartFiles CreatePartFiles(
    const CPath& folder, const PartMet& met, bool isSparse, CPartMetNumbers& numbers, const CDisks& disks)
{
	NewPartFiles result;
	result.error = disks.Prepare(folder);
	if (!result.error && !TakeDownloadFolder(folder)) { // its disk was too slow to say so earlier
		result.error = std::make_error_code(std::errc::device_or_resource_busy);
	}
	if (result.error) {
		return result;
	}
	if (met.size > OLD_MAX_FILE_SIZE &&
	    platform::GetFileSystemKind(folder.GetNative()) == platform::FileSystemKind::Fat) {
		result.error = std::make_error_code(std::errc::file_too_large);
		return result;
	}
	result.metFile = numbers.FindFree(folder);
	// Without holes the length stays 0, and CreateData then makes an empty file.
	result.dataLength = isSparse && platform::CanHaveHoles(folder.GetNative()) ? met.size : 0;
	result.error = CreateData(PartDataPath(result.metFile).GetNative(), result.dataLength);
	if (result.error == std::errc::file_exists) { // it isn't ours
		// Returns before the clean-up below, which would delete the file that was found there.
		numbers.Release(result.metFile);
		return result;
	}
	if (!result.error) {
		result.error = StorePartMet(result.metFile, WritePartMet(met));
	}
	if (result.error) {
		Remove(result.metFile);
		numbers.Release(result.metFile);
	}
	return result;
}
