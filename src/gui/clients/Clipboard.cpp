#include "gui/clients/Clipboard.h"

#include <wx/clipbrd.h>
#include <wx/dataobj.h>

void CopyTextToClipboard(const wxString& text)
{
	const wxClipboardLocker lock;
	if (!lock) {
		return;
	}
	wxTheClipboard->UsePrimarySelection(false);
	wxTheClipboard->SetData(new wxTextDataObject(text)); // the clipboard deletes it
}
