/*
 * Starts the toolkit, runs the application object and cleans up, in this order.
 */
#include "app/RunApplication.h"

#include <cstdio>
#include <cstdlib>

#include <wx/app.h>
#include <wx/init.h>

int RunApplication(wxAppConsole* app, char** argv, const int& startResult)
{
	wxAppConsole::SetInstance(app);
	// With a count of 1 the toolkit sees nothing but argv[0].
	int ownName = 1; // the options are none of the toolkit's business
	if (!wxEntryStart(ownName, argv)) {
		const char* screen = std::getenv("DISPLAY");
		std::fprintf(stderr, "No window can open: there is no screen \"%s\" (DISPLAY)\n",
		    screen == nullptr ? "" : screen);
		return EXIT_FAILURE;
	}
	int result = EXIT_FAILURE;
	if (app->CallOnInit()) {
		result = app->OnRun();
		app->OnExit();
	} else {
		// Read through the reference only now, after OnInit could set it.
		result = startResult;
	}
	// This deletes the application object, so the exit code was copied before.
	wxEntryCleanup();
	return result;
}
