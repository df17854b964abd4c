/*
 * Asks for a file name until one is accepted or the user gives up, and passes the renaming on to
 * the mirror. The loop in AskForNewName goes by the result of RenameFile, so a bad name or a lack
 * of connection brings the question again with what was typed.
 */
#include "gui/clients/RenameFile.h"

#include <wx/intl.h>
#include <wx/msgdlg.h>

#include "gui/clients/HasConnection.h"
#include "gui/clients/ShowRefusal.h"
#include "gui/layout/AskForFileName.h"
#include "gui/mirror/Mirror.h"
#include "libs/common/PathText.h"
#include "libs/common/StringFunctions.h"

void AskForNewName(wxWindow* parent, CMirror& mirror, const CKnownFile& file)
{
	const CKnownFile renamed = file; // a daemon that starts again meanwhile gives it another id
	wxString name = OneLine(file.name);
	for (bool isDone = false; !isDone;) { // who has typed a wrong sign needn't type all again
		name = AskForFileName(parent, _("Enter new name for this file:"), _("File rename"), name);
		isDone = name.empty() || RenameFile(parent, mirror, renamed, name);
	}
}

bool RenameFile(wxWindow* parent, CMirror& mirror, const CKnownFile& file, const wxString& name)
{
	if (!IsFileName(name)) {
		wxMessageBox(_("A file can't be called like that."), _("File rename"), wxOK | wxICON_ERROR, parent);
		return false;
	}
	if (!HasConnection(parent, mirror)) {
		return false;
	}
	// The same name sends no command, yet counts as done and so ends the loop.
	if (name != file.name) {
		mirror.sharedfiles.RenameFile(file, name, ShowRefusalIn(*parent));
	}
	return true;
}
