#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include <wx/event.h>

#include "daemon/files/HashedFile.h"

// What the background tasks tell the main thread. They are posted to the application object. Files are named
// by their remote-control id (CECID), which no other object ever gets, so a file that is gone meanwhile is
// simply not found; 0 names none.

/// The end of one hashing run.
class CHashingEvent : public wxEvent {
public:
	/// @param result nothing when hashing failed
	CHashingEvent(wxEventType type, uint32_t owner, std::shared_ptr<const HashedFile> result);

	/// The download, or for TASK_EVT_AICH_HASHING the shared file, that was hashed; 0 for a new file.
	[[nodiscard]] uint32_t GetOwner() const { return m_owner; }
	[[nodiscard]] const HashedFile* GetResult() const { return m_result.get(); }
	[[nodiscard]] wxEvent* Clone() const override { return new CHashingEvent(*this); }

private:
	uint32_t m_owner;
	std::shared_ptr<const HashedFile> m_result;
};

/// The end of moving a finished download to its place.
class CCompletionEvent : public wxEvent {
public:
	/// @param fullPath where the file is now; not valid when it could not be moved
	CCompletionEvent(uint32_t owner, CPath fullPath);

	[[nodiscard]] bool HasError() const { return !m_fullPath.IsOk(); }
	[[nodiscard]] uint32_t GetOwner() const { return m_owner; }
	[[nodiscard]] const CPath& GetFullPath() const { return m_fullPath; }
	[[nodiscard]] wxEvent* Clone() const override { return new CCompletionEvent(*this); }

private:
	uint32_t m_owner;
	CPath m_fullPath;
};

/// The end of reserving disk space for a new download.
class CAllocFinishedEvent : public wxEvent {
public:
	/// @param result 0 or the system's error number
	CAllocFinishedEvent(uint32_t file, bool paused, int result);

	[[nodiscard]] uint32_t GetFile() const { return m_file; }
	/// The download is not to start by itself.
	[[nodiscard]] bool IsPaused() const { return m_paused; }
	[[nodiscard]] int GetResult() const { return m_result; }
	[[nodiscard]] wxEvent* Clone() const override { return new CAllocFinishedEvent(*this); }

private:
	uint32_t m_file;
	bool m_paused;
	int m_result;
};

wxDECLARE_EVENT(TASK_EVT_HASHING, CHashingEvent);
wxDECLARE_EVENT(TASK_EVT_AICH_HASHING, CHashingEvent);
wxDECLARE_EVENT(TASK_EVT_FILE_COMPLETED, CCompletionEvent);
wxDECLARE_EVENT(TASK_EVT_ALLOC_FINISHED, CAllocFinishedEvent);
/// No more files wait to be hashed: time to save the known files and to queue a CAICHSyncTask.
wxDECLARE_EVENT(TASK_EVT_HASHING_BATCH_FINISHED, wxThreadEvent);
/// The store of block hashes is in order: shared files that it does not hold can be hashed again.
wxDECLARE_EVENT(TASK_EVT_AICH_SYNCHRONISED, wxThreadEvent);
