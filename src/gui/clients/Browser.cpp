#include "gui/clients/Browser.h"

#include <wx/cmdline.h>
#include <wx/intl.h>
#include <wx/utils.h>

#include "app/ChildProcess.h"
#include "app/Version.h"
#include "libs/common/Log.h"
#include "libs/common/Placeholders.h"
#include "libs/common/StringFunctions.h"
#include "prefs/Preferences.h"

wxString GenWebSearchUrl(const wxString& text)
{
	return wxString(PROJECT_HOMEPAGE) + "/search?name=" + EscapeURL(text);
}

std::vector<wxString> GetBrowserCommand(const wxString& command, const wxString& url)
{
	std::vector<wxString> arguments;
	for (const wxString& argument : wxCmdLineParser::ConvertStringToArgs(command, wxCMD_LINE_SPLIT_UNIX)) {
		arguments.push_back(FillIn(argument, {{"%s", url}}));
	}
	if (!command.Contains("%s")) {
		arguments.push_back(url);
	}
	return arguments;
}

void LaunchUrl(const wxString& url)
{
	if (!url.StartsWith("http://") && !url.StartsWith("https://")) {
		return;
	}
	wxString address = url;
	address.Replace("|", "%7C");
	const wxString& command = CPreferences::CustomBrowserString;
	if (command.empty()) {
		wxLaunchDefaultBrowser(address);
	} else if (StartChild(GetBrowserCommand(command, address),
	               std::make_unique<CTerminationProcess>(command)) != 0) {
		AddLogLine(_("Launch Command: ") + command);
	} else {
		AddLogLine(_("Unable to launch browser. Please set correct browser executable path in Preferences."),
		    LOG_CRITICAL);
	}
}
