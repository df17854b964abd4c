/*
 * Puts text on the system clipboard and strips whitespace from pasted destinations; the feedback
 * function only adds a heading and leaves the rest to the plain copy.
 */
#include "gui/clients/Clipboard.h"

#include <wx/clipbrd.h>
#include <wx/dataobj.h>
#include <wx/intl.h>

#include "app/CommandLine.h"
#include "libs/common/Format.h"
#include "prefs/Preferences.h"

void CopyTextToClipboard(const wxString& text)
{
	const wxClipboardLocker lock;
	if (!lock || text.empty()) {
		return;
	}
	// Under X11 this chooses the clipboard instead of the primary selection, so it has to come
	// before SetData.
	wxTheClipboard->UsePrimarySelection(false);
	wxTheClipboard->SetData(new wxTextDataObject(text)); // the clipboard deletes it
}

void CopyFeedbackToClipboard(const wxString& files)
{
	if (!files.empty()) {
		CopyTextToClipboard(
		    CFormat(_("Feedback from: %s (%s)\n\n")) % CPreferences::Nick % GetFullVersion(GUI_NAMES) +
		    files);
	}
}

wxString JoinLines(const wxString& destination)
{
	wxString whole;
	for (const wxUniChar character : destination) {
		if (!wxIsspace(character)) {
			whole += character;
		}
	}
	return whole;
}
