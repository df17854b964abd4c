#include "gui/networks/LogView.h"

#include <limits>

#include <wx/settings.h>

#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/GtkFunction.h"
#include "libs/common/StringFunctions.h"

namespace {

/// More are kept in the log file. The oldest go in blocks, because that takes as long for one as for many.
constexpr int MOST_LINES = 6000;
constexpr int KEPT_LINES = 5000;
const wxSize FIRST_SIZE(400, 150); ///< until there is another: a scrollbar needs some room

/// Where a line goes on below itself, it stands apart from the edge. Else a server or peer could fill the
/// rest of his own line with blanks, and what comes behind them would look like a line of the program.
void IndentWrappedLines(const wxTextCtrl& log)
{
	static const auto getChild = FindGtkFunction<void* (*)(void*)>("gtk_bin_get_child");
	static const auto setIndent = FindGtkFunction<void (*)(void*, int)>("gtk_text_view_set_indent");
	setIndent(getChild(log.GetHandle()), -2 * log.GetCharWidth());
}

} // namespace

CLogView::CLogView(wxWindow* parent, wxWindowID id)
    : wxTextCtrl(parent, id, "", wxDefaultPosition, FIRST_SIZE, wxTE_MULTILINE | wxTE_READONLY | wxTE_RICH2)
{
	AdaptToDesktop(*this, [this] {
		SetMinSize(wxSize(1, GetCharHeight())); // it would push others out of a small page
		AdaptBoldLines();
		IndentWrappedLines(*this);
	});
	AdaptToSize(*this, [this] { JumpToEnd(); }); // the toolkit keeps the first line in place
}

/// At once. Where the toolkit goes there step by step, it misses the sizes that the page gets meanwhile, and
/// leaves black what is below the last line.
void CLogView::JumpToEnd()
{
	static const auto getPlace = FindGtkFunction<void* (*)(void*)>("gtk_scrolled_window_get_vadjustment");
	static const auto setPlace = FindGtkFunction<void (*)(void*, double)>("gtk_adjustment_set_value");
	setPlace(getPlace(GetHandle()), std::numeric_limits<double>::max());
}

/// The toolkit keeps the look of what has a font of its own.
void CLogView::AdaptBoldLines()
{
	wxTextAttr style;
	for (int line = 0; line < GetNumberOfLines(); ++line) {
		const long start = XYToPosition(0, line);
		if (GetStyle(start, style) && style.GetFontWeight() == wxFONTWEIGHT_BOLD) {
			SetStyle(start, start + GetLineLength(line), GetBoldStyle());
		}
	}
}

wxTextAttr CLogView::GetBoldStyle() const
{
	// Without colours it would get those that the control had before the theme changed.
	return {wxSystemSettings::GetColour(wxSYS_COLOUR_LISTBOXTEXT),
	    wxSystemSettings::GetColour(wxSYS_COLOUR_LISTBOX), GetFont().Bold()};
}

/// It isn't frozen meanwhile: when it thaws, all lines are laid out anew, which takes half a second.
void CLogView::AddLines(const std::vector<wxString>& lines)
{
	for (const wxString& line : lines) {
		const wxString lineBreak = IsEmpty() ? "" : "\n"; // none at the end, where it would look like a line
		SetDefaultStyle(line.StartsWith("!") ? GetBoldStyle() : wxTextAttr());
		AppendText(lineBreak + OneLine(line.Mid(1).Trim()));
	}
	SetDefaultStyle(wxTextAttr()); // or GetStyle would take it for that of the usual lines
	DropOldLines();
	ShowPosition(GetLastPosition());
}

void CLogView::DropOldLines()
{
	if (const int count = GetNumberOfLines(); count > MOST_LINES) {
		Remove(0, XYToPosition(0, count - KEPT_LINES));
	}
}
