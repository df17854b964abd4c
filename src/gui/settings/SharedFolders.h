#pragma once

#include <map>
#include <string>
#include <vector>

#include "libs/common/Path.h"

/// The folders that the user wants to share. Two ways to write one path are one folder.
class CSharedFolders {
public:
	CSharedFolders() = default;
	explicit CSharedFolders(const std::vector<CPath>& folders);

	[[nodiscard]] std::vector<CPath> Get() const;
	[[nodiscard]] bool operator==(const CSharedFolders& other) const;

	[[nodiscard]] bool Contains(const CPath& folder) const;
	/// Whether one somewhere below it is shared.
	[[nodiscard]] bool HasBelow(const CPath& folder) const;
	/// The folders in this one that are shared or lead to shared ones, on the disk or not.
	[[nodiscard]] std::vector<CPath> GetNextBelow(const CPath& folder) const;

	void Add(const CPath& folder);
	void Remove(const CPath& folder);
	/// With all that is below it on the disk now. Links are passed over: they may lead back.
	void AddTree(const CPath& folder, bool withHidden);
	/// With all below it, whether it is on the disk now or not.
	void RemoveTree(const CPath& folder);

	/// Does here what has been done to the others since they were as before.
	void Follow(const CSharedFolders& before, const CSharedFolders& now);

private:
	std::map<std::string, CPath> m_folders; ///< by the shortest way to write them
};

/// The folders in this one, also hidden ones and links to folders, in order. Empty when it can't be read.
[[nodiscard]] std::vector<CPath> GetSubFolders(const CPath& folder);
[[nodiscard]] bool HasSubFolder(const CPath& folder);
