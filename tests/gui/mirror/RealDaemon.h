#pragma once

#include <functional>
#include <stdexcept>
#include <string>

#include "daemon/core/Home.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/RemoteConnect.h"
#include "router/Router.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"
#include "support/Program.h"

/// Patient with a busy machine, but quick to try again.
constexpr ConnectTimes TEST_TIMES{.nextTry = std::chrono::milliseconds(100)};

/// What a window knows of the daemon that it has logged in to.
class WindowMirror {
	const ConnectTimes m_times;
	bool m_isLoggedIn = false;
	wxString m_loginMessage;
	CRemoteConnect& m_connection = *new CRemoteConnect(
	    [this](ConnectionNews news, const wxString& message) { OnNews(news, message); }, true, m_times);

	void OnNews(ConnectionNews news, const wxString& message)
	{
		m_loginMessage = news == ConnectionNews::Trying ? wxString() : message;
		if (news == ConnectionNews::Made && std::exchange(m_isLoggedIn, true)) {
			mirror.OnConnectionBack(m_connection.IsOtherDaemon());
		} else if (news == ConnectionNews::Broken) {
			mirror.OnConnectionBroken();
		}
	}

public:
	WindowMirror(EventLoop& loop, uint16_t port, const ConnectTimes& times = TEST_TIMES) : m_times(times)
	{
		if (!m_connection.ConnectToCore("127.0.0.1", port, PASSWORD_DIGEST) ||
		    !loop.RunUntil([this] { return !m_loginMessage.empty(); }) || !m_isLoggedIn) {
			throw std::runtime_error("no login: " + m_loginMessage.utf8_string());
		}
	}
	~WindowMirror() { m_connection.InternalDestroy(); }
	WindowMirror(const WindowMirror&) = delete;
	WindowMirror& operator=(const WindowMirror&) = delete;

	CMirror mirror{m_connection};
};

/// A daemon that runs beside the test, and a window.
class RealDaemon {
	EventLoop& m_loop;
	const FastDaemons m_fast;
	Home m_home;
	Program m_program;

public:
	RealDaemon(EventLoop& loop, const Router& router, Values settings = {})
	    : m_loop(loop), m_home(Merged(std::move(settings), SettingsFor(router))),
	      m_program("orvexd", m_home.With({}))
	{
	}

	/// Asks for news, as the window does, until they are there.
	void WaitUntil(const std::string& what, const std::function<bool()>& isThere)
	{
		const auto end = std::chrono::steady_clock::now() + PATIENCE;
		while (!isThere()) {
			if (std::chrono::steady_clock::now() > end) {
				std::string text =
				    what + " never came:\n" + m_home.Content("logfile") + "--- and in the window:\n";
				for (const std::string& line : log.Lines()) {
					text += line + "\n";
				}
				throw std::runtime_error(text);
			}
			mirror.RequestUpdate();
			mirror.RequestStatistics();
			mirror.RequestResults();
			m_loop.RunFor(std::chrono::milliseconds(20));
		}
	}
	/// The path of a file in its configuration folder.
	[[nodiscard]] std::string File(const std::string& name) const { return m_home.File(name); }

	const CapturedLog log; ///< of the window
	const uint16_t port = m_home.WaitForRemotePort();

private:
	WindowMirror m_window{m_loop, port};

	static Values Merged(Values settings, Values others)
	{
		settings.merge(others);
		return settings;
	}

public:
	CMirror& mirror = m_window.mirror;
};
