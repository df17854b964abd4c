#include <cstdlib>

#include <wx/init.h>

#include "app/CommandLine.h"
#include "daemon/core/TarvoDaemonApp.h"
#include "libs/common/TextEncoding.h"
#include "libs/platform/Background.h"
#include "libs/platform/System.h"

namespace {

/// As the toolkit does it, but a start that has nothing more to do can end well.
int RunApplication(CtarvoDaemonApp& app)
{
	if (!app.CallOnInit()) {
		return app.GetStartResult();
	}
	const int result = app.OnRun();
	app.OnExit();
	return result;
}

} // namespace

int main(int argc, char** argv)
{
	platform::ReserveStandardStreams();
	platform::ReturnFreeMemory();
	InitTextEncoding();
	const CommandLine commandLine = ReadCommandLine(argc, argv, DAEMON_NAMES);
	if (commandLine.exitCode) {
		return *commandLine.exitCode;
	}
	platform::Background background; // before there is any thread
	if (commandLine.daemonFork) {
		if (const std::optional<int> exitCode = background.Enter()) {
			return *exitCode;
		}
	}
	auto* app = new CtarvoDaemonApp(commandLine, background); // the toolkit deletes it
	wxAppConsole::SetInstance(app);
	int ownName = 1; // the options are none of the toolkit's business
	if (!wxEntryStart(ownName, argv)) {
		return EXIT_FAILURE;
	}
	const int result = RunApplication(*app);
	wxEntryCleanup();
	return result;
}
