#pragma once

#include <set>
#include <string>

#include <wx/string.h>

#include "app/Saver.h"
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
	/// Not after each of them: a user may cancel thousands at once. What the disk refuses is still a change.
	void SaveChanges();

private:
	[[nodiscard]] bool ReadHashes(CMemFile& file);
	[[nodiscard]] bool Write(const std::string& content);

	CPath m_path;
	std::set<CMD4Hash> m_hashes;
	bool m_hasChanged = false;

	// The saver's own as soon as the list is read.
	bool m_hasFailed = false;       ///< and has said so
	bool m_mustKeepOldFile = false; ///< it was not read whole
	CSaver m_saver;
};
