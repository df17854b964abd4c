#pragma once

#include <functional>

class wxWindow;

// The desktop may get another text size at any time.

/// Lays the window out anew then, with all that is in it.
void FollowTextSize(wxWindow& window);
/// Calls this now, and again whenever a window is laid out anew in which this one is, or which it is itself.
/// What is inside it has measured by then.
void MeasureText(wxWindow& window, std::function<void()> measure);
