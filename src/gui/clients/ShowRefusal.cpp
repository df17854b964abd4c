#include "gui/clients/ShowRefusal.h"

#include <wx/msgdlg.h>
#include <wx/weakref.h>

#include "libs/common/Log.h"

std::function<void(const wxString& reason)> ShowRefusalIn(wxWindow& window)
{
	return [parent = wxWeakRef(&window)](const wxString& reason) {
		if (parent) { // all pages hear of the answer first
			parent->CallAfter([=] { wxMessageBox(reason, _("WARNING"), wxOK | wxICON_EXCLAMATION, parent); });
		} else {
			AddLogLine(reason, LOG_CRITICAL);
		}
	};
}
