/*
 * Checks how the user's player command becomes a list of arguments, and which programs of such a
 * list are missing. No program is started here.
 */
#include "gui/transfers/Preview.h"

#include <gtest/gtest.h>

TEST(Preview, AFileIsOneArgumentWhateverItsName)
{
	// The path has quotes, spaces and something like an option, and the name starts with a dash.
	// Pasted into a command as they are, they would become further arguments or options.
	const PreviewedFile file{.path = "/t/x\" --evil \"$file.avi", .name = "-x.avi"};
	using Arguments = std::vector<wxString>;
	// A name on its own gets "./" before its dash, which "--title=" makes needless. A command
	// within quotes is read by a shell, so it gets the file through the environment.
	for (const auto& [command, arguments] : std::vector<std::pair<const char*, Arguments>>{
	         {"vlc", {"vlc", file.path}},
	         {"vlc \"$file\"", {"vlc", file.path}},
	         {"p --title=%PARTNAME %PARTFILE", {"p", "--title=-x.avi", file.path}},
	         {"p %PARTNAME", {"p", "./-x.avi"}},
	         {"sh -c 'p \"$file\"'",
	             {"env", "PARTFILE=" + file.path, "PARTNAME=-x.avi", "sh", "-c", "p \"\"\"$PARTFILE\"\"\""}},
	         {"finish.sh -c $file", {"finish.sh", "-c", file.path}},
	         {"xterm -e 'p -x $file'",
	             {"env", "PARTFILE=" + file.path, "PARTNAME=-x.avi", "xterm", "-e", "p -x \"$PARTFILE\""}},
	         {"xterm -e p $file", {"xterm", "-e", "p", file.path}},
	     }) {
		EXPECT_EQ(GetPreviewCommand(command, file), arguments) << command;
	}
}

TEST(Preview, AMissingPlayerIsFoundBeforeItsTerminalOpens)
{
	using Programs = std::vector<wxString>;
	// What follows -e counts as a program only after a terminal such as xterm, not after "true". A
	// terminal with nothing behind -e is checked alone.
	for (const auto& [arguments, missing] : std::vector<std::pair<Programs, Programs>>{
	         {{"true", "-e", "no-player"}, {}},
	         {{"no-player", "film.avi"}, {"no-player"}},
	         {{"/nowhere/xterm", "-iconic", "-e", "true"}, {"/nowhere/xterm"}},
	         {{"/nowhere/xterm", "-e", "no-player"}, {"/nowhere/xterm", "no-player"}},
	         {{"/nowhere/xterm", "-e"}, {"/nowhere/xterm"}},
	     }) {
		EXPECT_EQ(FindMissingPrograms(arguments), missing);
	}
}
