#include "daemon/files/CompletionTask.h"

#include <filesystem>
#include <utility>

#include <wx/intl.h>

#include "app/MainThread.h"
#include "daemon/files/PartMetFiles.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/platform/CopyFile.h"
#include "libs/platform/ReplaceFile.h"

CCompletionTask::CCompletionTask(const CPath& metPath, const CPath& filename, const CPath& categoryDir,
    const CPath& incomingDir, std::shared_ptr<const std::atomic<bool>> isDeleted,
    std::function<void(const CPath&)> onEnd)
    : CThreadTask("Completing in " + metPath.GetPath().GetPrintable(), metPath.GetPrintable(), 2),
      m_metPath(metPath), m_filename(filename), m_categoryDir(categoryDir), m_incomingDir(incomingDir),
      m_isDeleted(std::move(isDeleted)), m_onEnd(std::move(onEnd))
{
	wxASSERT_MSG(m_filename.IsOk(), "m_filename.IsOk()");
	wxASSERT_MSG(m_metPath.IsOk(), "m_metPath.IsOk()");
}

void CCompletionTask::Entry()
{
	const wxString name = FitFileName(m_filename.Cleanup(true, true).GetRaw());
	if (name != m_filename.GetRaw()) {
		AddLogLine(CFormat(_("WARNING: The filename '%s' is invalid and has been renamed to '%s'.")) %
		               m_filename.GetPrintable() % CPath(name).GetPrintable(),
		    LOG_CRITICAL);
	}
	const CPath copy = m_metPath.AppendExt(".bak");
	EndPartMet(m_metPath);
	m_newName = MoveTo(m_categoryDir.DirExists() ? m_categoryDir : m_incomingDir, name);
	if (!m_newName.IsOk()) {
		(void)CPath::RenameFile(copy, m_metPath, true);
		return;
	}
	if (*m_isDeleted && CPath::RemoveFile(m_newName)) {
		m_newName = {};
	}
	for (const CPath& file : {m_metPath, copy, m_metPath.AppendExt(".seeds")}) {
		std::error_code error; // none when the saver of records has been here first
		std::filesystem::remove(file.GetNative(), error);
		if (error) {
			AddLogLine(LogCategory::PartFile,
			    CFormat(_("WARNING: Failed to delete %s")) % file.GetPrintable(), LOG_CRITICAL);
		}
	}
}

/// The full path of the file afterwards; not valid when it could not be moved.
CPath CCompletionTask::MoveTo(const CPath& directory, const wxString& name) const
{
	CPath target = directory.JoinPaths(CPath(name));
	std::error_code error = Move(target);
	for (unsigned number = 0; error == std::errc::file_exists; ++number) {
		target = directory.JoinPaths(CPath(FitFileName(name, CFormat("(%u)") % number)));
		error = Move(target);
	}
	if (error) {
		AddLogLine(LogCategory::PartFile,
		    CFormat("Failed to move %s to %s: %s") % m_metPath.RemoveExt().GetPrintable() %
		        target.GetPrintable() % ErrorText(error),
		    LOG_CRITICAL);
		return {};
	}
	if (target.GetFullName().GetRaw() != name) {
		AddLogLine(CFormat(_("WARNING: The file '%s' already exists, new file renamed to '%s'.")) %
		               CPath(name).GetPrintable() % target.GetFullName().GetPrintable(),
		    LOG_CRITICAL);
	}
	return target;
}

/// Never replaces a file, nor leaves half of one.
std::error_code CCompletionTask::Move(const CPath& target) const
{
	const CPath data = m_metPath.RemoveExt();
	std::error_code error = FlushPartData(m_metPath);
	if (!error) {
		error = platform::RenameWithoutReplacing(data.GetNative(), target.GetNative());
	}
	if (error != std::errc::cross_device_link) {
		return error;
	}
	error = platform::CopyFile(
	    data.GetNative(), target.GetNative(), false, [this] { return TestDestroy() || *m_isDeleted; });
	if (!error && !CPath::RemoveFile(data)) {
		AddLogLine(LogCategory::PartFile,
		    CFormat(_("WARNING: Could not remove original '%s' after creating backup")) % data.GetPrintable(),
		    LOG_CRITICAL);
	}
	return error;
}

void CCompletionTask::OnExit()
{
	RunOnMainThread([onEnd = m_onEnd, path = m_newName] { onEnd(path); });
}
