#pragma once

#include <functional>

class wxString;
class wxWindow;

// The desktop may get another text size or another theme at any time.

/// Has all that is in the window adapt to it then, and lays it out anew.
void FollowDesktop(wxWindow& window);
/// For sizes that depend on texts, and colours that depend on others. Calls this now, and again whenever a
/// window adapts that is followed: this one, or one around it. What is inside it has adapted by then.
void AdaptToDesktop(wxWindow& window, std::function<void()> adapt);
/// Calls this after each new size of the window, when what is inside it has its new place.
void AdaptToSize(wxWindow& window, std::function<void()> adapt);
/// Gives a page that scrolls the room that its content needs by now; other windows stay as they are.
void FitScrolled(wxWindow& window);

/// A name that strangers may have chosen, to be read from left to right where the desktop is. Else its first
/// letter would decide: behind a Hebrew one, which may look like a blank, "photo.pdf.exe" can show as
/// "exe. photo.pdf".
[[nodiscard]] wxString InDesktopOrder(const wxWindow& window, const wxString& name);
