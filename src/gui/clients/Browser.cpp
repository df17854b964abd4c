/*
 * Opens web pages outside the program. LaunchUrl drops what isn't http or https and then goes one
 * of two ways: without a command in the preferences it asks for consent and hands the page to the
 * system's default browser; otherwise GetBrowserCommand makes an argument list of the command and
 * StartChild runs it.
 */
#include "gui/clients/Browser.h"

#include <wx/cmdline.h>
#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/utils.h>

#include "app/ChildProcess.h"
#include "app/Version.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/Placeholders.h"
#include "libs/common/StringFunctions.h"
#include "prefs/Preferences.h"

namespace {

/// The everyday browser asks the provider for names inside I2P, and sends him what is behind them, unless its
/// user has set it up. Once he has agreed, he isn't asked again before the next start.
bool MayUseEverydayBrowser(const wxString& address)
{
	static bool hasAgreed = false;
	if (!hasAgreed) {
		const wxString question =
		    CFormat(
		        _("Open this page in your everyday browser?\n\n%s\n\nIt lies inside I2P. The browser finds "
		          "it only through the HTTP proxy of your I2P router, by default 127.0.0.1:4444. Without "
		          "this proxy your Internet provider learns that you use Orvex, and may see what you look "
		          "for.\n\nYou can choose a browser for Orvex in the preferences.")) %
		    address;
		// Only a yes is remembered; after a no, the next page brings the question again.
		hasAgreed = wxMessageBox(question, _("Open a page inside I2P"),
		                wxYES_NO | wxNO_DEFAULT | wxICON_QUESTION) == wxYES;
	}
	return hasAgreed;
}

} // namespace

wxString GenWebSearchUrl(const wxString& text)
{
	return wxString(PROJECT_HOMEPAGE) + "/search?name=" + EscapeURL(text);
}

std::vector<wxString> GetBrowserCommand(const wxString& command, const wxString& url)
{
	std::vector<wxString> arguments;
	// The command is split before the address goes in, so spaces or quotes in the address can't
	// make further arguments: "browser -t %s" gives three, whatever the address holds.
	for (const wxString& argument : wxCmdLineParser::ConvertStringToArgs(command, wxCMD_LINE_SPLIT_UNIX)) {
		arguments.push_back(FillIn(argument, {{"%s", url}}));
	}
	// Looks at the command itself and not at the filled arguments, where "%s" is already replaced.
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
		if (MayUseEverydayBrowser(address)) {
			wxLaunchDefaultBrowser(address);
		}
	} else if (StartChild(GetBrowserCommand(command, address),
	               std::make_unique<CTerminationProcess>(command)) != 0) {
		AddLogLine(_("Launch Command: ") + command);
	} else {
		AddLogLine(_("Unable to launch browser. Please set correct browser executable path in Preferences."),
		    LOG_CRITICAL);
	}
}
