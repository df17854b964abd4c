// The end of the program: the downloads go to their disks.

#include <algorithm>
#include <condition_variable>
#include <cstddef>
#include <map>
#include <mutex>
#include <vector>

#include <wx/intl.h>

#include "app/Guard.h"
#include "app/VarkThread.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

/// Each folder has a thread, so that a disk that hangs keeps no other one waiting.
struct CDownloadQueue::LastSaving {
	struct Folder {
		std::vector<CPartFile*> files;
		bool isLeft = false; ///< perhaps: its last download has ended
		bool isSafe = false; ///< nothing of it can get lost any more
		bool isDone = false;
		bool hasFailed = false;
		CVarkThread thread;
	};

	void Save(CDownloadQueue& queue, const CPath& path, Folder& folder);
	void WaitUntilSafe();
	/// False when a disk takes too long for the rest.
	[[nodiscard]] bool WaitForTheRest();
	[[nodiscard]] bool AreAll(bool Folder::*state) const
	{
		return std::ranges::all_of(folders, [state](const auto& entry) { return entry.second.*state; });
	}

	/// Whoever has it may use the queue and its downloads. Nobody keeps it while a disk works.
	std::mutex turn;
	std::condition_variable news;
	std::map<CPath, Folder> folders;
	std::size_t count = 0;  ///< of all downloads
	std::size_t number = 0; ///< of the last one that was saved
};

/// First what would get lost. A disk that hangs may never take the rest, such as how long a download has run.
void CDownloadQueue::LastSaving::Save(CDownloadQueue& queue, const CPath& path, Folder& folder)
{
	std::unique_lock lock(turn);
	CPartMetSaver& saver = queue.GetSaver(path);
	const auto rest = std::ranges::partition(folder.files, &CPartFile::HasUnsaved);
	const auto save = [&](auto first, auto last) {
		std::for_each(first, last, [&](CPartFile* file) {
			AddLogLine(CFormat(_("Saving PartFile %u of %u")) % ++number % count, LOG_CONSOLE);
			file->Finish(lock);
		});
		lock.unlock();
		const bool isSaved = saver.Finish();
		lock.lock();
		folder.hasFailed |= !isSaved;
	};
	if (rest.begin() != folder.files.begin() || saver.HasRecords()) {
		save(folder.files.begin(), rest.begin());
	}
	folder.isSafe = true;
	news.notify_one();
	save(rest.begin(), rest.end());
	if (folder.isLeft) {
		lock.unlock();
		const bool isEmpty = IsWithoutDownloads(path);
		lock.lock();
		if (isEmpty) {
			queue.folders.Forget(path);
		}
	}
	folder.isDone = true;
	news.notify_one();
}

void CDownloadQueue::LastSaving::WaitUntilSafe()
{
	constexpr std::chrono::seconds PATIENCE{3}; // then the user hears why it takes so long
	const auto areSafe = [this] { return AreAll(&Folder::isSafe); };
	std::unique_lock lock(turn);
	if (news.wait_for(lock, PATIENCE, areSafe)) {
		return;
	}
	for (const auto& [path, folder] : folders) {
		if (!folder.isSafe) {
			AddLogLine(
			    CFormat(_("Waiting for the disk with the downloads in '%s', which has yet to take what "
			              "has come in.")) %
			        path.GetPrintable(),
			    LOG_CRITICAL_CONSOLE);
		}
	}
	news.wait(lock, areSafe);
}

bool CDownloadQueue::LastSaving::WaitForTheRest()
{
	constexpr std::chrono::seconds LONGEST_REST{10};
	std::unique_lock lock(turn);
	return news.wait_for(lock, LONGEST_REST, [this] { return AreAll(&Folder::isDone); });
}

bool CDownloadQueue::SaveAll()
{
	m_lastSaving = std::make_shared<LastSaving>();
	auto& toSave = m_lastSaving->folders;
	for (CPartFile* file : CopyFileList()) {
		if (!file->FinishWithoutDisk()) {
			toSave[file->GetPartMetPath().GetPath()].files.push_back(file);
			++m_lastSaving->count;
		}
	}
	for (const auto& [path, saver] : m_savers) {
		toSave[path];
	}
	for (const CPath& path : folders.FindLeft()) {
		toSave[path].isLeft = true;
	}
	for (auto& [path, folder] : toSave) {
		const auto save = [this, &path, &folder](const std::stop_token&) {
			if (!RunGuarded("Saving downloads", [&] { m_lastSaving->Save(*this, path, folder); })) {
				const std::scoped_lock lock(m_lastSaving->turn);
				folder.isSafe = folder.isDone = folder.hasFailed = true;
				m_lastSaving->news.notify_one();
			}
		};
		if (folder.thread.Start(save)) {
			save({}); // the system has no thread for it
		}
	}

	m_lastSaving->WaitUntilSafe();
	const bool isDone = m_lastSaving->WaitForTheRest();
	const std::scoped_lock lock(m_lastSaving->turn);
	if (!m_files.empty() && isDone &&
	    std::ranges::none_of(toSave, [](const auto& entry) { return entry.second.hasFailed; })) {
		AddLogLine(_("All PartFiles Saved."), LOG_CONSOLE);
	}
	return isDone;
}
