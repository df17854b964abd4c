#pragma once

#include <functional>

class wxString;
class wxWindow;

/// For what may fail later, such as commands that the daemon refuses: shows the reason in a box when it
/// comes. By then a dialog may have gone, and its parent shows the box; when that has gone, too, the log has
/// the reason.
[[nodiscard]] std::function<void(const wxString& reason)> ShowRefusalIn(wxWindow& window);
