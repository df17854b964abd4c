/*
 * Queues an event on the application object, which owns it from then on.
 */
#include "app/PostEvent.h"

#include <wx/app.h>

void PostToApplication(std::unique_ptr<wxEvent> event)
{
	wxCHECK_RET(wxTheApp != nullptr, "need an object to post event to");
	wxTheApp->QueueEvent(event.release());
}
