#include "daemon/runtime/PlatformSpecific.h"

#include "libs/common/Format.h"
#include "libs/common/Log.h"

bool CreateSparseFile(const CPath& path, uint64_t size)
{
	const std::error_code error = platform::CreateSparseFile(path.GetNative(), size);
	if (error) {
		AddLogLine(LogCategory::PartFile,
		    CFormat("converting %s to sparse failed (OPEN): %s ") % path.GetPrintable() %
		        error.message().c_str(),
		    LOG_CRITICAL);
	}
	return !error;
}

platform::FileSystemKind GetFilesystemType(const CPath& path)
{
	wxCHECK_MSG(path.IsOk(), platform::FileSystemKind::Other, "Invalid path in GetFilesystemType()");
	return platform::GetFileSystemKind(path.GetNative());
}
