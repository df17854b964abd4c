#pragma once

#include <mutex>
#include <set>
#include <system_error>

#include "libs/common/Path.h"

/// Why something new can't come into a folder, in words that tell the user what to do.
[[nodiscard]] wxString GetObstacleText(const std::error_code& error);

/// Which disks the user's folders lie on. Where one that is mounted comes and goes, the folder in which it
/// was mounted stays: nothing may be put there meanwhile. It waits for the disks, so the main thread uses it
/// only before it has anything else to do. Any number of objects may use one list.
class CDisks {
public:
	/// @param configDir has the file that remembers them, "mountpoints.dat"
	explicit CDisks(const wxString& configDir);

	/// To be called before something new comes into a folder. One that somebody has removed is made anew
	/// where the one above exists. Fails with `no_such_device` when its disk is away.
	[[nodiscard]] std::error_code Prepare(const CPath& folder) const;

private:
	[[nodiscard]] bool IsAway(const CPath& folder) const;
	void Remember(const CPath& folder) const;
	[[nodiscard]] std::set<CPath> ReadMountPoints() const;

	CPath m_list;
	static inline std::mutex s_mutex; ///< for whoever adds to the file
};
