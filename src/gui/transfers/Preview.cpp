/*
 * Turns the user's player command into a list of words, puts a network barrier before it and finds
 * the programs it lacks. The command is split before path and name are filled in, so spaces or
 * quotes in a file name can't change the arguments.
 */
#include "gui/transfers/Preview.h"

#include <algorithm>
#include <cstdlib>

#include <wx/cmdline.h>

#include "libs/common/PathText.h"
#include "libs/common/Placeholders.h"
#include "libs/platform/Program.h"

namespace {

constexpr const char* PATH = "%PARTFILE";
constexpr const char* NAME = "%PARTNAME";

} // namespace

std::vector<wxString> GetPreviewCommand(const wxString& command, const PreviewedFile& file)
{
	wxString text = command;
	text.Replace("$file", PATH);
	std::vector<wxString> arguments;
	for (const wxString& argument : wxCmdLineParser::ConvertStringToArgs(text, wxCMD_LINE_SPLIT_UNIX)) {
		arguments.push_back(argument);
	}
	if (!text.Contains(PATH) && !text.Contains(NAME)) {
		arguments.emplace_back(PATH);
	}
	return FillInCommand(arguments, {{PATH, file.path}, {NAME, file.name}});
}

std::optional<std::vector<wxString>> WithoutNetwork(const std::vector<wxString>& command)
{
	const char* screen = std::getenv("DISPLAY");
	// With ":0" the screen is local and the work goes on. With "desk:0" the player needs the
	// network to draw its window, so it can't be shut off.
	if (screen != nullptr && *screen != ':' && *screen != '\0') { // that of another machine
		return std::nullopt;
	}
	std::vector<wxString> all;
	for (const std::string& word : platform::FindNetworkBarrier()) {
		all.push_back(wxString::FromUTF8(word));
	}
	if (all.empty()) {
		return std::nullopt;
	}
	all.insert(all.end(), command.begin(), command.end());
	return all;
}

std::vector<wxString> FindMissingPrograms(const std::vector<wxString>& arguments)
{
	std::vector<wxString> missing;
	const auto look = [&](const wxString& program) {
		if (!platform::FindProgram(ToNativePath(program))) {
			missing.push_back(program);
		}
	};
	if (arguments.empty()) {
		return missing;
	}
	look(arguments.front());
	const auto option = std::ranges::find(arguments, "-e");
	// Without "-e" the distance is 0, and with "-e" as the last word it is 1; in both cases there
	// is no following program to look at.
	if (arguments.front().AfterLast('/') == "xterm" && arguments.end() - option > 1) {
		look(*(option + 1));
	}
	return missing;
}
