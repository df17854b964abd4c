/*
 * Turns the raw arguments into a CommandLine and can blank the links in them afterwards.
 * ReadCommandLine decodes argv, picks the option table of the daemon or of the graphical program,
 * and lets the toolkit's parser do the matching. Mistakes, help and version are answered on the
 * spot and leave an exitCode; otherwise the fields are filled. HideLinks decodes argv in the same
 * way, so that it finds again the texts that were returned as links.
 */
#include "app/CommandLine.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <span>
#include <string_view>

#include <wx/app.h>
#include <wx/cmdline.h>
#include <wx/msgout.h>
#include <wx/utils.h>

#include "app/Version.h"
#include "libs/common/Format.h"

namespace {

constexpr wxCmdLineEntryDesc Switch(const char* shortName, const char* longName, const char* description)
{
	return {wxCMD_LINE_SWITCH, shortName, longName, description, wxCMD_LINE_VAL_NONE, 0};
}

constexpr wxCmdLineEntryDesc Option(const char* shortName, const char* longName, const char* description,
    wxCmdLineParamType type = wxCMD_LINE_VAL_STRING)
{
	return {wxCMD_LINE_OPTION, shortName, longName, description, type, 0};
}

constexpr wxCmdLineEntryDesc VERSION = Switch("v", "version", "Displays the current version number.");
constexpr wxCmdLineEntryDesc HELP = Switch("h", "help", "Displays this information.");
constexpr wxCmdLineEntryDesc CONFIG_DIR = Option("c", "config-dir", "read config from <dir> instead of home");
constexpr wxCmdLineEntryDesc LOG_STDOUT = Switch("o", "log-stdout", "Print log messages to stdout.");
constexpr wxCmdLineEntryDesc RESET_CONFIG = Switch("r", "reset-config", "Resets config to default values.");
constexpr wxCmdLineEntryDesc CATEGORY =
    Option("t", "category", "Set category for passed ED2K links.", wxCMD_LINE_VAL_NUMBER);
// Optional and multiple: none, one or many links may follow, and they come back as parameters, not
// as options.
constexpr wxCmdLineEntryDesc LINKS{wxCMD_LINE_PARAM, nullptr, nullptr, "ED2K link", wxCMD_LINE_VAL_STRING,
    wxCMD_LINE_PARAM_OPTIONAL | wxCMD_LINE_PARAM_MULTIPLE};
// The parser knows the length of a table only by this entry, so it has to be the last in both.
constexpr wxCmdLineEntryDesc END{wxCMD_LINE_NONE, nullptr, nullptr, nullptr, wxCMD_LINE_VAL_NONE, 0};

constexpr wxCmdLineEntryDesc DAEMON_OPTIONS[] = {
    VERSION,
    HELP,
    CONFIG_DIR,
    Switch("f", "full-daemon", "Fork to background."),
    Option("p", "pid-file", "After fork, create a pid-file in the given fullname file."),
    Switch("e", "ec-config", "Configure EC (External Connections)."),
    Switch("n", "own-window", "Let your own orvexgui in, also without a password."),
    LOG_STDOUT,
    RESET_CONFIG,
    Option("w", "use-tarvoweb", "Specify location of tarvoweb binary."),
    CATEGORY,
    LINKS,
    END,
};

// geometry and title are short names in spite of their length, so they take a single dash:
// -geometry 800x600.
constexpr wxCmdLineEntryDesc GUI_OPTIONS[] = {
    VERSION,
    HELP,
    CONFIG_DIR,
    Option("geometry", nullptr,
        "Sets the geometry of the app.\n"
        "\t<str> uses the same format as standard X11 apps:\n"
        "\t[=][<width>{xX}<height>][{+-}<xoffset>{+-}<yoffset>]"),
    Option("title", nullptr, "Stands in the title of the window, too: whose it is, for example."),
    LOG_STDOUT,
    RESET_CONFIG,
    Switch("s", "skip", "Skip connection dialog."),
    Switch("d", "own-daemon", "Log in to your own daemon on this machine."),
    CATEGORY,
    LINKS,
    END,
};

/// The arguments with every byte kept, also in file names that are not UTF-8.
std::vector<wxString> Decode(int argc, const char* const* argv)
{
	std::vector<wxString> arguments;
	for (const char* argument : std::span(argv, static_cast<std::size_t>(argc))) {
		arguments.emplace_back(argument, *wxConvFileName);
	}
	return arguments;
}

// Tells an absent option from one with an empty value; callers that need no such difference add
// value_or.
std::optional<wxString> ValueOf(const wxCmdLineParser& parser, const char* option)
{
	wxString value;
	return parser.Found(option, &value) ? std::optional(value) : std::nullopt;
}

bool ReadCategory(const wxCmdLineParser& parser, unsigned& category)
{
	long value = 0;
	// Without the option value stays 0, which is category 0. -1 and 2147483648 print the usage and
	// fail, while 2147483647 passes.
	if (parser.Found("t", &value) && (value < 0 || value > std::numeric_limits<int>::max())) {
		parser.Usage();
		return false;
	}
	category = static_cast<unsigned>(value);
	return true;
}

/// What the parser and the version text need of the toolkit, also when it has not started yet.
class Toolkit {
public:
	Toolkit() : m_app(wxTheApp == nullptr ? std::make_unique<wxAppConsole>() : nullptr) {}
	~Toolkit() { wxMessageOutput::Set(m_previous); }
	Toolkit(const Toolkit&) = delete;
	Toolkit& operator=(const Toolkit&) = delete;

private:
	// The order of the members counts: m_previous is set last, because it installs m_output. The
	// destructor puts the former output back before m_output is destroyed.
	std::unique_ptr<wxAppConsole> m_app;
	wxMessageOutputStderr m_output;
	wxMessageOutput* m_previous = wxMessageOutput::Set(&m_output);
};

void Print(const wxString& text)
{
	std::fputs(text.utf8_string().c_str(), stdout);
}

} // namespace

CommandLine ReadCommandLine(int argc, const char* const* argv, const ProgramNames& names)
{
	// First, so that it outlives the parser.
	const Toolkit toolkit;
	const bool isDaemon = std::string_view(names.appName) == DAEMON_NAMES.appName;
	std::vector<wxString> arguments = Decode(argc, argv);
	std::vector<wxChar*> pointers;
	pointers.reserve(arguments.size());
	for (wxString& argument : arguments) {
		// Each pointer refers to text inside arguments, which must not change until the parser has
		// been built.
		pointers.push_back(const_cast<wxChar*>(static_cast<const wxChar*>(argument.wc_str())));
	}
	wxCmdLineParser parser(isDaemon ? DAEMON_OPTIONS : GUI_OPTIONS, argc, pointers.data());

	CommandLine result;
	// The help switch has no flag that would make Parse answer it, so it counts as an ordinary one
	// here and any result but 0 is a mistake.
	if (parser.Parse() != 0 || !ReadCategory(parser, result.category)) {
		result.exitCode = EXIT_FAILURE;
		return result;
	}
	if (parser.Found("h")) {
		Print(parser.GetUsageString());
		result.exitCode = EXIT_SUCCESS;
		return result;
	}
	if (parser.Found("v")) {
		// Only the first word: "Linux 6.1 x86_64" becomes "Linux".
		const wxString system = wxGetOsDescription().BeforeFirst(' ');
		Print(CFormat("%s (OS: %s)\n") % GetFullVersion(names) % (system.empty() ? "Unknown" : system));
		result.exitCode = EXIT_SUCCESS;
		return result;
	}
	result.configDir = ValueOf(parser, "c").value_or("");
	result.logStdout = parser.Found("o");
	result.resetConfig = parser.Found("r");
	for (std::size_t i = 0; i < parser.GetParamCount(); ++i) {
		result.links.push_back(parser.GetParam(i));
	}
	// Only names from the chosen table may be asked for; the parser asserts on others.
	if (isDaemon) {
		result.daemonFork = parser.Found("f");
		result.ecConfig = parser.Found("e");
		result.ownWindow = parser.Found("n");
		result.pidFile = ValueOf(parser, "p").value_or("");
		result.webServerPath = ValueOf(parser, "w");
	} else {
		result.geometry = ValueOf(parser, "geometry");
		result.title = ValueOf(parser, "title").value_or("");
		result.skipConnectionDialog = parser.Found("s");
		result.ownDaemon = parser.Found("d");
	}
	return result;
}

void HideLinks(int argc, char** argv, const std::vector<wxString>& links)
{
	const std::vector<wxString> arguments = Decode(argc, argv);
	for (std::size_t i = 0; i < arguments.size(); ++i) {
		// Compares the text alone, so an option's value that equals a link is blanked, too. The
		// length stays: an argument of 40 bytes becomes 40 blanks.
		if (std::ranges::find(links, arguments[i]) != links.end()) {
			std::memset(argv[i], ' ', std::strlen(argv[i]));
		}
	}
}

wxString GetFullVersion(const ProgramNames& names)
{
	return wxString(names.appName) + " " + GetFullVersionString();
}
