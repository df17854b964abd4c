#pragma once

#include <string>

#include <wx/evtloop.h>

#include "daemon/core/TarvoApp.h"
#include "daemon/runtime/Timer.h"

namespace platform {
class Background;
}

/// The process around the core: its signals, its main loop and what it tells the console.
class CtarvoDaemonApp : public CtarvoApp {
public:
	/// The background, if the process has gone there, is told when the daemon is up.
	CtarvoDaemonApp(CommandLine commandLine, platform::Background& background);

	bool OnInit() override;
	/// Refuses to run without a remote control, as nobody could use the daemon.
	int OnRun() override;
	int MainLoop() override;
	int OnExit() override;
	/// Any thread, at any time. The toolkit's own way looks for a loop that the main thread may just begin or
	/// end.
	void WakeUpIdle() override;

	bool OnExceptionInMainLoop() override;
	void OnAssertFailure(const wxChar* file, int line, const wxChar* function, const wxChar* condition,
	    const wxChar* message) override;
	void OnFatalException() override;

protected:
	int ShowAlert(const wxString& message, const wxString& title, int flags) override;

private:
	static void OnShutdownSignal(int signal);
	static void OnLogMoved(int signal);

	platform::Background& m_background;
	const std::string m_fullVersion = GetFullVersion().utf8_string(); ///< ready for the report of a crash
	/// There before any other thread, and until all have ended.
	std::unique_ptr<wxEventLoopBase> m_eventLoop;
	std::unique_ptr<CTimer> m_coreTimer;
};
