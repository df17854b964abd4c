#include "gui/clients/RenameFile.h"

#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/weakref.h>

#include "gui/clients/HasConnection.h"
#include "gui/layout/AskForText.h"
#include "gui/mirror/Mirror.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/common/StringFunctions.h"

namespace {

void Refuse(wxWindow* parent, const wxString& reason)
{
	wxMessageBox(reason, _("File rename"), wxOK | wxICON_ERROR, parent);
}

} // namespace

void AskForNewName(wxWindow* parent, CMirror& mirror, const CKnownFile& file)
{
	const uint64_t id = file.id;
	const wxString name =
	    AskForText(parent, _("Enter new name for this file:"), _("File rename"), OneLine(file.name));
	if (const CKnownFile* renamed = mirror.knownfiles.Find(id); renamed != nullptr && !name.empty()) {
		(void)RenameFile(parent, mirror, *renamed, name);
	}
}

bool RenameFile(wxWindow* parent, CMirror& mirror, const CKnownFile& file, const wxString& name)
{
	if (!IsFileName(name)) {
		Refuse(parent, _("A file can't be called like that."));
		return false;
	}
	if (!HasConnection(parent, mirror)) {
		return false;
	}
	if (name != file.name) {
		const auto onRefused = [dialog = wxWeakRef(parent), behind = wxWeakRef(parent->GetParent())](
		                           const wxString& reason) {
			if (wxWindow* const window = dialog ? dialog : behind) { // all pages hear of the answer first
				window->CallAfter([=] { Refuse(window, reason); });
			} else {
				AddLogLine(reason, LOG_CRITICAL);
			}
		};
		mirror.sharedfiles.RenameFile(file, name, onRefused);
	}
	return true;
}
