/*
 * Runs a user's command when one of four events happens. The table behind Events() holds a command
 * for the daemon and one for the graphical program in each row, and the getters hand out pointers
 * into it, so what is written through them counts from the next event on. ProcessEvent collects
 * the placeholder values; Execute picks the command, splits it, fills it in and starts it.
 */
#include "app/UserEvents.h"

#include <array>
#include <vector>

#include <wx/cmdline.h>
#include <wx/intl.h>

#include "app/ChildProcess.h"
#include "data/SizeText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/Placeholders.h"

namespace {

struct Command {
	bool enabled = false;
	wxString text;
};

struct Event {
	wxString key;
	wxString displayName;
	Command core;
	Command gui;
};

// The enumerators of CUserEvents::EventType are the indexes, so the rows must keep their order. As
// a local static, the table is built at first use.
std::array<Event, 4>& Events()
{
	static std::array<Event, 4> events{{
	    {"DownloadCompleted", "Download completed", {}, {}},
	    {"NewChatSession", "New chat session started", {}, {}},
	    {"OutOfDiskSpace", "Out of space", {}, {}},
	    {"ErrorOnCompletion", "Error on completion", {}, {}},
	}};
	return events;
}

Event& GetEvent(unsigned event)
{
	// An index of 4 or more gets the first row, so the reference is valid in any case.
	wxCHECK_MSG(event < Events().size(), Events().front(), "CheckIndex(event)");
	return Events()[event];
}

bool g_useGUICommands = false;

/// Names that strangers choose. The user's command may hand them to a program that reads quotes.
wxString WithoutQuotes(wxString name)
{
	name.Replace("\"", "");
	return name;
}

void Execute(const Event& event, const Placeholders& values)
{
	const Command& command = g_useGUICommands ? event.gui : event.core;
	if (!command.enabled) {
		return;
	}
	// Split before the values go in, so spaces in a file name aren't taken for separators here.
	const wxArrayString words = wxCmdLineParser::ConvertStringToArgs(command.text, wxCMD_LINE_SPLIT_UNIX);
	const std::vector<wxString> arguments = FillInCommand({words.begin(), words.end()}, values);
	if (arguments.empty()) {
		return;
	}
	// For messages alone: joined without quoting, it no longer shows where an argument ends.
	wxString shown;
	for (const wxString& argument : arguments) {
		shown += (shown.empty() ? "" : " ") + argument;
	}
	if (StartChild(arguments, std::make_unique<CTerminationProcess>(shown)) == 0) {
		AddLogLine(CFormat(_("Failed to execute command `%s' on `%s' event.")) % shown % event.displayName,
		    LOG_CRITICAL);
	}
}

} // namespace

unsigned CUserEvents::GetCount()
{
	return static_cast<unsigned>(Events().size());
}

const wxString& CUserEvents::GetKey(unsigned event)
{
	return GetEvent(event).key;
}

const wxString& CUserEvents::GetDisplayName(unsigned event)
{
	return GetEvent(event).displayName;
}

bool* CUserEvents::GetCoreEnableVar(unsigned event)
{
	return &GetEvent(event).core.enabled;
}

wxString* CUserEvents::GetCoreCommandVar(unsigned event)
{
	return &GetEvent(event).core.text;
}

bool* CUserEvents::GetGUIEnableVar(unsigned event)
{
	return &GetEvent(event).gui.enabled;
}

wxString* CUserEvents::GetGUICommandVar(unsigned event)
{
	return &GetEvent(event).gui.text;
}

void CUserEvents::UseGUICommands()
{
	g_useGUICommands = true;
}

void CUserEvents::ProcessEvent(EventType event, const File& file)
{
	Placeholders values{{"%FILE", file.fullName.GetRaw()}};
	// Other events with a file get by with %FILE.
	if (event == DownloadCompleted) {
		values.emplace_back("%NAME", WithoutQuotes(file.name.GetRaw()));
		values.emplace_back("%HASH", file.hash.Encode());
		values.emplace_back("%SIZE", CFormat("%u") % file.size);
		values.emplace_back("%DLACTIVETIME", FormatDuration(file.activeSeconds));
	}
	Execute(GetEvent(event), values);
}

void CUserEvents::ProcessEvent(EventType event, const wxString& text)
{
	if (event == NewChatSession) {
		Execute(GetEvent(event), {{"%SENDER", WithoutQuotes(text)}});
	} else {
		Execute(GetEvent(event), {{"%PARTITION", text}});
	}
}
