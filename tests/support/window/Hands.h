#pragma once

#include <wx/event.h>
#include <wx/gdicmn.h>

class wxTopLevelWindow;
class wxWindow;

// A user's mouse and keyboard. What they do takes the whole way over the screen and the toolkit, and has been
// handled when these return.

/// @param place in the window
/// @param button such as wxMOUSE_BTN_RIGHT
void ClickAt(wxWindow& window, const wxPoint& place, int button = wxMOUSE_BTN_LEFT);
/// @param key of the toolkit, such as WXK_RETURN or 'm'; the window gets the focus before
void PressKey(wxWindow& window, int key, int modifiers = wxMOD_NONE);
/// Wherever the focus is in this window.
void PressKeyAtFocus(wxTopLevelWindow& window, int key, int modifiers = wxMOD_NONE);
