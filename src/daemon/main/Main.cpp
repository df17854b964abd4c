/*
 * Prepares the process, reads the command line, goes into the background if that was asked for,
 * then makes the app and runs it.
 */
#include "app/CommandLine.h"
#include "app/RunApplication.h"
#include "daemon/core/TarvoDaemonApp.h"
#include "libs/common/TextEncoding.h"
#include "libs/platform/Background.h"
#include "libs/platform/System.h"

int main(int argc, char** argv)
{
	platform::ReserveStandardStreams();
	platform::BeginAfresh();
	platform::ReturnFreeMemory();
	InitTextEncoding();
	const CommandLine commandLine = ReadCommandLine(argc, argv, DAEMON_NAMES);
	if (commandLine.exitCode) {
		return *commandLine.exitCode;
	}
	HideLinks(argc, argv, commandLine.links);
	platform::Background background; // before there is any thread
	if (commandLine.daemonFork) {
		if (const std::optional<int> exitCode = background.Enter()) {
			return *exitCode;
		}
	}
	auto* app = new CtarvoDaemonApp(commandLine, background); // the toolkit deletes it
	// The third argument is computed before RunApplication begins, so it is taken right after the
	// constructor.
	return RunApplication(app, argv, app->GetStartResult());
}
