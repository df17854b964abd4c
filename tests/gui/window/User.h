#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include <wx/modalhook.h>
#include <wx/textctrl.h>

#include "gui/mirror/RealDaemon.h"
#include "gui/window/TarvoDlg.h"
#include "support/window/Screen.h"

/// Presses a button as a user would: not while it is disabled.
inline void PressIn(wxWindow& window, int button)
{
	wxWindow* control = wxWindow::FindWindowById(button, &window);
	if (control->IsEnabled()) {
		wxCommandEvent event(wxEVT_BUTTON, button);
		event.SetEventObject(control);
		control->ProcessWindowEvent(event);
	}
}

/// While it lives, uses each dialog that opens, and closes it by a button.
class DialogUser : public wxModalDialogHook {
public:
	explicit DialogUser(std::function<void(wxDialog& dialog)> use) : m_use(std::move(use)) { Register(); }

private:
	int Enter(wxDialog* dialog) override
	{
		dialog->CallAfter([this, dialog] { m_use(*dialog); });
		return wxID_NONE; // it opens
	}

	std::function<void(wxDialog& dialog)> m_use;
};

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
		auto* control = dynamic_cast<Control*>(wxWindow::FindWindowById(id, m_window));
		return control == nullptr ? throw std::runtime_error("No such control: " + std::to_string(id))
		                          : *control;
	}
	void Press(int button) const
	{
		PressIn(*m_window, button);
		PaintAll();
	}
	void Type(int field, const wxString& text) const { Get<wxTextCtrl>(field).SetValue(text); }
	/// From the menu of a control.
	void Choose(int control, int command) const
	{
		wxCommandEvent event(wxEVT_MENU, command);
		Get(control).ProcessWindowEvent(event);
	}
	/// Looks at the page that is open. The window asks its daemon as it always does, but without long breaks.
	void WaitUntil(const std::string& what, const std::function<bool()>& isThere)
	{
		const auto end = std::chrono::steady_clock::now() + PATIENCE;
		while (!isThere()) {
			if (std::chrono::steady_clock::now() > end) {
				throw std::runtime_error(what + " never came:\n" + m_home.Content("logfile"));
			}
			GetMirror().Poll(m_window->GetActivePage());
			(void)m_loop.RunUntil([] { return false; }, std::chrono::milliseconds(20));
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
