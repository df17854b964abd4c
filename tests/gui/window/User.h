#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "gui/mirror/RealDaemon.h"
#include "gui/window/TarvoDlg.h"
#include "support/window/Controls.h"
#include "support/window/Screen.h"

/// Somebody with a daemon and the window that steers it. Both can end and start again.
/// His test has an EventLoop and a WindowConfig: all windows of a test share their settings.
class User {
public:
	/// @param router with KIND_MANNERS: the keys of his daemon get no rest
	User(EventLoop& loop, const Router& router) : m_loop(loop), m_home(With(SettingsFor(router))) { Start(); }
	~User() { CloseWindow(); }
	User(const User&) = delete;
	User& operator=(const User&) = delete;

	/// Ends both programs, and starts them again.
	void Restart()
	{
		CloseWindow();
		m_daemon->SendSignal(SIGTERM);
		if (m_daemon->WaitForEnd() != 0) {
			throw std::runtime_error("the daemon did not end well:\n" + m_daemon->GetOutput());
		}
		Start();
	}

	void ShowPage(int tool)
	{
		wxCommandEvent event(wxEVT_TOOL, tool);
		m_window->ProcessWindowEvent(event);
		PaintAll();
	}
	template <typename Control = wxWindow>
	[[nodiscard]] Control& Get(int id) const
	{
		return GetControl<Control>(*m_window, id);
	}
	void Press(int button) const
	{
		PressButton(*m_window, button);
		PaintAll();
	}
	void Type(int field, const wxString& text) const { TypeInto(*m_window, field, text); }
	/// From the menu of a control.
	void Choose(int control, int command) const { ChooseCommand(Get(control), command); }
	/// Looks at the page that is open. The window asks its daemon as it always does, but without long breaks.
	void WaitUntil(const std::string& what, const std::function<bool()>& isThere)
	{
		const auto end = std::chrono::steady_clock::now() + PATIENCE;
		while (!isThere()) {
			if (std::chrono::steady_clock::now() > end) {
				throw std::runtime_error(what + " never came:\n" + m_home.Content("logfile"));
			}
			GetMirror().Poll(m_window->GetActivePage());
			m_loop.RunFor(std::chrono::milliseconds(20));
		}
	}

	[[nodiscard]] CMirror& GetMirror() const { return m_login->mirror; }
	[[nodiscard]] wxFrame& GetWindow() const { return *m_window; }
	/// A path in the daemon's configuration folder.
	[[nodiscard]] std::string File(const std::string& name) const { return m_home.File(name); }

private:
	static Values With(Values settings)
	{
		settings.emplace("Pelda/NewVersionCheck", "0");
		return settings;
	}

	void Start()
	{
		const FastDaemons fast;
		std::filesystem::remove(m_home.File("logfile"));
		std::filesystem::remove(m_home.File("i2psessions.dat")); // else its keys get a rest
		m_daemon = std::make_unique<Program>("orvexd", m_home.With({}));
		m_login = std::make_unique<WindowMirror>(m_loop, m_home.WaitForRemotePort());
		bool isReady = false;
		GetMirror().preferences.LoadRemote([&] { isReady = true; });
		if (!m_loop.RunUntil([&] { return isReady; })) {
			throw std::runtime_error("the daemon tells no settings");
		}
		m_window = new CtarvoDlg(GetMirror(), "1100x800+0+0", [] {});
		PaintAll();
	}
	void CloseWindow()
	{
		m_window->Destroy();
		PaintAll();
		m_login.reset();
	}

	EventLoop& m_loop;
	Home m_home;
	std::unique_ptr<Program> m_daemon;
	std::unique_ptr<WindowMirror> m_login;
	CtarvoDlg* m_window = nullptr; ///< the toolkit's
};
