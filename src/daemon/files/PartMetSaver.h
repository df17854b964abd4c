#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <stop_token>
#include <system_error>
#include <vector>

#include <wx/string.h>

#include "app/VarkThread.h"
#include "libs/common/Path.h"

struct PartMet;

/// Writes the ".part.met" files of downloads on a thread of its own, so that nobody waits for the disk.
/// What such a file says of the data is on the disk before it: neither a kill nor a power cut makes it a lie.
/// One object for all downloads of a folder. Main thread only.
class CPartMetSaver {
public:
	/// @param retryPause before a refused file is tried again
	explicit CPartMetSaver(std::chrono::milliseconds retryPause = std::chrono::minutes(1));
	/// Writes what waits.
	~CPartMetSaver();
	CPartMetSaver(const CPartMetSaver&) = delete;
	CPartMetSaver& operator=(const CPartMetSaver&) = delete;

	/// To be called when something has changed, and for a file that is arriving not more often than every few
	/// seconds: it keeps the disk busy. Takes the place of what still waits to be written to this file. A
	/// disk that is full or away is tried again every minute. Nothing is written for a download whose data
	/// file is gone.
	void Save(const CPath& metFile, const PartMet& met);
	/// The record is being written, or about to be: files that move now would leave it behind.
	[[nodiscard]] bool IsAtWorkOn(const CPath& metFile);
	/// Some record has yet to be written.
	[[nodiscard]] bool HasRecords();
	/// Removes all files of a download that nobody uses any more, and logs each.
	void RemoveFiles(const CPath& metFile);
	/// Returns when everything was tried. False when something is not on the disk.
	bool Finish();

private:
	struct Job {
		std::vector<uint8_t> content; ///< nothing: remove the files
		wxString name;                ///< of the download, for log lines
		std::chrono::milliseconds due{0};
	};
	using Jobs = std::map<CPath, Job>;
	struct Record;

	void Add(const CPath& metFile, Job job);
	void Work(const std::stop_token& stop);
	[[nodiscard]] Jobs TakeNext(const std::stop_token& stop);
	[[nodiscard]] bool Do(Jobs jobs);
	[[nodiscard]] bool Do(Jobs::node_type job);
	[[nodiscard]] bool TryLater(Jobs::node_type job, const std::error_code& error);
	static void WriteTogether(Jobs& jobs);

	const std::chrono::milliseconds m_retryPause;
	std::mutex m_mutex; ///< guards the jobs; never held while the disk works
	std::condition_variable_any m_wakeUp;
	bool m_hasNewJob = false;
	Jobs m_jobs;                  ///< by the path of the ".part.met" file
	std::set<CPath> m_atWork;     ///< those that the thread has taken from there
	bool m_isWriting = false;     ///< one of these is a record, and not only a removal
	std::set<CPath> m_badFolders; ///< the last write there failed
	CVarkThread m_thread;
};
