#pragma once

#include <cstdint>

#include "daemon/runtime/ThreadTask.h"
#include "libs/common/Path.h"

/// Moves the data of a finished download to its place, under a name that no other file has, and deletes what
/// belongs to the download only. Posts a CCompletionEvent in every case.
class CCompletionTask : public CThreadTask {
public:
	/// @param metPath the download's ".part.met" file; the data lie beside it
	/// @param categoryDir where the file goes, if this directory still exists
	/// @param incomingDir where it goes otherwise
	CCompletionTask(const CPath& metPath, const CPath& filename, const CPath& categoryDir,
	    const CPath& incomingDir, uint32_t owner);

protected:
	void Entry() override;
	void OnExit() override;

private:
	[[nodiscard]] CPath MoveTo(const CPath& directory, const wxString& name) const;
	[[nodiscard]] std::error_code Move(const CPath& target) const;

	CPath m_metPath;
	CPath m_filename;
	CPath m_categoryDir;
	CPath m_incomingDir;
	uint32_t m_owner;
	CPath m_newName;
};
