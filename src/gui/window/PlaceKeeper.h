#pragma once

#include <functional>
#include <optional>

#include "gui/window/Geometry.h"

class wxString;
class wxTopLevelWindow;

/// Shows the main window where the user had it, and remembers where he puts it.
class CPlaceKeeper {
public:
	explicit CPlaceKeeper(wxTopLevelWindow& window) : m_window(window) {}

	/// @param geometry from the command line
	/// @param onReady the desktop has brought the window there
	void Show(const std::optional<wxString>& geometry, std::function<void()> onReady);

private:
	void Remember();

	wxTopLevelWindow& m_window;
	WindowPlace m_place;
	bool m_isInPlace = false;
};
