/*
 * Starts the program with its window: standard streams and text encoding are prepared before the
 * command line is read, and an exit code found there ends it before any application object exists.
 */
#include "app/CommandLine.h"
#include "app/RunApplication.h"
#include "gui/window/RemoteGuiApp.h"
#include "libs/common/TextEncoding.h"
#include "libs/platform/System.h"

int main(int argc, char** argv)
{
	platform::ReserveStandardStreams();
	platform::BeginAfresh();
	InitTextEncoding();
	const CommandLine commandLine = ReadCommandLine(argc, argv, GUI_NAMES);
	if (commandLine.exitCode) { // also where there is no screen
		return *commandLine.exitCode;
	}
	HideLinks(argc, argv, commandLine.links);
	auto* app = new CtarvoRemoteGuiApp(commandLine); // the toolkit deletes it
	return RunApplication(app, argv, app->GetStartResult());
}
