/*
 * Remembers in two files which folders hold downloads, and has those downloads read at the start.
 * Load asks the disk of each folder; the answer reaches OnRead at once or later, which hands the
 * downloads to the queue and notes in m_contents what it found. Loading ends when no folder is
 * Unread any more, or after ten seconds, but later answers are still taken. LookForMissing asks
 * again about folders that are Missing, and ForgetLeft drops those whose last download has ended.
 */
#include "daemon/transfers/downloads/DownloadFolders.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <memory>
#include <utility>

#include <wx/intl.h>

#include "daemon/files/DiskTask.h"
#include "daemon/files/PartMetFiles.h"
#include "daemon/files/StoredDownloads.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/common/TextFile.h"
#include "prefs/CfgItems.h"
#include "prefs/DiskQuestion.h"

CDownloadFolders::List::List(const CPath& path) : file(path)
{
	CTextFile text;
	if (text.Open(file, CTextFile::read)) {
		std::ranges::transform(
		    text.ReadLines(TextReadSkipEmpty), std::back_inserter(folders), &CPath::FromUniv);
	}
}

bool CDownloadFolders::List::Contains(const CPath& folder) const
{
	return std::ranges::any_of(folders, std::bind_front(&CPath::IsSameDir, folder));
}

void CDownloadFolders::List::Add(const CPath& folder)
{
	if (!Contains(folder)) {
		folders.push_back(folder);
		Save();
	}
}

void CDownloadFolders::List::Forget(const CPath& folder)
{
	if (std::erase(folders, folder) > 0) {
		Save();
	}
}

void CDownloadFolders::List::Save()
{
	// The task gets copies of the path and the lines, so it never touches the list, which may have
	// changed by then.
	std::vector<wxString> lines;
	std::ranges::transform(folders, std::back_inserter(lines), &CPath::ToUniv);
	(void)saver.Save([path = file, lines] {
		CTextFile text;
		return text.Open(path, CTextFile::write) && text.WriteLines(lines); // tell when they fail
	});
}

CDownloadFolders::CDownloadFolders(CTransfers& transfers)
    : m_transfers(transfers), m_present(CPath(transfers.configDir + "tempdirs.dat")),
      m_former(CPath(transfers.configDir + "oldtempdirs.dat"))
{
}

// Works on the file through a list of its own, so it must be done before a CDownloadFolders is
// built, whose constructor reads that file. The configuration folder has to end with a separator,
// as the file name is appended directly.
void CDownloadFolders::FollowMove(const CPath& from, const wxString& configDir)
{
	const auto mayBeAway = [](const CPath& folder) {
		return askDisk(folder, [folder] { return !folder.DirExists(); });
	};
	const CPath to(StripSeparators(configDir, wxString::trailing));
	List list(CPath(configDir + "tempdirs.dat"));
	// Add and Forget change the list, so the loop goes over a copy.
	for (const CPath& folder : std::vector(list.folders)) {
		const CPath moved = FindMovedDirectory(folder, from, to);
		if (!moved.IsSameDir(folder)) {
			list.Add(moved);
			if (!mayBeAway(folder)) { // whoever lives there goes on with it
				list.Forget(folder);
			}
		}
	}
}

void CDownloadFolders::Load(const CPath& tempDir)
{
	constexpr std::chrono::seconds LONGEST_LOADING{10};
	std::vector<CPath> all = m_present.folders;
	std::vector<CPath> others = m_former.folders;
	others.push_back(tempDir);
	// A folder that is in more than one of these places is read just once.
	for (const CPath& other : others) {
		if (std::ranges::none_of(all, std::bind_front(&CPath::IsSameDir, other))) {
			all.push_back(other);
		}
	}
	std::ranges::stable_partition(all, // of a download that was copied, the user goes on with the copy
	    std::bind_front(&CPath::IsSameDir, tempDir));
	m_isLoading = true;
	m_loadingEnd = m_transfers.Now() + LONGEST_LOADING;
	// All must be Unread before the first is read: OnRead ends the loading when no folder is, and
	// an answer that comes at once would end it with the others not yet asked.
	for (const CPath& folder : all) {
		m_contents[folder] = Content::Unread;
	}
	std::ranges::for_each(all, std::bind_front(&CDownloadFolders::Read, this));
}

void CDownloadFolders::Read(const CPath& folder)
{
	using Stored = std::shared_ptr<const StoredDownloads>;
	m_contents[folder] = Content::Unread;
	const auto onRead = [this, folder](
	                        const Stored& stored) { OnRead(folder, stored ? *stored : StoredDownloads()); };
	const auto stored = AskBriefly<Stored>(
	    "Creating in " + folder.GetPrintable(), "all that is there", // nobody else begins one meanwhile
	    [folder] { return std::make_shared<const StoredDownloads>(ReadStoredDownloads(folder)); },
	    m_lateResults.Guard(onRead));
	if (stored) {
		onRead(*stored);
	}
}

void CDownloadFolders::OnRead(const CPath& folder, const StoredDownloads& stored)
{
	if (stored.folder.IsOk()) {
		Add(stored.folder);
		m_former.Forget(stored.folder);
	}
	// This comes before the search for unused folders, as the queue reports through OnMovedFrom
	// where a restored download was before.
	m_transfers.downloadqueue->TakeStored(stored);
	Content& content = m_contents[folder];
	// Only a folder from one of the lists can be Missing. One for new downloads that no list has,
	// and where nothing is, counts as Taken.
	if (stored.isInUse) {
		content = Content::Foreign;
	} else if (!stored.folder.IsOk() && (m_present.Contains(folder) || m_former.Contains(folder))) {
		content = Content::Missing;
	} else {
		content = Content::Taken;
	}
	// When the downloads of a folder have turned up elsewhere and its own disk has answered, it
	// joins the former ones: the next start still reads it, but TellMissing is silent about it.
	for (const CPath& unused : FindUnused()) {
		if (m_movedFrom.contains(unused) && !IsUnread(unused)) {
			m_former.Add(unused);
			m_present.Forget(unused);
		}
	}
	if (ListWith(Content::Unread).empty()) {
		FinishLoading();
	}
}

void CDownloadFolders::Process(std::chrono::milliseconds now)
{
	if (now >= m_loadingEnd) {
		FinishLoading();
	}
}

/// What has not come by now is away, or its disk is very slow.
void CDownloadFolders::FinishLoading()
{
	// The flag lets this run once, whether the last answer or the time limit comes first. It must
	// be cleared before TellMissing, which says nothing while it is set.
	if (!std::exchange(m_isLoading, false)) {
		return;
	}
	TellMissing();
	LOG_DEBUG(LogCategory::DownloadQueue, _("All PartFiles Loaded."));
	const std::size_t count = m_transfers.downloadqueue->GetFileCount();
	if (count == 0) {
		LOG_DEBUG(LogCategory::DownloadQueue, _("No part files found"));
		return;
	}
	LOG_DEBUG(LogCategory::DownloadQueue,
	    CFormat(wxPLURAL("Found %u part file", "Found %u part files", static_cast<unsigned>(count))) % count);
}

bool CDownloadFolders::IsUnread(const CPath& folder) const
{
	return std::ranges::any_of(ListWith(Content::Unread), std::bind_front(&CPath::IsSameDir, folder));
}

void CDownloadFolders::TellMissing() const
{
	if (m_isLoading) {
		return; // it is told at the end
	}
	for (const CPath& folder : ListWith(Content::Unread)) {
		AddLogLine(
		    CFormat(
		        _("The disk with the downloads in '%s' is slow. They come as soon as it has told them.")) %
		        folder.GetPrintable(),
		    LOG_CRITICAL);
	}
	// An unused folder comes from the file, so Load has entered it in m_contents, and at() relies
	// on that.
	for (const CPath& folder : FindUnused()) {
		if (!IsUnread(folder)) {
			AddLogLine(
			    CFormat(m_contents.at(folder) == Content::Foreign
			                ? _("Another daemon works on the downloads in '%s'.")
			                : _("The downloads in '%s' are missing. They come back with that folder, or with "
			                    "its disk.")) %
			        folder.GetPrintable(),
			    LOG_CRITICAL);
		}
	}
}

void CDownloadFolders::LookForMissing()
{
	for (const CPath& folder : ListWith(Content::Missing)) {
		// Two answers may be under way for the same folder. Once the first has had it read, the
		// changed state keeps the second from doing so again.
		const auto onEnd = [this, folder](bool isBack) {
			if (isBack && m_contents[folder] == Content::Missing) {
				Read(folder);
			}
		};
		AskInBackground(
		    "Missing downloads in " + folder.GetPrintable(), "",
		    [folder] { return !ListPartMets(folder).empty(); }, m_lateResults.Guard(onEnd));
	}
}

void CDownloadFolders::Add(const CPath& folder)
{
	m_used.insert(folder);
	m_present.Add(folder);
}

std::vector<CPath> CDownloadFolders::ListWith(Content content) const
{
	std::vector<CPath> folders;
	for (const auto& [folder, itsContent] : m_contents) {
		if (itsContent == content) {
			folders.push_back(folder);
		}
	}
	return folders;
}

std::vector<CPath> CDownloadFolders::FindUnused() const
{
	std::vector<CPath> unused = m_present.folders;
	std::erase_if(unused, [this](const CPath& folder) { return m_used.contains(folder); });
	return unused;
}

std::vector<CPath> CDownloadFolders::FindLeft() const
{
	const std::set<CPath> inUse = m_transfers.downloadqueue->GetFoldersInUse();
	std::vector<CPath> left = m_present.folders;
	std::erase_if(
	    left, [&](const CPath& folder) { return !m_used.contains(folder) || inUse.contains(folder); });
	return left;
}

void CDownloadFolders::ForgetLeft()
{
	for (const CPath& folder : FindLeft()) {
		// A download may have begun there while the disk was asked, so the folders in use are
		// looked up again.
		const auto onEnd = [this, folder](bool isEmpty) {
			if (isEmpty && !m_transfers.downloadqueue->GetFoldersInUse().contains(folder)) {
				Forget(folder);
			}
		};
		AskInBackground(
		    "Downloads left in " + folder.GetPrintable(), "", [folder] { return IsWithoutDownloads(folder); },
		    m_lateResults.Guard(onEnd));
	}
}

bool IsWithoutDownloads(const CPath& folder)
{
	// A folder that isn't there doesn't count as empty, or ForgetLeft would drop one whose disk
	// was disconnected.
	return folder.DirExists() && ListPartMets(folder).empty();
}
