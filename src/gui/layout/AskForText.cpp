/*
 * Asks for one line in a modal dialog that is widened for its first text, but not beyond the
 * top-level window of its parent.
 */
#include "gui/layout/AskForText.h"

#include <algorithm>

#include <wx/textdlg.h>

wxString AskForText(wxWindow* parent, const wxString& question, const wxString& title, const wxString& text)
{
	constexpr int MARGINS = 60;
	wxTextEntryDialog dialog(parent, question, title, text);
	const wxSize least = dialog.GetSize();
	// Keeps the upper bound for std::clamp from falling below the lower one.
	const int most = std::max(least.x, wxGetTopLevelParent(parent)->GetSize().x);
	const int wanted = dialog.GetTextExtent(text).x + dialog.FromDIP(MARGINS);
	dialog.SetSize(std::clamp(wanted, least.x, most), least.y);
	dialog.CentreOnParent();
	return dialog.ShowModal() == wxID_OK ? dialog.GetValue() : wxString();
}
