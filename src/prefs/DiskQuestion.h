#pragma once

#include <functional>

#include "libs/common/Path.h"

/// Asks the disk of a folder something for a user who waits for the answer. The daemon sees to it that a disk
/// which hangs doesn't hold up its main thread: then the answer is true. The question may be asked for longer
/// than anybody waits.
inline std::function<bool(const CPath& folder, const std::function<bool()>& question)> askDisk =
    [](const CPath&, const std::function<bool()>& question) { return question(); };

/// Has the work done that looks at the folder: in the daemon on another thread, and nobody waits.
inline std::function<void(const CPath& folder, const std::function<void()>& work)> workOnDisk =
    [](const CPath&, const std::function<void()>& work) { work(); };

/// Makes the folder when it isn't there, and waits for its disk. The daemon makes none in the place of a disk
/// that is away: what would go there couldn't be seen any more once the disk is back.
inline std::function<bool(const CPath& folder)> makeFolder = [](const CPath& folder) {
	return folder.DirExists() || folder.MakeDir();
};
