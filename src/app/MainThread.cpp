/*
 * Queues functions on the application object; while there is none, they are dropped.
 */
#include "app/MainThread.h"

#include <wx/app.h>

void RunOnMainThread(std::function<void()> function)
{
	if (wxTheApp != nullptr) {
		wxTheApp->CallAfter(std::move(function));
	}
}
