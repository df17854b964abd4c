/*
 * Brings calls to the main thread: run directly when already there, else cloned into an event that
 * is queued on the application object.
 */
#include "app/Notifier.h"

#include <wx/app.h>
#include <wx/thread.h>

wxDEFINE_EVENT(EVT_VARK_NOTIFY, VarkNotify::CVarkGUIEvent);

namespace VarkNotify {

CVarkGUIEvent::CVarkGUIEvent(std::unique_ptr<const CVarkNotiferBase> notifier)
    : wxEvent(wxID_ANY, EVT_VARK_NOTIFY), m_functor(std::move(notifier))
{
	wxASSERT_MSG(m_functor, "m_functor");
}

void HandleNotification(const CVarkNotiferBase& notifier)
{
	if (wxThread::IsMain()) {
		notifier.Notify();
	} else {
		HandleNotificationAlways(notifier);
	}
}

void HandleNotificationAlways(const CVarkNotiferBase& notifier)
{
	wxCHECK_RET(wxTheApp != nullptr, "need an object to post event to");
	// The clone lets the caller's notifier end before the event is handled. QueueEvent takes
	// ownership, hence the release.
	wxTheApp->QueueEvent(std::make_unique<CVarkGUIEvent>(notifier.Clone()).release());
}

} // namespace VarkNotify
