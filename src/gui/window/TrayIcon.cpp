#include "gui/window/TrayIcon.h"

#include <utility>

#include <wx/dialog.h>
#include <wx/menu.h>
#include <wx/settings.h>

#include "gui/mirror/WindowSettings.h"
#include "gui/widgets/Pictures.h"
#include "libs/common/Format.h"
#include "libs/platform/Clock.h"

namespace {

constexpr int SIZE = 22;
constexpr std::size_t BAR_COLOUR = 11; ///< of StatColors

/// The emblem, which is smaller, and the bar at its right.
std::string DrawIcon(bool isConnected, int barHeight)
{
	std::string svg = GetPictureFile(isConnected ? "emblem" : "emblem-off");
	const std::size_t begin = svg.find('>') + 1;
	const std::string shapes = svg.substr(begin, svg.rfind('<') - begin);
	const wxColour colour(WindowSettings::StatColors[BAR_COLOUR]);
	const wxString bar = CFormat("<path d=\"M18 %dh2v%dh-2z\" fill=\"%s\"/>") % (SIZE - barHeight) %
	                     barHeight % colour.GetAsString(wxC2S_HTML_SYNTAX);
	return "<svg xmlns=\"http://www.w3.org/2000/svg\" viewBox=\"0 0 22 22\"><g transform=\"translate(0 "
	       "4.5)\">" +
	       shapes + "</g>" + (barHeight > 0 ? bar.utf8_string() : "") + "</svg>";
}

} // namespace

int GetTrayBarHeight(unsigned percent)
{
	return static_cast<int>(percent) * SIZE / 100;
}

CVarkTrayIcon::CVarkTrayIcon(
    std::function<std::unique_ptr<wxMenu>()> makeMenu, std::function<void()> onActivate)
    : m_makeMenu(std::move(makeMenu)), m_menuOwner(new wxDialog(nullptr, wxID_ANY, wxString())),
      m_onActivate(std::move(onActivate))
{
	Bind(wxEVT_TASKBAR_CLICK, [this](wxTaskBarIconEvent&) { ShowMenu(); });
	Bind(wxEVT_TASKBAR_LEFT_DCLICK, [this](wxTaskBarIconEvent&) { OnClick(); });
}

CVarkTrayIcon::~CVarkTrayIcon()
{
	m_menuOwner->Destroy();
}

/// While a box is open, the toolkit ignores what is chosen from menus, but for those of dialogs. So it would
/// be with its own menu of the icon.
void CVarkTrayIcon::ShowMenu()
{
	const std::unique_ptr<wxMenu> menu = m_makeMenu();
	menu->SetEventHandler(this);
	m_menuOwner->PopupMenu(menu.get());
}

/// GTK calls any click a double one, and a double one two of them: the second would undo the first.
void CVarkTrayIcon::OnClick()
{
	const std::chrono::milliseconds longest(wxSystemSettings::GetMetric(wxSYS_DCLICK_MSEC));
	if (platform::MonotonicNow() - m_lastClick > longest) {
		m_onActivate();
	}
	m_lastClick = platform::MonotonicNow();
}

void CVarkTrayIcon::SetTrayIcon(bool isConnected, unsigned percent)
{
	const int barHeight = GetTrayBarHeight(percent);
	if (barHeight == m_barHeight && isConnected == m_isConnected) {
		return;
	}
	m_barHeight = barHeight;
	m_isConnected = isConnected;
	m_picture = DrawPicture(DrawIcon(isConnected, barHeight), SIZE);
	SetIcon(m_picture, m_tooltip);
}

void CVarkTrayIcon::SetTrayToolTip(const wxString& text)
{
	if (std::exchange(m_tooltip, text) != text) {
		SetIcon(m_picture, m_tooltip);
	}
}
