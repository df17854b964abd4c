#pragma once

#include <functional>

class wxWindow;

// The desktop may get another text size or another theme at any time.

/// Has all that is in the window adapt to it then, and lays it out anew.
void FollowDesktop(wxWindow& window);
/// For sizes that depend on texts, and colours that depend on others. Calls this now, and again whenever a
/// window adapts that is followed: this one, or one around it. What is inside it has adapted by then.
void AdaptToDesktop(wxWindow& window, std::function<void()> adapt);
/// Gives a page that scrolls the room that its content needs by now; other windows stay as they are.
void FitScrolled(wxWindow& window);
