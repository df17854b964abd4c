/*
 * Checks how links get from one process to another through files in a shared configuration
 * directory. AddLines appends to ED2KLinks; AddLinksFromFile takes the waiting lines over into a
 * second file named by ProgramNames, hands them to the functions of its Receiver and removes the
 * file when it is done. TakeInstanceLock builds on that: the first program gets the lock and no
 * exit code, a later one passes its links on and gets the code to end with. Several handover
 * objects on one directory play the separate processes, and a new object plays a restart after a
 * kill.
 */
#include <atomic>
#include <filesystem>
#include <set>
#include <thread>

#include <gtest/gtest.h>

#include "app/InstanceLock.h"
#include "app/LinkHandover.h"
#include "libs/platform/LockFile.h"
#include "support/CapturedLog.h"
#include "support/TempDir.h"

namespace {

/// A running program with its configuration directory.
struct Program {
	// The handover is built from configDir, and that from dir, so the members have to stay
	// declared in this order.
	explicit Program(const ProgramNames& names = DAEMON_NAMES) : handover(configDir, names) {}

	TempDir dir;
	wxString configDir = dir.Path().string() + "/";
	CLinkHandover handover;
	std::vector<std::string> received;
	int linesPerCall = 100;

	void Read()
	{
		// Each call makes a new counter from linesPerCall, so the limit holds for one Read and not
		// for the life of the program.
		handover.AddLinksFromFile({.addLink =
		                               [this](const wxString& link, uint8_t category) {
			                               received.push_back(
			                                   link.utf8_string() + " " + std::to_string(category));
		                               },
		    .raiseWindow = [this] { received.emplace_back("raise"); },
		    .hasTime = [left = linesPerCall]() mutable { return left-- > 0; }});
	}
};

using Lines = std::vector<std::string>;

} // namespace

TEST(LinkHandover, WaitingLinesAreHandedOnOnce)
{
	Program program;
	// No file exists yet, which has to pass without effect.
	program.Read();
	// The category is kept in 8 bits, so 300 becomes 300 - 256 = 44. The x is no number and stays
	// in the link. The last line lacks its newline, yet the lines added next must not be joined to
	// it.
	WriteWholeFile(program.dir.File("ED2KLinks"), "  |one|/:300 \r\n\n|two|/:x");
	EXPECT_TRUE(program.handover.AddLines({"RAISE_DIALOG", wxString::FromUTF8("|жизнь|/")}));
	program.Read();
	program.Read();
	EXPECT_EQ(program.received, (Lines{"|one|/ 44", "|two|/:x 0", "raise", "|жизнь|/ 0"}));
	EXPECT_FALSE(std::filesystem::exists(program.dir.File("ED2KLinks")));
	EXPECT_FALSE(std::filesystem::exists(program.dir.File("ED2KLinks_read")));
}

TEST(LinkHandover, ManyWritersAtOnceLoseNothing)
{
	Program program;
	// Set to the full count before a thread starts, or the loop below could end while writers are
	// still to come.
	std::atomic<unsigned> running{50};
	std::vector<std::jthread> writers;
	for (int i = 0; i < 50; ++i) {
		writers.emplace_back([&, i] {
			EXPECT_TRUE(CLinkHandover(program.configDir).AddLines({wxString::Format("link%d", i)}));
			--running;
		});
	}
	while (running != 0) {
		program.Read();
	}
	// The last writer may have finished after the last Read in the loop began.
	program.Read();
	// 50 different lines mean that none was lost, and 50 in all that none came twice.
	EXPECT_EQ(std::set(program.received.begin(), program.received.end()).size(), 50);
	EXPECT_EQ(program.received.size(), 50);
}

TEST(LinkHandover, AWriterWhoStandsStillHoldsNobodyUp)
{
	Program program;
	WriteWholeFile(program.dir.File("ED2KLinks"), "|one|/");
	platform::LockFile writer;
	// Lock returns an error, so false means that the lock was obtained.
	ASSERT_FALSE(writer.Lock(program.dir.File("ED2KLinks_lock")));
	// Read has to give up at once. This same thread unlocks the file later, so waiting for the
	// lock would never end.
	program.Read();
	EXPECT_TRUE(program.received.empty());
	writer.Unlock();
	program.Read();
	EXPECT_EQ(program.received, (Lines{"|one|/ 0"}));
}

TEST(LinkHandover, WhatTheReceiverHasNoTimeForComesLaterAndOutlivesAKill)
{
	Program program;
	WriteWholeFile(program.dir.File("ED2KLinks"), "a\nb\nc\n");
	program.linesPerCall = 2;
	program.Read();
	EXPECT_EQ(program.received, (Lines{"a 0", "b 0"}));
	// The c is still in the file of taken lines, while d goes into a new ED2KLinks.
	EXPECT_TRUE(program.handover.AddLines({"d"}));

	Program next;
	// The copied directory is what a program killed at this moment would leave behind.
	std::filesystem::copy(program.dir.Path(), next.dir.Path());
	next.Read();
	// The taken lines stay on disk until the last one is handed on, so after a kill a and b come
	// again: rather twice than never.
	EXPECT_EQ(next.received, (Lines{"a 0", "b 0", "c 0", "d 0"}));
	// The living program remembers how far it got and goes on with c. The two lines it has time
	// for cover d as well.
	program.Read();
	EXPECT_EQ(program.received, (Lines{"a 0", "b 0", "c 0", "d 0"}));
	EXPECT_FALSE(std::filesystem::exists(program.dir.File("ED2KLinks_read")));
}

TEST(LinkHandover, WhatAKilledProgramWasReadingIsReadAgain)
{
	Program program;
	WriteWholeFile(program.dir.File("ED2KLinks_read"), "old\n");
	WriteWholeFile(program.dir.File("ED2KLinks"), "new\n");
	// Lines taken earlier come before those that are still waiting.
	program.Read();
	EXPECT_EQ(program.received, (Lines{"old 0", "new 0"}));
}

TEST(LinkHandover, WhatAProgramHasNoUseForStaysForTheOtherOne)
{
	const Program window;
	CLinkHandover handover(window.configDir);
	std::string received;
	// A receiver without one of the functions has no use for such lines. This one lacks
	// raiseWindow, the next one lacks addLink.
	const CLinkHandover::Receiver daemon{
	    .addLink = [&](const wxString& link, uint8_t) { received += "link " + link.utf8_string() + ", "; }};
	const CLinkHandover::Receiver login{.raiseWindow = [&] { received += "raised, "; }};
	EXPECT_TRUE(handover.AddLines({"RAISE_DIALOG", "one"}));
	handover.AddLinksFromFile(daemon);
	// The second call shows that the line left for the other program neither blocks the daemon nor
	// brings its own link back.
	handover.AddLinksFromFile(daemon);
	EXPECT_EQ(received, "link one, ");
	EXPECT_TRUE(handover.AddLines({"two"}));
	CLinkHandover(window.configDir).AddLinksFromFile(login);
	EXPECT_EQ(received, "link one, raised, ");
	handover.AddLinksFromFile(daemon);
	EXPECT_EQ(received, "link one, raised, link two, ");
	EXPECT_FALSE(std::filesystem::exists(window.dir.File("ED2KLinks")));
}

TEST(LinkHandover, WhatAKilledWindowHadTakenWaitsUntilItsUserHasLoggedInAgain)
{
	Program window(GUI_NAMES);
	WriteWholeFile(window.dir.File(GUI_NAMES.takenLinksFile), "old\n");
	EXPECT_TRUE(window.handover.AddLines({"RAISE_DIALOG"}));
	std::string received;
	// Before the login there is no addLink. The old link has to wait in its file, but must not
	// hold up the request to raise the window.
	window.handover.AddLinksFromFile({.raiseWindow = [&] { received += "raised"; }});
	EXPECT_EQ(received, "raised");
	window.Read();
	EXPECT_EQ(window.received, Lines{"old 0"});
}

TEST(LinkHandover, NeitherProgramCostsTheOtherWhatItHasTaken)
{
	Program daemon;
	daemon.linesPerCall = 1;
	EXPECT_TRUE(daemon.handover.AddLines({"a", "b"}));
	daemon.Read();
	// The b now waits in the daemon's own file of taken lines.
	EXPECT_EQ(daemon.received, Lines{"a 0"});
	EXPECT_TRUE(daemon.handover.AddLines({"c"}));
	std::string received;
	// The other names lead to another file of taken lines, so this program sees c but neither a
	// nor b.
	CLinkHandover(daemon.configDir, GUI_NAMES)
	    .AddLinksFromFile({.addLink = [&](const wxString& link, uint8_t) { received += link; }});
	EXPECT_EQ(received, "c");

	CLinkHandover(daemon.configDir) // the first one was killed
	    .AddLinksFromFile({.addLink = [&](const wxString& link, uint8_t) { received += link; }});
	// The new daemon starts its file from the beginning, so a comes a second time before b.
	EXPECT_EQ(received, "cab");
}

TEST(InstanceLock, ASecondProgramPassesItsLinksToTheFirst)
{
	Program program;
	CapturedLog log;
	platform::LockFile first;
	platform::LockFile second;
	CommandLine commandLine;
	const auto start = [&](platform::LockFile& lock) {
		return TakeInstanceLock(lock, DAEMON_NAMES, program.configDir, commandLine);
	};
	EXPECT_FALSE(start(first));
	// Without links to pass on, the second start is no failure.
	EXPECT_EQ(start(second), 0);
	EXPECT_TRUE(log.Contains("There is an instance of OrvexD already running"));
	program.Read();
	EXPECT_EQ(program.received, Lines{}) << "nobody wants to see a daemon";
	commandLine.links = {"ed2k://|serverlist|list|/", "nonsense"};
	// The valid link is passed on all the same, but the one that was refused makes the exit code
	// 1.
	EXPECT_EQ(start(second), 1);
	EXPECT_TRUE(log.Contains("passed 1 links to it, finished"));
	commandLine.links = {"ed2k://|serverlist|list|/"};
	EXPECT_EQ(start(second), 0);
	EXPECT_TRUE(log.Contains("passed 1 link to it, finished"));

	program.Read();
	// One link from each of the two starts, also from the one that ended with 1.
	EXPECT_EQ(program.received, (Lines{"ed2k://|serverlist|list|/ 0", "ed2k://|serverlist|list|/ 0"}));

	first.Unlock(); // as the system does when a program crashes
	EXPECT_FALSE(start(second));
	platform::LockFile nowhere;
	// The lock file can't be created in a directory that doesn't exist. That ends the start with 1
	// and is not taken for a running program.
	EXPECT_EQ(TakeInstanceLock(nowhere, DAEMON_NAMES, program.configDir + "missing/", {}), 1);
}

TEST(InstanceLock, ASecondWindowProgramRaisesTheFirst)
{
	Program program;
	platform::LockFile first;
	platform::LockFile second;
	EXPECT_EQ(TakeInstanceLock(first, GUI_NAMES, program.configDir, {}), std::nullopt);
	// Unlike the daemon, a window program leaves a request to be raised even when it has no links.
	EXPECT_EQ(TakeInstanceLock(second, GUI_NAMES, program.configDir, {}), 0);
	program.Read();
	EXPECT_EQ(program.received, Lines{"raise"});
}
