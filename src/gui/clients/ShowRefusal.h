#pragma once

#include <functional>

class wxString;
class wxWindow;

/// For commands that the daemon may refuse: shows its reason in a box when it comes, or writes it into the
/// log when the window has gone by then.
[[nodiscard]] std::function<void(const wxString& reason)> ShowRefusalIn(wxWindow& window);
