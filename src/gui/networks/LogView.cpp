#include "gui/networks/LogView.h"

#include <wx/wupdlock.h>

namespace {

/// More are kept in the log file. The oldest go in blocks, because that takes as long for one as for many.
constexpr int MOST_LINES = 6000;
constexpr int KEPT_LINES = 5000;

} // namespace

CLogView::CLogView(wxWindow* parent, wxWindowID id)
    : wxTextCtrl(parent, id, "", wxDefaultPosition, wxDefaultSize, wxTE_MULTILINE | wxTE_READONLY | wxTE_RICH2)
{
}

void CLogView::AddLines(const std::vector<wxString>& lines)
{
	const wxWindowUpdateLocker quiet(this);
	const wxFont usual = GetFont();
	for (const wxString& line : lines) {
		SetDefaultStyle(wxTextAttr(wxNullColour, wxNullColour, line.StartsWith("!") ? usual.Bold() : usual));
		AppendText(line.Mid(1));
	}
	DropOldLines();
	ShowPosition(GetLastPosition());
}

void CLogView::DropOldLines()
{
	if (const int count = GetNumberOfLines(); count > MOST_LINES) {
		Remove(0, XYToPosition(0, count - KEPT_LINES));
	}
}
