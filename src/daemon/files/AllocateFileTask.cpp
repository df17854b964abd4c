/*
 * Checks the free space, reserves the bytes in the data file and gives the result as a number, 0
 * for success.
 */
#include "daemon/files/AllocateFileTask.h"

#include <cerrno>
#include <utility>

#include "daemon/files/PartMetFiles.h"
#include "libs/platform/Disk.h"

namespace {

/// Lets the system fill the file, where it can't just set the space aside.
std::error_code WriteLastByte(platform::File& file, uint64_t size)
{
	// A byte at size - 1 makes the file size bytes long. Size 0 would wrap around here, but
	// Allocate returns before that.
	const std::error_code error = file.Seek(size - 1);
	return error ? error : file.Write("", 1);
}

std::error_code Allocate(const CPath& dataFile, uint64_t size, uint64_t reserve)
{
	if (size == 0) {
		return {};
	}
	const int64_t space = dataFile.GetPath().GetFreeSpace();
	// A negative space doesn't stop the attempt. With 10 bytes free, size 8 and reserve 3 fail,
	// since 10 < 11.
	if (space >= 0 && static_cast<uint64_t>(space) < size + reserve) {
		return std::make_error_code(std::errc::no_space_on_device);
	}
	platform::File file;
	std::error_code error = OpenPartData(file, dataFile);
	if (!error) {
		error = platform::ReserveSpace(file, size);
		if (error == std::errc::operation_not_supported) {
			error = WriteLastByte(file, size);
		}
	}
	// An error on closing counts too, unless an earlier one explains more.
	const std::error_code closed = file.Close();
	return error ? error : closed;
}

} // namespace

CAllocateFileTask::CAllocateFileTask(
    const CPath& dataFile, uint64_t size, uint64_t reserve, std::function<void(int)> onEnd)
    : CDiskTask(
          "Allocating in " + dataFile.GetPath().GetPrintable(), dataFile.GetPrintable(),
          [=] { return Allocate(dataFile, size, reserve).value(); }, std::move(onEnd), EIO)
{
}
