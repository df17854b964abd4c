#pragma once

#include <stdexcept>
#include <string>

#include <wx/window.h>

// Controls by their id, somewhere below a window, and what a user does with them. All of these throw
// std::runtime_error when there is none.

template <typename Control = wxWindow>
[[nodiscard]] Control& GetControl(const wxWindow& window, int id)
{
	auto* control = dynamic_cast<Control*>(wxWindow::FindWindowById(id, &window));
	if (control == nullptr) {
		throw std::runtime_error("No such control: " + std::to_string(id));
	}
	return *control;
}

/// Does nothing while the button is disabled.
void PressButton(const wxWindow& window, int button);
/// In place of what is there.
void TypeInto(const wxWindow& window, int field, const wxString& text);
/// From the menu of this window.
/// @param isTicked afterwards, when its line can be
void ChooseCommand(wxWindow& window, int command, bool isTicked = false);
