#include "daemon/files/CompletionTask.h"

#include <filesystem>
#include <mutex>
#include <set>
#include <string>
#include <utility>

#include <wx/intl.h>

#include "app/MainThread.h"
#include "daemon/files/PartMetFiles.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/common/StringFunctions.h"
#include "libs/platform/CopyFile.h"
#include "libs/platform/Disk.h"
#include "libs/platform/ReplaceFile.h"

namespace {

/// The name of a file that is being copied. Downloads of one name may come from two folders at the same time:
/// the second one needn't be copied to learn that the name is taken.
class CNameToBe {
public:
	explicit CNameToBe(const CPath& target) : m_path(target.GetNative())
	{
		const std::scoped_lock lock(s_mutex);
		m_isOurs = s_all.insert(m_path).second;
	}
	~CNameToBe()
	{
		const std::scoped_lock lock(s_mutex);
		if (m_isOurs) {
			s_all.erase(m_path);
		}
	}
	CNameToBe(const CNameToBe&) = delete;
	CNameToBe& operator=(const CNameToBe&) = delete;

	[[nodiscard]] bool IsOurs() const { return m_isOurs; }

private:
	static inline std::mutex s_mutex;
	static inline std::set<std::string> s_all;

	const std::string m_path;
	bool m_isOurs = false;
};

/// Whether the disk may have refused the name: too long for an encrypted folder, or with letters that a stick
/// is mounted without. Network shares say that there is no such file.
bool IsNameRefused(const std::error_code& error)
{
	return error == std::errc::filename_too_long || error == std::errc::no_such_file_or_directory ||
	       error == std::errc::invalid_argument;
}

wxString OnlyAscii(wxString name)
{
	for (std::size_t i = 0; i < name.length(); ++i) {
		name[i] = name[i].IsAscii() ? name[i].GetValue() : '_';
	}
	return name;
}

} // namespace

CPath FinishedFolders::Choose(std::error_code& error) const
{
	if (category.IsOk() && !disks.Prepare(category)) {
		error.clear();
		return category;
	}
	error = disks.Prepare(incoming);
	return incoming;
}

CCompletionTask::CCompletionTask(const CPath& metPath, const CPath& filename, FinishedFolders folders,
    std::shared_ptr<const std::atomic<bool>> isDeleted, std::function<void(const MovedFile&)> onEnd)
    : CThreadTask("Completing in " + metPath.GetPath().GetPrintable(), metPath.GetPrintable(), 2),
      m_metPath(metPath), m_filename(filename), m_folders(std::move(folders)),
      m_isDeleted(std::move(isDeleted)), m_onEnd(std::move(onEnd))
{
	wxASSERT_MSG(m_filename.IsOk(), "m_filename.IsOk()");
	wxASSERT_MSG(m_metPath.IsOk(), "m_metPath.IsOk()");
}

std::error_code CCompletionTask::FindObstacle(const CPath& metPath, const FinishedFolders& folders)
{
	std::error_code error;
	const CPath folder = folders.Choose(error);
	if (error) {
		return error;
	}
	const CPath data = PartDataPath(metPath);
	platform::Replacement trial(folder.JoinPaths(data.GetFullName()).GetNative());
	error = trial.Open();
	if (error || platform::AreOnOneDisk(data.GetNative(), folder.GetNative())) {
		return error;
	}
	return trial.Reserve(std::filesystem::file_size(data.GetNative(), error));
}

/// In the folder of the settings a file could have a name that the next start reads, such as that of the list
/// of shared folders.
bool CCompletionTask::IsAmongSettings() const
{
	std::error_code error;
	return std::filesystem::equivalent(m_result.folder.GetNative(), m_folders.settings.GetNative(), error);
}

wxString CCompletionTask::FindUsableName() const
{
	wxString usable = OneLine(m_filename.Cleanup(true, true).GetRaw());
	usable.resize(usable.find_last_not_of("~") + 1); // backups are hidden, too, and not shared
	const bool isHidden = usable.StartsWith(".");    // its user wouldn't find it
	wxString name = FitFileName((isHidden || IsAmongSettings() ? "_" : "") + usable);
	name.Replace(".part.met", "_part.met"); // where downloads lie in the same folder it would become one
	if (name != m_filename.GetRaw()) {
		AddLogLine(CFormat(_("WARNING: The filename '%s' is invalid and has been renamed to '%s'.")) %
		               m_filename.GetPrintable() % CPath(name).GetPrintable(),
		    LOG_CRITICAL);
	}
	return name;
}

void CCompletionTask::Entry()
{
	EndPartMet(m_metPath);
	m_result.folder = m_folders.Choose(m_result.error);
	if (m_folders.category.IsOk() && !m_result.folder.IsSameDir(m_folders.category)) {
		m_result.missed = m_folders.category;
	}
	if (!m_result.error) {
		MoveTo(m_result.folder, FindUsableName());
	}
	if (!m_result.path.IsOk()) {
		BringBackPartMet(m_metPath);
		return;
	}
	m_result.date = static_cast<uint32_t>(m_result.path.GetModificationTime());
	if (const auto status = platform::GetFileStatus(m_result.path.GetNative())) {
		m_result.origin = MakeFileOrigin(m_result.path.GetPath(), status->changed);
	}
	if (*m_isDeleted && CPath::RemoveFile(m_result.path)) {
		m_result.path = {};
	}
	RemoveRest();
}

void CCompletionTask::RemoveRest() const
{
	if (PartDataPath(m_metPath).FileExists()) {
		return; // its disk has refused to remove it: the next start finds out what it is, and tries again
	}
	for (const CPath& file : GetRecordFiles(m_metPath)) {
		std::error_code error; // none when the saver of records has been here first
		std::filesystem::remove(file.GetNative(), error);
		if (error) {
			AddLogLine(LogCategory::PartFile,
			    CFormat(_("WARNING: Failed to delete %s")) % file.GetPrintable(), LOG_CRITICAL);
		}
	}
	ForgetCopy(m_metPath);
}

void CCompletionTask::MoveTo(const CPath& directory, const wxString& name)
{
	CPath target = TakeWholeCopy(m_metPath, [this] { return ShouldStop(); });
	if (target.IsOk()) { // the last run was killed before it could remove the original
		m_result.path = target;
		return;
	}
	wxString usable = name;
	wxString postfix;
	std::size_t longest = LONGEST_NAME;
	for (unsigned number = 0;;) {
		target = directory.JoinPaths(CPath(FitFileName(usable, postfix, longest)));
		m_result.error = Move(target);
		if (m_result.error == std::errc::file_exists) {
			postfix = CFormat("(%u)") % number++;
		} else if (!IsNameRefused(m_result.error)) {
			break;
		} else if (target.GetFullName().GetNative().size() > LONGEST_NAME_IN_ENCRYPTED) {
			longest = LONGEST_NAME_IN_ENCRYPTED;
		} else if (!usable.IsAscii()) {
			usable = OnlyAscii(usable);
		} else {
			break;
		}
	}
	if (m_result.error) {
		return;
	}
	if (target.GetFullName().GetRaw() != name) {
		const wxString reason = postfix.empty()
		                            ? _("WARNING: The filename '%s' is invalid and has been renamed to '%s'.")
		                            : _("WARNING: The file '%s' already exists, new file renamed to '%s'.");
		AddLogLine(
		    CFormat(reason) % CPath(name).GetPrintable() % target.GetFullName().GetPrintable(), LOG_CRITICAL);
	}
	m_result.path = target;
}

/// Never replaces a file, nor leaves half of one.
std::error_code CCompletionTask::Move(const CPath& target) const
{
	std::error_code error = FlushPartData(m_metPath);
	if (!error) {
		error = platform::RenameWithoutReplacing(PartDataPath(m_metPath).GetNative(), target.GetNative());
	}
	return error == std::errc::cross_device_link ? Copy(target) : error;
}

std::error_code CCompletionTask::Copy(const CPath& target) const
{
	const CPath data = PartDataPath(m_metPath);
	const CNameToBe name(target);
	if (!name.IsOurs() || target.FileExists()) {
		return std::make_error_code(std::errc::file_exists);
	}
	if (ShouldStop()) { // perhaps while an earlier copy was compared: the next start goes on with that
		return std::make_error_code(std::errc::operation_canceled);
	}
	ForgetCopy(m_metPath);
	const std::string half = NoteCopy(m_metPath, target);
	const std::error_code error = platform::CopyFile(
	    data.GetNative(), target.GetNative(), false, [this] { return ShouldStop(); }, half);
	if (error) {
		ForgetCopy(m_metPath);
	} else if (!CPath::RemoveFile(data)) {
		AddLogLine(LogCategory::PartFile,
		    CFormat(_("WARNING: Could not remove original '%s' after creating backup")) % data.GetPrintable(),
		    LOG_CRITICAL);
	}
	return error;
}

void CCompletionTask::OnExit()
{
	RunOnMainThread([onEnd = m_onEnd, result = m_result] { onEnd(result); });
}
