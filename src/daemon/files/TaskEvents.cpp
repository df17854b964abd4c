/*
 * Defines the event types by which background tasks report to the main thread, and the
 * constructors of the events that carry their results.
 */
#include "daemon/files/TaskEvents.h"

wxDEFINE_EVENT(TASK_EVT_HASHING, CHashingEvent);
wxDEFINE_EVENT(TASK_EVT_AICH_HASHING, CHashingEvent);
wxDEFINE_EVENT(TASK_EVT_FILE_COMPLETED, CCompletionEvent);
wxDEFINE_EVENT(TASK_EVT_ALLOC_FINISHED, CAllocFinishedEvent);
wxDEFINE_EVENT(TASK_EVT_HASHING_BATCH_FINISHED, wxThreadEvent);
wxDEFINE_EVENT(TASK_EVT_AICH_SYNCHRONISED, wxThreadEvent);

// The type is a parameter because two event types share this class. Clones share one result
// through the pointer instead of copying the hashes.
CHashingEvent::CHashingEvent(wxEventType type, uint32_t owner, std::shared_ptr<const HashedFile> result)
    : wxEvent(wxID_ANY, type), m_owner(owner), m_result(std::move(result))
{
}

CCompletionEvent::CCompletionEvent(uint32_t owner, CPath fullPath)
    : wxEvent(wxID_ANY, TASK_EVT_FILE_COMPLETED), m_owner(owner), m_fullPath(std::move(fullPath))
{
}

CAllocFinishedEvent::CAllocFinishedEvent(uint32_t file, bool paused, int result)
    : wxEvent(wxID_ANY, TASK_EVT_ALLOC_FINISHED), m_file(file), m_paused(paused), m_result(result)
{
}
