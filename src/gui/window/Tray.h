#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "gui/window/TrayIcon.h"

class CMirror;

/// The program's place in the desktop's tray, if there is one and the user wants it.
class CTray {
public:
	struct Window {
		std::function<bool()> isShown;
		std::function<void()> showOrHide;
		std::function<void()> connectOrNot;
		std::function<void()> exit;
	};

	CTray(CMirror& mirror, Window window) : m_mirror(mirror), m_window(std::move(window)) {}

	/// Whether a hidden window can come back.
	[[nodiscard]] bool IsThere() const { return m_icon != nullptr; }
	/// As the settings want it.
	void CreateOrRemove();
	/// The daemon has told new numbers.
	void Update();

private:
	void CreateSystray();
	void BindCommands();
	void SetLimit(void (*set)(uint16_t limit), uint32_t capacity, int choice);

	CMirror& m_mirror;
	Window m_window;
	std::unique_ptr<CVarkTrayIcon> m_icon;
};
