#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <set>

#include "libs/common/Path.h"

/// Files in shared directories that somebody is still writing, and when to look at them again. One that is
/// written all the time, such as a log, is looked at less and less often.
class CWrittenFiles {
public:
	/// Somebody was writing it when we looked.
	void Add(const CPath& file, std::chrono::milliseconds now);
	/// Not any more.
	void Remove(const CPath& file);
	/// All files are looked at now, but for those whose time has not come.
	/// @param isForAll the user wants to have them now
	void BeginLook(std::chrono::milliseconds now, bool isForAll);
	[[nodiscard]] bool HasTime(const CPath& file) const;
	/// When the first one is due.
	[[nodiscard]] std::optional<std::chrono::milliseconds> GetNextLook() const;

private:
	struct File {
		std::chrono::milliseconds pause{0};
		std::optional<std::chrono::milliseconds> nextLook; ///< nothing while it is looked at
	};

	void StopWaiting(File& file);

	std::map<CPath, File> m_files;
	std::multiset<std::chrono::milliseconds> m_looks; ///< the next ones of all files
};
