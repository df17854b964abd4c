/*
 * Carries the daemon from start to end as a console program. OnInit prepares the event loop, the
 * signals and the core timer, OnRun refuses to go on without usable remote-control settings,
 * MainLoop handles events until a shutdown signal ends it, and OnExit takes the core down. Other
 * threads reach m_eventLoop through WakeUpIdle, so OnInit has to create it before the core starts.
 */
#include "daemon/core/TarvoDaemonApp.h"

#include <chrono>
#include <csignal>
#include <thread>
#include <utility>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/i2p/I2PSocketEvent.h"
#include "libs/platform/Background.h"

namespace {

constexpr std::chrono::milliseconds CORE_TIMER_PERIOD{300};
constexpr std::chrono::milliseconds SAME_REQUEST{100};

} // namespace

CtarvoDaemonApp::CtarvoDaemonApp(CommandLine commandLine, platform::Background& background)
    : CtarvoApp(std::move(commandLine)), m_background(background)
{
	Bind(wxEVT_I2P_SOCKET, &CtarvoDaemonApp::ListenSocketHandler, this, ID_LISTEN_SOCKET);
	Bind(wxEVT_I2P_SOCKET, &CtarvoDaemonApp::UDPSocketHandler, this, ID_CLIENT_UDP);
	Bind(EVT_VARK_TIMER, &CtarvoDaemonApp::OnCoreTimer, this, ID_CORE_TIMER);
}

bool CtarvoDaemonApp::OnInit()
{
	m_eventLoop.reset(CreateMainLoop());
	std::signal(SIGPIPE, [](int) {}); // to ignore it would be passed on to the programs that we start
	wxHandleFatalExceptions();
	for (const int signal : {SIGINT, SIGTERM}) {
		SetSignalHandler(signal, &CtarvoDaemonApp::OnShutdownSignal);
	}
	// Setting SIG_IGN also tells the former handling: if the signal was ignored already, it stays
	// so and the daemon outlives its terminal.
	if (std::signal(SIGHUP, SIG_IGN) != SIG_IGN) { // else nohup has started us
		SetSignalHandler(SIGHUP, &CtarvoDaemonApp::OnShutdownSignal);
	}
	if (!CtarvoApp::OnInit()) {
		return false;
	}
	m_coreTimer = std::make_unique<CTimer>(this, ID_CORE_TIMER);
	m_coreTimer->Start(CORE_TIMER_PERIOD);
	return true;
}

int CtarvoDaemonApp::OnRun()
{
	if (!CPreferences::AcceptExternalConnections) {
		AddLogLine(
		    _("ERROR: Orvex daemon cannot be used when external connections are disabled. To enable External "
		      "Connections, use either a normal Orvex, start orvexd with the option --ec-config or set the "
		      "key \"AcceptExternalConnections\" to 1 in the file ~/.Orvex/orvex.conf"),
		    LOG_CRITICAL_CONSOLE);
		return EXIT_FAILURE;
	}
	if (CPreferences::ECPassword.empty()) {
		AddLogLine(
		    _("ERROR: A valid password is required to use external connections, and Orvex daemon cannot be "
		      "used without external connections. To run Orvex deamon, you must set the \"ECPassword\" field "
		      "in the file ~/.Orvex/orvex.conf with an appropriate value. Execute orvexd with the flag "
		      "--ec-config to set the password. More information can be found at http://orvex.i2p/docs"),
		    LOG_CRITICAL_CONSOLE);
		return EXIT_FAILURE;
	}
	AddLogLine(_("Orvex is running. A remote control such as orvexgui steers it."), LOG_CONSOLE);
	// Comes after both checks, so a refused start is not reported as a running daemon.
	m_background.ReportStarted();
	if (m_commandLine.daemonFork) { // no terminal can hang up there: somebody has moved the log away
		SetSignalHandler(SIGHUP, &CtarvoDaemonApp::OnLogMoved);
	}
	return wxAppConsole::OnRun();
}

int CtarvoDaemonApp::MainLoop()
{
	// The toolkit only borrows the loop while it runs. Once cleared, its pointer can't lead
	// ExitMainLoop to a loop that has ended, while m_eventLoop still serves WakeUpIdle.
	m_mainLoop = m_eventLoop.get();
	const int result = m_mainLoop->Run();
	m_mainLoop = nullptr;
	return result;
}

// The toolkit calls this even when OnRun has refused to start, so ShutDown must also work when the
// loop never ran.
int CtarvoDaemonApp::OnExit()
{
	ShutDown();
	m_coreTimer.reset();
	return CtarvoApp::OnExit();
}

void CtarvoDaemonApp::WakeUpIdle()
{
	m_eventLoop->WakeUp();
}

// SetSignalHandler has this called from the event loop, not inside the signal itself, so it may
// sleep and use the toolkit. The default handling returns after the pause: a SIGINT or SIGTERM
// that comes later ends the process at once.
void CtarvoDaemonApp::OnShutdownSignal(int)
{
	// One request may come twice at once, to the process and to its group. Whoever sends another one later
	// doesn't want to wait for the end.
	std::this_thread::sleep_for(SAME_REQUEST);
	std::signal(SIGINT, SIG_DFL);
	std::signal(SIGTERM, SIG_DFL);
	wxTheApp->ExitMainLoop();
}

void CtarvoDaemonApp::OnLogMoved(int)
{
	static_cast<CtarvoDaemonApp*>(wxTheApp)->ReopenLog();
}

int CtarvoDaemonApp::ShowAlert(const wxString& message, const wxString& title, int flags)
{
	// Nobody can press a button here, so the result is 0 whatever the flags offer. The title is
	// kept only for errors.
	if ((flags & wxICON_ERROR) != 0) {
		AddLogLine((CFormat(_("ERROR: %s")) % title).GetString() + " " + message, LOG_CRITICAL_CONSOLE);
	} else {
		AddLogLine(message, LOG_CONSOLE);
	}
	return 0;
}
