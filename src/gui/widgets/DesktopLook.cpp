#include "gui/widgets/DesktopLook.h"

#include <utility>

#include <wx/colour.h>
#include <wx/dialog.h>
#include <wx/listctrl.h>
#include <wx/scrolwin.h>
#include <wx/settings.h>
#include <wx/sizer.h>
#include <wx/treectrl.h>

#include "gui/widgets/GtkFunction.h"

namespace {

wxDEFINE_EVENT(EVT_DESKTOP_LOOK, wxCommandEvent);

/// With the font that labels and buttons have by now. They get another one a moment later than the functions
/// of the toolkit that measure texts.
wxSize MeasureText(const wxWindow& window)
{
	constexpr const char* TEXT = "Hg and some width";
	static const auto makeLayout =
	    FindGtkFunction<void* (*)(void*, const char*)>("gtk_widget_create_pango_layout");
	static const auto getSize = FindGtkFunction<void (*)(void*, int*, int*)>("pango_layout_get_pixel_size");
	static const auto release = FindGtkFunction<void (*)(void*)>("g_object_unref");
	wxSize size;
	void* layout = makeLayout(window.GetHandle(), TEXT);
	getSize(layout, &size.x, &size.y);
	release(layout);
	return size;
}

/// Tells one font and one theme from another.
struct Look {
	explicit Look(const wxWindow& window) : text(MeasureText(window)) {}

	bool operator==(const Look&) const = default;

	wxSize text;
	wxColour ground = wxSystemSettings::GetColour(wxSYS_COLOUR_WINDOW);
};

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

void Adapt(wxWindow& window)
{
	ForEachChild(window, Adapt);
	if (dynamic_cast<wxTreeCtrl*>(&window) != nullptr || dynamic_cast<wxListCtrl*>(&window) != nullptr) {
		window.SetFont(wxSystemSettings::GetFont(wxSYS_DEFAULT_GUI_FONT)); // these keep the one that they had
	}
	window.InvalidateBestSize();
	wxCommandEvent event(EVT_DESKTOP_LOOK, window.GetId());
	event.SetEventObject(&window);
	window.ProcessWindowEventLocally(event);
}

/// From the outside to the inside: a part that keeps its size doesn't arrange its content by itself.
void LayoutAll(wxWindow& window)
{
	FitScrolled(window);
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

void AdaptAll(wxWindow& window)
{
	Adapt(window);
	auto* dialog = dynamic_cast<wxDialog*>(wxGetTopLevelParent(&window));
	if (dialog != nullptr && dialog->GetSizer() != nullptr) {
		GrowToContent(*dialog);
	}
	LayoutAll(window);
}

} // namespace

/// The toolkit doesn't tell of another look, but paints with it; hidden windows when they are shown again.
void FollowDesktop(wxWindow& window)
{
	const auto onPaint = [&window, before = Look(window)](wxPaintEvent& event) mutable {
		event.Skip();
		const Look now(window);
		if (std::exchange(before, now) != now) {
			window.CallAfter([&window] { AdaptAll(window); });
		}
	};
	window.Bind(wxEVT_PAINT, onPaint);
}

void AdaptToDesktop(wxWindow& window, std::function<void()> adapt)
{
	adapt();
	window.Bind(EVT_DESKTOP_LOOK, [adapt = std::move(adapt)](wxCommandEvent& event) {
		event.Skip();
		adapt();
	});
}

void AdaptToSize(wxWindow& window, std::function<void()> adapt)
{
	window.Bind(wxEVT_SIZE, [&window, adapt = std::move(adapt)](wxSizeEvent& event) {
		event.Skip();
		window.CallAfter(adapt);
	});
}

void FitScrolled(wxWindow& window)
{
	if (auto* page = dynamic_cast<wxScrolledWindow*>(&window);
	    page != nullptr && page->GetSizer() != nullptr) {
		page->FitInside();
	}
}

wxString InDesktopOrder(const wxWindow& window, const wxString& name)
{
	constexpr wchar_t LEFT_TO_RIGHT_MARK = 0x200E;
	const bool isClear = name.IsAscii() || window.GetLayoutDirection() == wxLayout_RightToLeft;
	return isClear ? name : LEFT_TO_RIGHT_MARK + name;
}
