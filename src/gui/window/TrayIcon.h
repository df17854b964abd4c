#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include <wx/taskbar.h>

class wxDialog;

/// The icon in the desktop's tray. A bar beside the emblem shows how busy the line is.
class CVarkTrayIcon : public wxTaskBarIcon {
public:
	/// @param makeMenu makes the menu anew each time that the user opens it
	/// @param onActivate the user wants the window, or to be rid of it
	CVarkTrayIcon(std::function<std::unique_ptr<wxMenu>()> makeMenu, std::function<void()> onActivate);
	~CVarkTrayIcon() override;

	/// @param percent of the line's capacity
	void SetTrayIcon(bool isConnected, unsigned percent);
	void SetTrayToolTip(const wxString& text);

private:
	void ShowMenu();

	void OnClick();

	std::function<std::unique_ptr<wxMenu>()> m_makeMenu;
	wxDialog* m_menuOwner; ///< the toolkit's; never shown
	std::function<void()> m_onActivate;
	std::chrono::milliseconds m_lastClick{0};
	bool m_isConnected = false;
	int m_barHeight = -1; ///< of the bar that is shown; -1 before the first one
	wxBitmapBundle m_picture;
	wxString m_tooltip;
};

/// The height of the bar, in pixels of the standard scale.
[[nodiscard]] int GetTrayBarHeight(unsigned percent);
