/*
 * Checks how the command of a user event is filled in and run, by letting it start small shell
 * scripts. ArgumentPrinter makes a script that writes the arguments it got into a file; the test
 * runs the event loop until that file exists and compares it. Failures to start are read from the
 * captured log instead. The commands are global settings, so each test sets its own before the
 * event.
 */
#include <gtest/gtest.h>

#include "app/UserEvents.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"
#include "support/TempDir.h"

namespace {

/// Makes a program that writes its arguments into a file, one a line, and an end mark.
std::string ArgumentPrinter(const TempDir& dir)
{
	const std::string program = dir.File("print");
	// The output is written under another name and then moved, so whoever sees the file finds it
	// complete, down to the end mark.
	WriteWholeFile(program,
	    "#!/bin/sh\nout=$1\nshift\nprintf '%s\\n' \"$@\" END > \"$out.new\"\nmv \"$out.new\" \"$out\"\n");
	std::filesystem::permissions(program, std::filesystem::perms::owner_all);
	return program;
}

void SetCommand(CUserEvents::EventType event, const std::string& command)
{
	*CUserEvents::GetCoreEnableVar(event) = true;
	*CUserEvents::GetCoreCommandVar(event) = wxString::FromUTF8(command);
}

} // namespace

TEST(UserEvents, AFileNameArrivesAsOneUnchangedArgument)
{
	const TempDir dir;
	const std::string out = dir.File("out");
	EventLoop loop;
	const CapturedLog log;
	SetCommand(CUserEvents::DownloadCompleted,
	    ArgumentPrinter(dir) + " '" + out + "' %FILE '<%NAME>' %HASH %SIZE \"%DLACTIVETIME\" %PARTITION");

	CUserEvents::File file;
	const std::string name = "it's \"a\" $(touch x) \\ b\" ; %HASH é \xE9";
	file.fullName = CPath(wxString(("/in/" + name).c_str(), *wxConvFileName));
	file.name = CPath(wxString(name.c_str(), *wxConvFileName));
	file.size = 12'345'678'901;
	file.activeSeconds = 59;
	CUserEvents::ProcessEvent(CUserEvents::DownloadCompleted, file);

	ASSERT_TRUE(loop.RunUntil([&] { return std::filesystem::exists(out); }));
	// %FILE keeps the double quotes of the name while %NAME comes without them. The %HASH inside
	// the name is not replaced in turn, and %PARTITION stays as it is, since this event has no
	// such value.
	EXPECT_EQ(ReadWholeFile(out), "/in/" + name + "\n<it's a $(touch x) \\ b ; %HASH é \xE9>\n" +
	                                  std::string(32, '0') + "\n12345678901\n59 secs\n%PARTITION\nEND\n");
	EXPECT_TRUE(loop.RunUntil([&] { return log.Contains("has finished with status code '0'."); }));
}

TEST(UserEvents, AFileNameIsNoCommandForAShell)
{
	const TempDir dir;
	const std::string out = dir.File("out");
	EventLoop loop;
	// Like the real ssh, it drops the host, joins the other arguments with spaces and lets a shell
	// read the result, so quotes around a single argument don't survive.
	WriteWholeFile(dir.File("ssh"), "#!/bin/sh\nshift\nexec sh -c \"$*\"\n");
	std::filesystem::permissions(dir.File("ssh"), std::filesystem::perms::owner_all);
	for (const auto& [shell, script] : std::vector<std::pair<std::string, std::string>>{
	         {"sh -ec", "%NAME"},
	         {"sh -ec", "'%NAME'"},
	         {"sh -ec", "\\\"%NAME\\\""},
	         {"sh -ce", "%NAME"},
	         {"bash --norc -c -e --", "%NAME"},
	         {"bash -o errexit -c", "%NAME"},
	         {"bash +x -c +x", "%NAME"},
	         {"sh -c", R"x(\"$(printf %s %NAME)\")x"},
	         {"sh -c", R"x(\"$(printf %s '%NAME')\")x"},
	         {"sh -c", R"x(\"$(printf %s \"$(printf %s \"%NAME\")\")\")x"},
	         {"sh -c", R"x(\"`printf %s %NAME`\")x"},
	         {dir.File("ssh") + " host", "%NAME"},
	         {dir.File("ssh") + " host", "'%NAME'"},
	         {dir.File("ssh") + " host", "\\\"%NAME\\\""},
	     }) {
		// The script is one argument in double quotes, so an escaped quote in the table reaches
		// the inner shell as a plain one.
		SetCommand(CUserEvents::DownloadCompleted,
		    shell + " \"" + ArgumentPrinter(dir) + " " + out + " " + script + "\"");
		CUserEvents::File file;
		// The two spaces before the z would become one if the shell split the name into words.
		file.name = CPath("it's $(touch x) `touch y`; touch  z");
		CUserEvents::ProcessEvent(CUserEvents::DownloadCompleted, file);
		ASSERT_TRUE(loop.RunUntil([&] { return std::filesystem::exists(out); }));
		EXPECT_EQ(ReadWholeFile(out), "it's $(touch x) `touch y`; touch  z\nEND\n") << shell << script;
		// Otherwise the next round would find this file at once and compare the old output.
		std::filesystem::remove(out);
	}
}

TEST(UserEvents, AFileNameStaysAsItIsWhereNoShellReadsIt)
{
	const TempDir dir;
	const std::string out = dir.File("out");
	EventLoop loop;
	WriteWholeFile(dir.File("rsync"), "#!/bin/sh\nshift 2\nexec \"$@\"\n");
	std::filesystem::permissions(dir.File("rsync"), std::filesystem::perms::owner_all);
	// With rsync the word ssh is just the value of an option, and after "sh" the -c follows the
	// script's name and so belongs to the script. Quoting for a shell would show up in the output
	// in both cases.
	for (const std::string& program : {dir.File("rsync") + " -e ssh ", std::string("sh ")}) {
		SetCommand(CUserEvents::DownloadCompleted, program + ArgumentPrinter(dir) + " " + out + " -c %FILE");
		CUserEvents::File file;
		file.fullName = CPath("/in/a film");
		CUserEvents::ProcessEvent(CUserEvents::DownloadCompleted, file);
		ASSERT_TRUE(loop.RunUntil([&] { return std::filesystem::exists(out); }));
		EXPECT_EQ(ReadWholeFile(out), "-c\n/in/a film\nEND\n") << program;
		std::filesystem::remove(out);
	}
}

TEST(UserEvents, AFileThatIsCalledLikeAShellChangesNoOtherArgument)
{
	const TempDir dir;
	const std::string out = dir.File("out");
	EventLoop loop;
	// Once filled in, the arguments read like "sh -c '<sh>'". Whether a shell is at work must be
	// decided by the command as the user wrote it, else the last argument would get extra quotes.
	SetCommand(CUserEvents::DownloadCompleted, ArgumentPrinter(dir) + " '" + out + "' %NAME -c '<%NAME>'");
	for (const std::string name : {"ssh", "sh"}) {
		CUserEvents::File file;
		file.name = CPath(name);
		CUserEvents::ProcessEvent(CUserEvents::DownloadCompleted, file);
		ASSERT_TRUE(loop.RunUntil([&] { return std::filesystem::exists(out); }));
		EXPECT_EQ(ReadWholeFile(out), name + "\n-c\n<" + name + ">\nEND\n");
		std::filesystem::remove(out);
	}
}

TEST(UserEvents, AMissingProgramIsReported)
{
	const CapturedLog log;
	SetCommand(CUserEvents::OutOfDiskSpace, "/nowhere/program '%PARTITION'");
	// No event loop runs here, so the failure has to be in the log when ProcessEvent returns.
	CUserEvents::ProcessEvent(CUserEvents::OutOfDiskSpace, "Temporary partition");
	EXPECT_EQ(log.Lines(),
	    std::vector<std::string>{
	        "Failed to execute command `/nowhere/program Temporary partition' on `Out of space' event."});
}

TEST(UserEvents, NothingRunsWhenDisabledOrEmpty)
{
	const CapturedLog log;
	SetCommand(CUserEvents::NewChatSession, "  ");
	CUserEvents::ProcessEvent(CUserEvents::NewChatSession, "somebody");
	// This program doesn't exist, so an attempt to run it would leave a line in the log.
	SetCommand(CUserEvents::NewChatSession, "/nowhere/program");
	*CUserEvents::GetCoreEnableVar(CUserEvents::NewChatSession) = false;
	CUserEvents::ProcessEvent(CUserEvents::NewChatSession, "somebody");
	EXPECT_EQ(log.Lines(), std::vector<std::string>{});
}
