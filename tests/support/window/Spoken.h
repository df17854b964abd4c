#pragma once

#include <string>

class wxWindow;

// What the desktop's screen readers would say.

/// Of the part of this window that has the focus.
std::string GetSpokenAtFocus(wxWindow& window);
/// The fields, choices and picture buttons below the window of which they would say nothing, by class and id.
std::string FindUnspoken(const wxWindow& window);
