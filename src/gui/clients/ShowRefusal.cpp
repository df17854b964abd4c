/*
 * Makes a callback that may outlive its window: the weak references turn null when a window is
 * destroyed, so the callback can still choose between window, parent and log.
 */
#include "gui/clients/ShowRefusal.h"

#include <wx/msgdlg.h>
#include <wx/weakref.h>

#include "libs/common/Log.h"

std::function<void(const wxString& reason)> ShowRefusalIn(wxWindow& window)
{
	return [wanted = wxWeakRef(&window), behind = wxWeakRef(window.GetParent())](const wxString& reason) {
		if (wxWindow* const parent = wanted ? wanted : behind) { // all pages hear of the answer first
			parent->CallAfter([=] { wxMessageBox(reason, _("WARNING"), wxOK | wxICON_EXCLAMATION, parent); });
		} else {
			AddLogLine(reason, LOG_CRITICAL);
		}
	};
}
