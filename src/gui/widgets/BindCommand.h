#pragma once

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include <wx/event.h>

/// Has a function called when the user presses a button, chooses from a menu, ends a text with Enter and so
/// on.
/// @param handler the control with this id, or a window around it
inline void BindCommand(
    wxEvtHandler& handler, const wxEventTypeTag<wxCommandEvent>& event, int id, std::function<void()> command)
{
	handler.Bind(
	    event, [command = std::move(command)](wxCommandEvent&) { command(); }, id);
}

/// The same for keys, of which each does it. All others go on.
inline void BindKeys(wxEvtHandler& handler, std::vector<int> keys, std::function<void()> command)
{
	handler.Bind(wxEVT_CHAR, [keys = std::move(keys), command = std::move(command)](wxKeyEvent& event) {
		if (std::ranges::find(keys, event.GetKeyCode()) == keys.end()) {
			event.Skip();
		} else {
			command();
		}
	});
}
