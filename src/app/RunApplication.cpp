#include "app/RunApplication.h"

#include <cstdlib>

#include <wx/app.h>
#include <wx/init.h>

int RunApplication(wxAppConsole* app, char** argv, const int& startResult)
{
	wxAppConsole::SetInstance(app);
	int ownName = 1; // the options are none of the toolkit's business
	if (!wxEntryStart(ownName, argv)) {
		return EXIT_FAILURE;
	}
	int result = EXIT_FAILURE;
	if (app->CallOnInit()) {
		result = app->OnRun();
		app->OnExit();
	} else {
		result = startResult;
	}
	wxEntryCleanup();
	return result;
}
