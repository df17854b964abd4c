#pragma once

#include <set>
#include <vector>

#include "libs/common/Path.h"

/// Where downloads lie. The user may choose another folder for new ones; the old ones stay where they are and
/// are found again at the next start. Main thread only.
class CDownloadFolders {
public:
	/// @param list the file that remembers them
	explicit CDownloadFolders(const CPath& list);

	/// Some may be missing at the moment, such as those on a disk that is not connected.
	[[nodiscard]] const std::vector<CPath>& GetAll() const { return m_folders; }
	[[nodiscard]] bool Contains(const CPath& folder) const;
	/// To be called for each folder in which a download lies.
	void Add(const CPath& folder);
	/// Those that have had no download since the start.
	[[nodiscard]] std::vector<CPath> FindUnused() const;
	/// Those whose last download has ended since the start, perhaps. One that was empty all the time may be
	/// the place of a disk that is not connected.
	/// @param inUse these have downloads, whatever can be seen there at the moment
	[[nodiscard]] std::vector<CPath> FindLeft(const std::set<CPath>& inUse) const;
	void Forget(const CPath& folder);

private:
	void Save() const;

	CPath m_list;
	std::vector<CPath> m_folders;
	std::set<CPath> m_used; ///< since the start
};

/// True when the folder is there, without files of a download. Waits for the disk.
[[nodiscard]] bool IsWithoutDownloads(const CPath& folder);
