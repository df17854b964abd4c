#include "gui/window/PlaceKeeper.h"

#include <utility>

#include <wx/display.h>
#include <wx/toplevel.h>

#include "gui/mirror/WindowSettings.h"
#include "gui/widgets/GtkFunction.h"

namespace {

const wxSize LEAST_SIZE(300, 200); ///< no window was smaller, but old versions have stored such sizes

/// From the settings. At the first start the window is maximised.
WindowPlace Load()
{
	using S = WindowSettings;
	if (S::MainXSize < LEAST_SIZE.x || S::MainYSize < LEAST_SIZE.y) {
		return {.isMaximized = true};
	}
	return {.position = {S::MainXPos, S::MainYPos},
	    .size = {S::MainXSize, S::MainYSize},
	    .isMaximized = S::Maximized};
}

void Save(const WindowPlace& place)
{
	using S = WindowSettings;
	if (place.size.IsFullySpecified()) { // never so when it was maximised all the time
		S::MainXPos = place.position.x;
		S::MainYPos = place.position.y;
		S::MainXSize = place.size.x;
		S::MainYSize = place.size.y;
	}
	S::Maximized = place.isMaximized;
}

wxRect GetScreens()
{
	wxRect screens;
	for (unsigned i = 0; i < wxDisplay::GetCount(); ++i) {
		screens.Union(wxDisplay(i).GetClientArea());
	}
	return screens;
}

/// Else the toolkit lays out a new window in two pixels first, and GTK complains of its toolbar, which needs
/// more.
void TellFirstSize(wxTopLevelWindow& window)
{
	struct Allocation {
		int x, y, width, height;
	};
	static const auto setAllocation =
	    FindGtkFunction<void (*)(void*, const Allocation*)>("gtk_widget_set_allocation");
	const wxSize size = window.GetSize();
	const Allocation allocation{0, 0, size.x, size.y};
	setAllocation(window.GetHandle(), &allocation);
}

} // namespace

void CPlaceKeeper::Show(const std::optional<wxString>& geometry, std::function<void()> onReady)
{
	m_place = geometry ? ParseGeometry(*geometry, wxDisplay().GetClientArea()) : Load();
	const auto remember = [this](wxEvent& event) {
		Remember();
		event.Skip();
	};
	m_window.Bind(wxEVT_SIZE, remember);
	m_window.Bind(wxEVT_MOVE, remember);
	const WindowPlace wanted = FitInto(m_place, GetScreens());
	m_window.SetSize(wxRect(wanted.position, wanted.size), wxSIZE_USE_EXISTING);
	if (wxDisplay::GetFromPoint(wanted.position) == wxNOT_FOUND) {
		m_window.CentreOnScreen();
	}
	const wxRect rect = m_window.GetRect();
	if (wanted.isMaximized) {
		m_window.Maximize();
		// The desktop doesn't know yet how large it is otherwise.
		m_window.Bind(
		    wxEVT_SIZE, [this, rect, wasMaximized = false, isDone = false](wxSizeEvent& event) mutable {
			    event.Skip();
			    if (wasMaximized && !m_window.IsMaximized() && !isDone) {
				    isDone = true;
				    m_window.CallAfter([this, rect] { m_window.SetSize(rect); });
			    }
			    wasMaximized = m_window.IsMaximized();
		    });
	} else {
		// Some desktops choose another place when the window is first shown.
		m_window.Bind(wxEVT_ACTIVATE, [this, rect, onReady](wxActivateEvent& event) {
			if (!std::exchange(m_isInPlace, true)) {
				m_window.SetSize(rect);
				m_window.CallAfter(onReady);
			}
			event.Skip();
		});
	}
	TellFirstSize(m_window);
	m_window.Show();
}

/// As soon as it is where it was put: what the desktop does to a new window isn't the user's wish.
void CPlaceKeeper::Remember()
{
	m_isInPlace = m_isInPlace || (m_place.isMaximized && m_window.IsMaximized());
	if (!m_isInPlace || !m_window.IsShown() || m_window.IsIconized()) {
		return;
	}
	m_place.isMaximized = m_window.IsMaximized();
	if (!m_place.isMaximized) {
		m_place.position = m_window.GetPosition();
		m_place.size = m_window.GetSize();
	}
	Save(m_place);
}
