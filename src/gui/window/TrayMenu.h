#pragma once

#include <array>
#include <cstdint>
#include <memory>

class CMirror;
class wxMenu;

enum {
	IDM_TRAY_INFO = 6236,
	IDM_TRAY_DISCONNECT,
	IDM_TRAY_CONNECT,
	IDM_TRAY_HIDE,
	IDM_TRAY_SHOW,
	IDM_TRAY_EXIT,
	IDM_UPLOAD_UNLIMITED, ///< five limits follow
	IDM_DOWNLOAD_UNLIMITED = 6248,
};

/// The menu of the tray icon: how the daemon fares at the moment, and what one does most.
[[nodiscard]] std::unique_ptr<wxMenu> MakeTrayMenu(const CMirror& mirror, bool isWindowShown);

/// The speed limits that the menu offers, in kB/s: fifths of the line's capacity.
using TrayLimits = std::array<uint16_t, 5>;
[[nodiscard]] TrayLimits GetTrayLimits(uint32_t capacity);
