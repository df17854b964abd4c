#pragma once

#include <vector>

#include <wx/modalhook.h>
#include <wx/msgdlg.h>

/// Closes all boxes at once, and remembers what they said.
class Boxes : public wxModalDialogHook {
public:
	Boxes() { Register(); }
	std::vector<wxString> texts;

protected:
	int Enter(wxDialog* dialog) override
	{
		texts.push_back(static_cast<wxMessageDialog*>(dialog)->GetMessage());
		return wxID_OK;
	}
};
