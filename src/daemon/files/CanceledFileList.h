#pragma once

#include <ctime>
#include <set>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "libs/common/Path.h"

class CMemFile;

/// The files whose download the user has canceled, so that searches can mark them; kept in "canceled.met".
/// Main thread only.
class CCanceledFileList {
public:
	/// Reads the stored list.
	/// @param configDir ends with a separator
	explicit CCanceledFileList(const wxString& configDir);

	void Add(const CMD4Hash& hash) { m_hasChanged |= !hash.IsEmpty() && m_hashes.insert(hash).second; }
	void Remove(const CMD4Hash& hash) { m_hasChanged |= m_hashes.erase(hash) != 0; }
	[[nodiscard]] bool IsCanceledFile(const CMD4Hash& hash) const { return m_hashes.contains(hash); }
	/// The same for a download that may have begun after the list was stored: then the user wanted it again,
	/// and a kill has come before the next time.
	/// @param begin in seconds since 1970
	[[nodiscard]] bool IsCanceledSince(const CMD4Hash& hash, std::time_t begin) const
	{
		return begin <= m_readTime && IsCanceledFile(hash);
	}
	/// Not after each of them: a user may cancel thousands at once. What the disk refuses is still a change.
	void SaveChanges();

private:
	[[nodiscard]] bool ReadHashes(CMemFile& file);

	CPath m_path;
	std::set<CMD4Hash> m_hashes;
	/// When we had stored the list that was read. 0 when it came from somebody else or from a backup: it may
	/// name what the user is downloading.
	std::time_t m_readTime = 0;
	bool m_hasChanged = false;
	bool m_hasFailed = false;       ///< to save it, and has said so
	bool m_mustKeepOldFile = false; ///< it was not read whole
};
