#pragma once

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
	void Add(const CPath& folder);
	/// Forgets those in which no download is left.
	void RemoveEmpty();

private:
	void Save() const;

	CPath m_list;
	std::vector<CPath> m_folders;
};
