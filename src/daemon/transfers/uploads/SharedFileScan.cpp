/*
 * Looks through the shared directories on a worker thread and hands the main thread what it found.
 * Entry() takes one directory after another: a missing or unreadable one is kept without files, a
 * link that leads astray is left out, and the rest are read file by file. Files that look alike
 * are marked as twins at the very end, as they may lie in different directories. Refusals go
 * through a CShareNews that outlives the scan, which spares the user lines he has read after the
 * last look.
 */
#include "daemon/transfers/uploads/SharedFileScan.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <unordered_map>
#include <utility>

#include <wx/intl.h>
#include <wx/utils.h>

#include "app/MainThread.h"
#include "daemon/files/PartMetFiles.h"
#include "daemon/files/PrivateLink.h"
#include "libs/common/DirIterator.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Access.h"
#include "libs/platform/Disk.h"

namespace {

wxString DescribePrivateLink(const CPath& path)
{
	return CFormat(_("A link to a hidden place or into the system, or by another user to your files, isn't "
	                 "shared: %s")) %
	       path.GetPrintable();
}

/// Nothing when it can't be shared.
/// @param refusals gets a line when its user should know why
std::optional<FoundFile> LookAt(const CPath& directory, const CPath& name, std::vector<wxString>& refusals)
{
	const CPath path = directory.JoinPaths(name);
	const auto refuse = [&](const char* reason) {
		LOG_DEBUG(LogCategory::KnownFiles, CFormat(reason) % path.GetPrintable());
		return std::nullopt;
	};
	if (IsDownloadFile(name)) {
		return refuse("Skip file of a download: %s");
	}
	const std::optional<platform::FileStatus> status = platform::GetFileStatus(path.GetNative());
	if (!status || !status->isFile) {
		return refuse("Shared file does not exist (possibly a broken link): %s");
	}
	if (IsPrivateLink(path)) {
		refusals.push_back(DescribePrivateLink(path));
		return std::nullopt;
	}
	LOG_DEBUG(LogCategory::KnownFiles, CFormat("Found shared file: %s") % path.GetPrintable());
	if (!path.IsFile(CPath::readable)) {
		refusals.push_back(
		    CFormat(_("Without the right to read it, a file isn't shared: %s")) % path.GetPrintable());
		return std::nullopt;
	}
	if (status->size == 0) {
		return refuse("Skip zero size file '%s'");
	}
	return FoundFile{.name = name,
	    .date = static_cast<uint32_t>(path.GetModificationTime()),
	    .size = status->size,
	    .origin = MakeFileOrigin(directory, status->changed)};
}

/// Editors keep the old text of a file beside it, also what its user has taken out before he shared it. File
/// managers hide it from him.
bool IsBackup(const CPath& name)
{
	return name.GetRaw().EndsWith("~");
}

void FindTwins(std::vector<FoundDirectory>& found)
{
	// The pointers stay valid because no directory or file is added while the map lives. The first
	// file with a key stays in it: of three alike, the second marks the first and itself, the
	// third marks the first again and itself.
	std::unordered_map<std::size_t, FoundFile*> known;
	for (FoundDirectory& directory : found) {
		for (FoundFile& file : directory.files) {
			const auto [entry, isNew] = known.emplace(GetFileKey(file.name, file.date, file.size), &file);
			if (!isNew) {
				file.hasTwin = entry->second->hasTwin = true;
			}
		}
	}
}

} // namespace

std::vector<CPath> GetPrivateDirectories(const wxString& configDir)
{
	return {CPath(wxGetHomeDir()), CPath(configDir)};
}

bool IsBare(const CPath& directory)
{
	std::error_code error;
	// On an error is_empty() gives false, and then the error itself decides. So a directory that
	// can't be listed counts as bare, too.
	return std::filesystem::is_empty(directory.GetNative(), error) || error;
}

void CShareNews::BeginLook(bool isWanted)
{
	const std::scoped_lock lock(m_mutex);
	// What was told so far becomes the last look's, and the new look starts empty. Forgetting the
	// last one as well makes its lines count as new.
	m_last = std::exchange(m_present, {});
	if (isWanted) {
		m_last.clear();
	}
}

void CShareNews::Tell(const wxString& line, const LogOptions& options)
{
	const std::scoped_lock lock(m_mutex);
	// Inserted even when the last look had it, so that the next one knows it as well: a line told
	// in three looks running is logged once, but one that was missing in the second is logged
	// again in the third.
	if (m_present.insert(line).second && !m_last.contains(line)) {
		AddLogLine(line, options);
	}
}

CSharedFileScan::CSharedFileScan(const wxString& configDir, std::vector<CPath> directories, bool withHidden,
    std::shared_ptr<CShareNews> news, OnEnd onEnd)
    : CThreadTask("Shared files", configDir, 0), m_private(GetPrivateDirectories(configDir)),
      m_directories(std::move(directories)), m_withHidden(withHidden), m_news(std::move(news)),
      m_onEnd(std::move(onEnd))
{
}

/// Since the user has marked it, a link may have taken the place of a directory that he has from others.
bool CSharedFileScan::LeadsAstray(const CPath& directory) const
{
	for (const CPath& other : m_private) {
		std::error_code error;
		// Compares what both paths lead to on the disk, not how they are written, so a link to the
		// home directory is found, too. An error counts as different.
		if (std::filesystem::equivalent(directory.GetNative(), other.GetNative(), error)) {
			m_news->Tell(CFormat(_("ERROR: Attempted to share %s")) % directory.GetPrintable());
			return true;
		}
	}
	const auto isAbove = [&](const CPath& other) { return other.IsSameDir(directory.GetPath()); };
	// Such a link may pass when the user has marked it by itself, but not when its parent is
	// shared as well. With /a and /a/b marked, a private link at /a/b is refused; with /a/b alone,
	// only the platform's check can refuse it.
	if (IsPrivateLink(directory) && // first, as there may be thousands of directories
	    (platform::IsTrapForUs(directory.GetNative()) || std::ranges::any_of(m_directories, isAbove))) {
		m_news->Tell(DescribePrivateLink(directory));
		return true;
	}
	return false;
}

void CSharedFileScan::Entry()
{
	for (const CPath& path : m_directories) {
		if (!path.DirExists()) {
			m_news->Tell(
			    CFormat(_("A shared directory is missing, its files are not shared until it is back: %s")) %
			    path.GetPrintable());
			// Kept as bare, so that whoever gets the result can look again later, when the disk
			// may be back.
			m_found.push_back({.path = path, .files = {}, .isBare = true});
			continue;
		}
		if (LeadsAstray(path)) {
			continue;
		}
		FoundDirectory directory{.path = path, .files = {}, .isBare = IsBare(path)};
		if (!path.IsDir(CPath::readable)) {
			m_news->Tell(CFormat(_("Without the right to read it, a directory isn't shared: %s")) %
			             path.GetPrintable());
			m_found.push_back(std::move(directory));
			continue;
		}
		Scan(directory);
		if (directory.files.empty()) {
			m_news->Tell(
			    CFormat(_("No shareable files found in directory: %s")) % path.GetPrintable(), LogOptions());
		}
		m_found.push_back(std::move(directory));
	}
	FindTwins(m_found);
}

void CSharedFileScan::Scan(FoundDirectory& directory) const
{
	constexpr std::size_t MAX_LINES = 20; // there may be thousands
	std::vector<wxString> refusals;
	CDirIterator entries(directory.path);
	const int kinds = wxDIR_FILES | (m_withHidden ? wxDIR_HIDDEN : 0);
	for (CPath name = entries.GetFirstFile(kinds); name.IsOk() && !TestDestroy();
	     name = entries.GetNextFile()) {
		if (!m_withHidden && IsBackup(name)) {
			continue;
		}
		if (auto file = LookAt(directory.path, name, refusals)) {
			directory.files.push_back(std::move(*file));
		}
	}
	for (std::size_t i = 0; i < std::min(refusals.size(), MAX_LINES); ++i) {
		m_news->Tell(refusals[i]);
	}
	// With 25 refusals the user reads 20 lines and one more for the other 5. That line is
	// remembered like the rest, so another number makes it new.
	if (refusals.size() > MAX_LINES) {
		m_news->Tell(CFormat(_("%u more files in %s aren't shared, either.")) %
		             (refusals.size() - MAX_LINES) % directory.path.GetPrintable());
	}
}

void CSharedFileScan::OnExit()
{
	// Takes along a copy of the callback and the files themselves, so it needs nothing of the task
	// by the time it runs.
	RunOnMainThread([onEnd = m_onEnd, found = std::move(m_found)]() mutable { onEnd(std::move(found)); });
}
