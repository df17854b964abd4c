#pragma once

#include <mutex>
#include <set>
#include <system_error>

#include "libs/common/Path.h"

/// Which disks the user's folders lie on. Where one that is mounted comes and goes, the folder in which it
/// was mounted stays: nothing may be put there meanwhile. Any thread but the main one: it waits for the
/// disks.
class CDisks {
public:
	/// @param list the file that remembers them
	explicit CDisks(const CPath& list);

	/// To be called before something new comes into a folder. One that somebody has removed is made anew
	/// where the one above exists. Fails with `no_such_device` when its disk is away.
	[[nodiscard]] std::error_code Prepare(const CPath& folder);

private:
	void Read();
	[[nodiscard]] bool IsAway(const CPath& folder);
	void Remember(const CPath& folder);
	void Save() const;

	CPath m_list;
	std::mutex m_mutex; ///< never held while a disk works that isn't that of the list
	bool m_isRead = false;
	std::set<CPath> m_mountPoints;
};
