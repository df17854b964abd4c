#pragma once

#include <functional>
#include <memory>
#include <stdexcept>
#include <string>

#include <wx/frame.h>
#include <wx/image.h>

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

	/// The control with this id below the window. It throws std::runtime_error when there is none.
	template <typename Control = wxWindow>
	[[nodiscard]] Control& Get(int id) const
	{
		auto* control = dynamic_cast<Control*>(wxWindow::FindWindowById(id, m_frame));
		if (control == nullptr) {
			throw std::runtime_error("No such control: " + std::to_string(id));
		}
		return *control;
	}

	/// Does nothing when the button is disabled.
	void Press(int buttonId);

	[[nodiscard]] wxFrame& GetFrame() const { return *m_frame; }
	/// How it looks, as a PNG file, for whoever wants to see it.
	void SavePicture(const std::string& file);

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

/// How a window looks.
[[nodiscard]] wxImage TakePicture(wxWindow& window);

/// Saves how a window looks, as a PNG file.
void SavePicture(wxWindow& window, const std::string& file);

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
