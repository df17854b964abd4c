#pragma once

#include <vector>

class wxSizerItem;
class wxString;
class wxWindow;

namespace layout {

/// What stands in an item of a line, from left to right.
void AddControls(const wxSizerItem& item, std::vector<wxWindow*>& line);

/// Screen readers say a name for each control of a line that shows none itself, such as a field: the text
/// beside it, or else the one above.
void NameControls(const std::vector<wxWindow*>& line, const wxString& above);

/// Empty when there is more in the line than a text.
[[nodiscard]] wxString GetHeading(const std::vector<wxWindow*>& line);

} // namespace layout
