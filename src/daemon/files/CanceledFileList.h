#pragma once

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

	/// True when it was not there before: time to Save.
	bool Add(const CMD4Hash& hash) { return !hash.IsEmpty() && m_hashes.insert(hash).second; }
	/// True when it was there: time to Save.
	bool Remove(const CMD4Hash& hash) { return m_hashes.erase(hash) != 0; }
	[[nodiscard]] bool IsCanceledFile(const CMD4Hash& hash) const { return m_hashes.contains(hash); }
	void Save();

private:
	[[nodiscard]] bool ReadHashes(CMemFile& file);

	CPath m_path;
	std::set<CMD4Hash> m_hashes;
	bool m_mustKeepOldFile = false; ///< it was not read whole
};
