#pragma once

#include <functional>
#include <memory>
#include <string>

#include <wx/frame.h>
#include <wx/image.h>

#include "support/window/Controls.h"

class Program;

/// A window on the test's own screen, which nobody sees. What is asked of it happens as if a user did it.
/// It needs an EventLoop.
class TestWindow {
public:
	static constexpr int WIDTH = 1000;
	static constexpr int HEIGHT = 700;

	/// The page fills the window, and is shown.
	explicit TestWindow(const std::function<wxWindow*(wxWindow* parent)>& makePage);
	~TestWindow();
	TestWindow(const TestWindow&) = delete;
	TestWindow& operator=(const TestWindow&) = delete;

	template <typename Control = wxWindow>
	[[nodiscard]] Control& Get(int id) const
	{
		return GetControl<Control>(*m_frame, id);
	}

	/// Does nothing when the button is disabled.
	void Press(int buttonId);

	[[nodiscard]] wxFrame& GetFrame() const { return *m_frame; }

private:
	wxFrame* m_frame; ///< the toolkit's
};

/// While it lives, programs that are started show their windows on a screen of their own, which can end
/// before them.
class OwnScreen {
public:
	OwnScreen();
	~OwnScreen();
	OwnScreen(const OwnScreen&) = delete;
	OwnScreen& operator=(const OwnScreen&) = delete;

	void End();

private:
	std::unique_ptr<Program> m_server;
	std::string m_before;
};

/// While it lives, the test's screen has one, as a user's has: windows get their place and size only after
/// they were shown.
class WindowManager {
public:
	WindowManager();
	~WindowManager();
	WindowManager(const WindowManager&) = delete;
	WindowManager& operator=(const WindowManager&) = delete;

private:
	std::unique_ptr<Program> m_program;
};

/// Has the toolkit lay out and paint what is due.
void PaintAll();

/// How a window looks. Its SaveFile() writes it to a PNG file, for whoever wants to see it.
[[nodiscard]] wxImage TakePicture(wxWindow& window);

/// While it lives, the desktop's texts have another size.
class TextSize {
public:
	explicit TextSize(int points);
	~TextSize();
	TextSize(const TextSize&) = delete;
	TextSize& operator=(const TextSize&) = delete;
};

/// While it lives, the desktop's texts are light on a dark ground.
class DarkTheme {
public:
	DarkTheme();
	~DarkTheme();
	DarkTheme(const DarkTheme&) = delete;
	DarkTheme& operator=(const DarkTheme&) = delete;
};
