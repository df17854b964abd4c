#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <system_error>

#include "daemon/files/Disks.h"
#include "daemon/files/FoundFile.h"
#include "daemon/runtime/ThreadTask.h"
#include "libs/common/Path.h"

/// Where finished downloads go.
struct FinishedFolders {
	/// The one to use, in `error` why there is none.
	[[nodiscard]] CPath Choose(std::error_code& error) const;

	CPath category; ///< of the download
	CPath incoming; ///< when that one can't be used
	CPath settings; ///< of the program; the user may have chosen that folder
	CDisks disks;
};

/// What has become of a finished download.
struct MovedFile {
	CPath path;        ///< of the file; not valid when it could not be moved
	uint32_t date = 0; ///< of its last change, in seconds since 1970
	FileOrigin origin;
	CPath folder; ///< where it should go
	CPath missed; ///< the folder of its category, when that can't be used
	std::error_code error;
};

/// Moves the data of a finished download to its place, under a name that no other file has, and deletes what
/// belongs to the download only.
class CCompletionTask : public CThreadTask {
public:
	/// @param metPath the download's ".part.met" file; the data lie beside it
	/// @param isDeleted the user doesn't want the file any more: nothing stays of it
	/// @param onEnd runs on the main thread, in every case
	CCompletionTask(const CPath& metPath, const CPath& filename, FinishedFolders folders,
	    std::shared_ptr<const std::atomic<bool>> isDeleted, std::function<void(const MovedFile&)> onEnd);

	/// Why the download could not be moved now, as far as that can be told without doing it.
	[[nodiscard]] static std::error_code FindObstacle(const CPath& metPath, const FinishedFolders& folders);

protected:
	void Entry() override;
	void OnExit() override;

private:
	[[nodiscard]] bool IsAmongSettings() const;
	[[nodiscard]] wxString FindUsableName() const;
	void MoveTo(const CPath& directory, const wxString& name);
	[[nodiscard]] std::error_code Move(const CPath& target) const;
	[[nodiscard]] std::error_code Copy(const CPath& target) const;
	void RemoveRest() const;
	[[nodiscard]] bool ShouldStop() const { return TestDestroy() || *m_isDeleted; }

	CPath m_metPath;
	CPath m_filename;
	FinishedFolders m_folders;
	std::shared_ptr<const std::atomic<bool>> m_isDeleted;
	std::function<void(const MovedFile&)> m_onEnd;
	MovedFile m_result;
};
