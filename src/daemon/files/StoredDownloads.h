#pragma once

#include <vector>

#include "daemon/files/PartData.h"
#include "daemon/files/PartMet.h"
#include "libs/common/Path.h"

/// A download of an earlier run, as its disk has it.
struct StoredDownload {
	CPath metFile;
	PartMet met;
	FoundPartData data;
};

/// What earlier runs have left in a folder.
struct StoredDownloads {
	bool isInUse = false; ///< by another daemon: nothing of it is ours
	/// As the paths of the downloads begin; not valid when there are none, not even some that can't be read.
	CPath folder;
	/// In the order of their names, but of those with the same file the one with most of it comes first.
	std::vector<StoredDownload> downloads;
	/// What is left of downloads that had ended, or had only just begun: nobody needs it any more.
	std::vector<CPath> rests;
};

/// Keeps the folder for this daemon, and reads what is there. Waits for the disk.
[[nodiscard]] StoredDownloads ReadStoredDownloads(const CPath& folder);
