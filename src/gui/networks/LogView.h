#pragma once

#include <vector>

#include <wx/textctrl.h>

/// Shows the last lines of a log, those for the user's eyes in bold.
class CLogView : public wxTextCtrl {
public:
	CLogView(wxWindow* parent, wxWindowID id);

	/// @param lines each begins with " ", or with "!" when it is for the user's eyes
	void AddLines(const std::vector<wxString>& lines);

private:
	void JumpToEnd();
	void AdaptBoldLines();
	[[nodiscard]] wxTextAttr GetBoldStyle() const;
	void DropOldLines();
};
