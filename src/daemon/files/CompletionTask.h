#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "daemon/runtime/ThreadTask.h"
#include "libs/common/Path.h"

/// Moves the data of a finished download to its place, under a name that no other file has, and deletes what
/// belongs to the download only.
class CCompletionTask : public CThreadTask {
public:
	/// @param metPath the download's ".part.met" file; the data lie beside it
	/// @param categoryDir where the file goes, if this directory still exists
	/// @param incomingDir where it goes otherwise
	/// @param isDeleted the user doesn't want the file any more: nothing stays of it
	/// @param onEnd runs on the main thread, in every case; it is told the full path of the file, which is
	/// not valid when the file could not be moved
	CCompletionTask(const CPath& metPath, const CPath& filename, const CPath& categoryDir,
	    const CPath& incomingDir, std::shared_ptr<const std::atomic<bool>> isDeleted,
	    std::function<void(const CPath&)> onEnd);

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
	std::shared_ptr<const std::atomic<bool>> m_isDeleted;
	std::function<void(const CPath&)> m_onEnd;
	CPath m_newName;
};
