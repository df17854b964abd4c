/*
 * Creates files of a given length without writing their contents, and tells which kind of file
 * system holds a path.
 */
#include "daemon/runtime/PlatformSpecific.h"

#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

bool Succeeded(const std::error_code& error, const char* failure, const CPath& path)
{
	if (error) {
		AddLogLine(
		    LogCategory::PartFile, CFormat(failure) % path.GetPrintable() % ErrorText(error), LOG_CRITICAL);
	}
	return !error;
}

} // namespace

bool CreateSparseFile(const CPath& path, uint64_t size)
{
	platform::File file;
	if (!Succeeded(file.Open(path.GetNative(), platform::File::Mode::Write),
	        "converting %s to sparse failed (OPEN): %s ", path)) {
		return false;
	}
	// Asked only after Open has created the file, as the path must exist for this.
	if (GetFilesystemType(path) != platform::FileSystemKind::Fat) { // which would write zeros
		// A failure here is logged but doesn't change the result: the file is open for writing and
		// can still grow.
		Succeeded(file.SetLength(size), "converting %s to sparse failed (SEEK): %s", path);
	}
	return true;
}

platform::FileSystemKind GetFilesystemType(const CPath& path)
{
	wxCHECK_MSG(path.IsOk(), platform::FileSystemKind::Other, "Invalid path in GetFilesystemType()");
	return platform::GetFileSystemKind(path.GetNative());
}
