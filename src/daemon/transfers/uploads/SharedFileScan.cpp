#include "daemon/transfers/uploads/SharedFileScan.h"

#include <optional>
#include <utility>

#include <wx/intl.h>

#include "app/MainThread.h"
#include "daemon/files/PartMetFiles.h"
#include "libs/common/DirIterator.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

/// Nothing when it can't be shared.
std::optional<FoundDirectory::File> LookAt(const CPath& directory, const CPath& name)
{
	const CPath path = directory.JoinPaths(name);
	const auto refuse = [&](const char* reason) {
		LOG_DEBUG(LogCategory::KnownFiles, CFormat(reason) % path.GetPrintable());
		return std::nullopt;
	};
	if (IsDownloadFile(name)) {
		return refuse("Skip file of a download: %s");
	}
	if (!path.FileExists()) {
		return refuse("Shared file does not exist (possibly a broken link): %s");
	}
	LOG_DEBUG(LogCategory::KnownFiles, CFormat("Found shared file: %s") % path.GetPrintable());
	const time_t date = path.GetModificationTime();
	const int64_t size = path.GetFileSize();
	if (date == -1 || size == -1) {
		return refuse("Failed to retrieve modification time or size for '%s', skipping.");
	}
	if (size == 0) {
		return refuse("Skip zero size file '%s'");
	}
	return FoundDirectory::File{
	    .name = name, .date = static_cast<uint32_t>(date), .size = static_cast<uint64_t>(size)};
}

} // namespace

CSharedFileScan::CSharedFileScan(
    const wxString& owner, std::vector<CPath> directories, bool withHidden, OnEnd onEnd)
    : CThreadTask("Shared files", owner, 0), m_directories(std::move(directories)), m_withHidden(withHidden),
      m_onEnd(std::move(onEnd))
{
}

void CSharedFileScan::Entry()
{
	for (const CPath& path : m_directories) {
		if (!path.DirExists()) {
			AddLogLine(
			    CFormat(_("A shared directory is missing, its files are not shared until it is back: %s")) %
			        path.GetPrintable(),
			    LOG_CRITICAL);
			continue;
		}
		FoundDirectory directory{.path = path, .files = {}};
		Scan(directory);
		if (directory.files.empty()) {
			AddLogLine(CFormat(_("No shareable files found in directory: %s")) % path.GetPrintable());
		}
		m_found.push_back(std::move(directory));
	}
}

void CSharedFileScan::Scan(FoundDirectory& directory) const
{
	CDirIterator entries(directory.path);
	const int kinds = wxDIR_FILES | (m_withHidden ? wxDIR_HIDDEN : 0);
	for (CPath name = entries.GetFirstFile(kinds); name.IsOk() && !TestDestroy();
	     name = entries.GetNextFile()) {
		if (auto file = LookAt(directory.path, name)) {
			directory.files.push_back(std::move(*file));
		}
	}
}

void CSharedFileScan::OnExit()
{
	RunOnMainThread([onEnd = m_onEnd, found = std::move(m_found)]() mutable { onEnd(std::move(found)); });
}
