#pragma once

#include <functional>
#include <utility>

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
