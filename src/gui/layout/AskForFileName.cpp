/*
 * Asks for a file name in a modal dialog that is as wide as the old name needs, within limits, and
 * has the name selected up to its last dot.
 */
#include "gui/layout/AskForFileName.h"

#include <algorithm>

#include <wx/textctrl.h>
#include <wx/textdlg.h>

namespace {

/// What the user types takes the place of the name, and not of the type behind it.
class CNameDialog : public wxTextEntryDialog {
public:
	CNameDialog(wxWindow* parent, const wxString& question, const wxString& title, const wxString& name)
	    : wxTextEntryDialog(parent, question, title, name)
	{
		// Runs in the dialog's event loop, thus after the constructor. In "a.tar.gz" the last dot
		// is at 5, so "a.tar" is selected.
		CallAfter([this, dot = name.Find('.', true)] { m_textctrl->SetSelection(0, dot); });
	}
};

} // namespace

wxString AskForFileName(
    wxWindow* parent, const wxString& question, const wxString& title, const wxString& oldName)
{
	constexpr int MARGINS = 60;
	CNameDialog dialog(parent, question, title, oldName);
	const wxSize least = dialog.GetSize();
	// The window can be narrower than the dialog, and std::clamp needs an upper bound that isn't
	// below the lower one.
	const int most = std::max(least.x, wxGetTopLevelParent(parent)->GetSize().x);
	const int wanted = dialog.GetTextExtent(oldName).x + MARGINS;
	dialog.SetSize(std::clamp(wanted, least.x, most), least.y);
	dialog.CentreOnParent();
	return dialog.ShowModal() == wxID_OK ? dialog.GetValue() : wxString();
}
