/*
 * Asks the mirror about the connection once, shows a message box if there is none, and returns
 * that same answer to the caller.
 */
#include "gui/clients/HasConnection.h"

#include <wx/msgdlg.h>

#include "gui/mirror/Mirror.h"

bool HasConnection(wxWindow* parent, const CMirror& mirror)
{
	const bool isConnected = mirror.IsConnected();
	if (!isConnected) {
		wxMessageBox(_("There is no connection to Orvex now, so nothing was done. It comes back by itself, "
		               "and what you have typed stays."),
		    _("Not connected"), wxOK | wxICON_INFORMATION, parent);
	}
	return isConnected;
}
