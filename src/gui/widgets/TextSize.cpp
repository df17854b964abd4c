#include "gui/widgets/TextSize.h"

#include <utility>

#include <wx/dialog.h>
#include <wx/listctrl.h>
#include <wx/settings.h>
#include <wx/sizer.h>
#include <wx/treectrl.h>

namespace {

wxDEFINE_EVENT(EVT_TEXT_SIZE, wxCommandEvent);

constexpr const char* MEASURED = "Hg and some width"; // tells one font from another

/// @param call for each window inside, but not for dialogs above it
template <typename Call>
void ForEachChild(const wxWindow& window, Call call)
{
	for (wxWindow* child : window.GetChildren()) {
		if (!child->IsTopLevel()) {
			call(*child);
		}
	}
}

void Tell(wxWindow& window)
{
	ForEachChild(window, Tell);
	if (dynamic_cast<wxTreeCtrl*>(&window) != nullptr || dynamic_cast<wxListCtrl*>(&window) != nullptr) {
		window.SetFont(wxSystemSettings::GetFont(wxSYS_DEFAULT_GUI_FONT)); // these keep the one that they had
	}
	window.InvalidateBestSize();
	wxCommandEvent event(EVT_TEXT_SIZE, window.GetId());
	event.SetEventObject(&window);
	window.ProcessWindowEventLocally(event);
}

/// From the outside to the inside: a part that keeps its size doesn't arrange its content by itself.
void LayoutAll(wxWindow& window)
{
	window.Layout();
	ForEachChild(window, LayoutAll);
}

void GrowToContent(wxDialog& dialog)
{
	const wxSize least = dialog.GetSizer()->ComputeFittingClientSize(&dialog);
	dialog.SetMinClientSize(least);
	wxSize size = dialog.GetClientSize();
	size.IncTo(least);
	dialog.SetClientSize(size);
}

void MakeRoom(wxWindow& window)
{
	Tell(window);
	auto* dialog = dynamic_cast<wxDialog*>(wxGetTopLevelParent(&window));
	if (dialog != nullptr && dialog->GetSizer() != nullptr) {
		GrowToContent(*dialog);
	}
	LayoutAll(window);
}

} // namespace

/// The toolkit doesn't tell of another text size, but paints with it; hidden windows when they are shown
/// again.
void FollowTextSize(wxWindow& window)
{
	const auto onPaint = [&window, measured = window.GetTextExtent(MEASURED)](wxPaintEvent& event) mutable {
		event.Skip();
		const wxSize now = window.GetTextExtent(MEASURED);
		if (std::exchange(measured, now) != now) {
			window.CallAfter([&window] { MakeRoom(window); });
		}
	};
	window.Bind(wxEVT_PAINT, onPaint);
}

void MeasureText(wxWindow& window, std::function<void()> measure)
{
	measure();
	window.Bind(EVT_TEXT_SIZE, [measure = std::move(measure)](wxCommandEvent& event) {
		event.Skip();
		measure();
	});
}
