/*
 * Gives controls the events and values that a user's action would bring, without mouse or
 * keyboard; handlers have run when these return.
 */
#include "support/window/Controls.h"

#include <wx/anybutton.h>
#include <wx/textctrl.h>

void PressButton(const wxWindow& window, int button)
{
	auto& control = GetControl<wxAnyButton>(window, button);
	// An event sent by hand would reach the handler of a disabled button as well.
	if (control.IsEnabled()) {
		wxCommandEvent event(wxEVT_BUTTON, button);
		event.SetEventObject(&control);
		control.ProcessWindowEvent(event);
	}
}

void TypeInto(const wxWindow& window, int field, const wxString& text)
{
	GetControl<wxTextCtrl>(window, field).SetValue(text);
}

void ChooseCommand(wxWindow& window, int command, bool isTicked)
{
	wxCommandEvent event(wxEVT_MENU, command);
	event.SetInt(isTicked ? 1 : 0);
	window.ProcessWindowEvent(event);
}
