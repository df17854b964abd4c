#include "libs/common/DamagedFile.h"

#include <filesystem>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/Path.h"

bool KeepDamagedFile(const CPath& path)
{
	const CPath copy(path.GetRaw() + ".damaged");
	// A second name will do, as the new content gets a file of its own; a full disk has no room for a copy.
	std::error_code error;
	std::filesystem::remove(copy.GetNative(), error);
	std::filesystem::create_hard_link(path.GetNative(), copy.GetNative(), error);
	if (error == std::errc::no_such_file_or_directory) {
		return true; // the user took it away
	}
	// Not every file system has links, nor every file of another user.
	const bool isKept = !error || CPath::RenameFile(path, copy, true);
	AddLogLine(isKept ? CFormat("The damaged file is kept as %s") % copy.GetPrintable()
	                  : CFormat("%s is not saved: its damaged state can't be kept") % path.GetPrintable(),
	    LOG_CRITICAL);
	return isKept;
}
