/*
 * Checks the log file by writing through the free function AddLogLine and reading the file back
 * from a temporary directory. The lines reach the CLogger that the test has alive, though it is
 * never handed to AddLogLine, so each test constructs one before it logs. As the time stamps
 * differ from run to run, most comparisons go through Content. The last test needs no file: it
 * puts a sink of its own behind the log functions and looks at what the toolkit's target passes
 * on.
 */
#include <filesystem>
#include <regex>
#include <thread>

#include <gtest/gtest.h>
#include <wx/log.h>
#include <wx/utils.h>

#include "app/Logger.h"
#include "app/LoggerTarget.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"
#include "support/TempDir.h"

namespace {

/// The log file with every time stamp replaced by "<time>".
std::string Content(const std::string& file)
{
	static const std::regex stamp(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d: )");
	return std::regex_replace(ReadWholeFile(file), stamp, "<time>");
}

} // namespace

TEST(Logger, WritesEachLineWithItsMarkerAndTime)
{
	const TempDir dir;
	// A lone byte E9 is not valid UTF-8, so the name has to pass through wxConvFileName unharmed
	// for the file to be found again.
	const std::string file = dir.File("log \xE9");
	CLogger logger;
	AddLogLine("before the file was open");
	ASSERT_TRUE(logger.OpenLogfile(wxString(file.c_str(), *wxConvFileName)));
	// The escape character becomes a space, a million line breaks shrink to one, the continuation
	// gets its own stamp and four spaces, and the blank end is dropped.
	AddLogLine("two\x1Blines" + wxString('\n', 1'000'000) + "in one text \n"); // a link may be such a text
	AddLogLine(wxString::FromUTF8("важно"), LOG_CRITICAL);
	// The dot for a line kept from the GUI wins over the exclamation mark for a critical one.
	AddLogLine("private", {.critical = true, .toGUI = false});
	{
		const EnabledCategory remoteControl(LogCategory::ExternalConnect);
		LOG_DEBUG(LogCategory::ExternalConnect, "it reads this log");
	}
	// Blank text gives a line with the marker alone, without a time stamp.
	AddLogLine("   ");
	EXPECT_EQ(Content(file), " <time>before the file was open\n <time>two lines\n <time>    in "
	                         "one text\n!<time>важно\n.<time>private\n.<time>External "
	                         "Connect: it reads this log\n"
	                         " \n");
}

TEST(Logger, ItsTimesAreThoseOfThePlaceWhereTheUserIsByNow)
{
	const auto getHour = [](const char* zone) {
		setenv("TZ", zone, 1);
		const TempDir dir;
		{
			CLogger logger;
			EXPECT_TRUE(logger.OpenLogfile(dir.File("log")));
			AddLogLine("here");
		}
		// Marker, date and space are 1 + 10 + 1 = 12 characters, so the two digits of the hour
		// begin at index 12.
		return ReadWholeFile(dir.File("log")).substr(std::string(" 2027-01-03 ").size(), 2);
	};
	const std::string before = getHour("HOME0");
	// POSIX counts offsets westward, so AWAY-9 is nine hours ahead of HOME0. The hours differ even
	// if a full hour strikes between the two calls.
	EXPECT_NE(getHour("AWAY-9"), before);
	unsetenv("TZ");
}

TEST(Logger, WhoeverPostsHisLogDoesntTellTheNameOfHisHome)
{
	const TempDir dir;
	const std::string home = wxGetHomeDir().utf8_string();
	setenv("HOME", "/home/ann", 1);
	CLogger logger;
	// The invented home is in the environment just while the logger is constructed, so the
	// replacement below must rest on what the constructor read.
	setenv("HOME", home.c_str(), 1);
	ASSERT_TRUE(logger.OpenLogfile(dir.File("logfile")));
	AddLogLine("'/home/ann/a' and /home/ann/b, not /media/old/home/ann/c or /home/anna/d");
	EXPECT_EQ(
	    Content(dir.File("logfile")), " <time>'~/a' and ~/b, not /media/old/home/ann/c or /home/anna/d\n");
	wxString link;
	// Four million characters with a home after each slash: moving the rest of the text at each
	// replacement would take quadratic time.
	for (int i = 0; i < 400'000; ++i) { // from a stranger who knows the name
		link += "/home/ann/";
	}
	AddLogLine(link);
	EXPECT_TRUE(ReadWholeFile(dir.File("logfile")).ends_with("~/~/~/\n"));
}

TEST(Logger, OpeningEmptiesTheFileAndKeepsLinesLoggedMeanwhile)
{
	const TempDir dir;
	CLogger logger;
	ASSERT_TRUE(logger.OpenLogfile(dir.File("logfile")));
	AddLogLine("old");
	logger.CloseLogfile();
	AddLogLine("between");
	ASSERT_TRUE(logger.OpenLogfile(dir.File("logfile")));
	EXPECT_EQ(Content(dir.File("logfile")), " <time>between\n");
	EXPECT_FALSE(logger.OpenLogfile(dir.File("missing/logfile")));
	EXPECT_EQ(logger.GetLogfileName(), "");
}

TEST(Logger, AFileThatIsTooLongOrWasMovedAwayIsFollowedByANewOne)
{
	const TempDir dir;
	const wxString file = dir.File("logfile");
	CLogger logger;
	ASSERT_TRUE(logger.OpenLogfile(file));
	int newFiles = 0;
	logger.SetLimit(200, [&] { ++newFiles; });
	// Marker, stamp, text and line break are 1 + 21 + 150 + 1 = 173 bytes, below the limit. The
	// next line adds 73, which makes 246: it still goes into the old file, which then becomes the
	// backup.
	AddLogLine(wxString('x', 150));
	EXPECT_EQ(newFiles, 0);
	AddLogLine(wxString('y', 50));
	EXPECT_EQ(newFiles, 1);
	AddLogLine("next");
	EXPECT_EQ(Content(dir.File("logfile")), " <time>next\n");
	EXPECT_NE(Content(dir.File("logfile.bak")).find("yyy\n"), std::string::npos);

	logger.Reopen();
	EXPECT_EQ(newFiles, 1) << "it is the same one";
	// The open file follows its renaming, so "late" lands in logfile.1 until Reopen looks at the
	// path again.
	std::filesystem::rename(dir.File("logfile"), dir.File("logfile.1"));
	AddLogLine("late");
	logger.Reopen();
	AddLogLine("new");
	EXPECT_EQ(newFiles, 2);
	EXPECT_EQ(Content(dir.File("logfile.1")), " <time>next\n <time>late\n");
	EXPECT_EQ(Content(dir.File("logfile")), " <time>new\n");
}

TEST(Logger, WhoEmptiesTheFileFindsOnlyLaterLinesInIt)
{
	const TempDir dir;
	CLogger logger;
	ASSERT_TRUE(logger.OpenLogfile(dir.File("logfile")));
	AddLogLine("old");
	// The next write must go to the new end of the file. At its old offset it would leave a gap of
	// zero bytes before the line.
	std::filesystem::resize_file(dir.File("logfile"), 0);
	AddLogLine("new");
	EXPECT_EQ(Content(dir.File("logfile")), " <time>new\n");
}

TEST(Logger, GoesOnWhenItsDiskWasAwayAndComesBack)
{
	const TempDir dir;
	const std::string disk = dir.File("disk");
	const std::string away = dir.File("away");
	std::filesystem::create_directory(disk);
	CLogger logger;
	ASSERT_TRUE(logger.OpenLogfile(disk + "/logfile"));
	int newFiles = 0;
	logger.SetLimit(200, [&] { ++newFiles; });
	std::filesystem::rename(disk, away);
	// The limit is passed, but no file can be made at a path that is away. Lines go on into the
	// old one, and a later line triggers the change.
	AddLogLine(wxString('x', 200)); // time for a new file
	AddLogLine("meanwhile");
	EXPECT_EQ(newFiles, 0);
	std::filesystem::rename(away, disk);
	AddLogLine("later");
	EXPECT_EQ(newFiles, 1);
	EXPECT_TRUE(Content(disk + "/logfile.bak").ends_with("x\n <time>meanwhile\n <time>later\n"));
}

TEST(Logger, LinesOfAllThreadsArriveOnceWholeAndInOrder)
{
	constexpr int LINES = 500;
	const TempDir dir;
	EventLoop loop;
	CLogger logger;
	ASSERT_TRUE(logger.OpenLogfile(dir.File("logfile")));
	std::vector<std::jthread> threads;
	for (const char* name : {"A", "B", "C"}) {
		threads.emplace_back([name] {
			for (int i = 0; i < LINES; ++i) {
				AddLogLine(wxString::Format("%s%d", name, i));
			}
		});
	}
	// Destroying a jthread joins it, so all 1500 lines have been logged before the loop handles
	// what is pending.
	threads.clear();
	loop.RunPending();

	std::map<char, int> next;
	std::istringstream lines(Content(dir.File("logfile")));
	for (std::string line; std::getline(lines, line);) {
		const std::string text = line.substr(std::string(" <time>").size());
		EXPECT_EQ(text.substr(1), std::to_string(next[text[0]]++));
	}
	EXPECT_EQ(next, (std::map<char, int>{{'A', LINES}, {'B', LINES}, {'C', LINES}}));
}

TEST(Logger, AFullDiskStopsNothing)
{
	CLogger logger;
	// This device can be opened, but each write to it fails as on a full disk. The loop then logs
	// two million characters, more than the bound below, so some lines must be dropped.
	ASSERT_TRUE(logger.OpenLogfile("/dev/full"));
	const wxString longLine('x', 1000);
	for (int i = 0; i < 2000; ++i) {
		AddLogLine(longLine);
	}
	const TempDir dir;
	ASSERT_TRUE(logger.OpenLogfile(dir.File("logfile")));
	const std::string content = Content(dir.File("logfile"));
	EXPECT_LT(content.size(), 1'100'000U);
	EXPECT_TRUE(content.ends_with(" log lines were lost\n")) << content.substr(content.size() - 100);
}

TEST(LoggerTarget, ErrorsAndWarningsOfTheToolkitAreCritical)
{
	struct Sink : CLogSink {
		void OnLogLine(const wxString& text, const LogOptions& options) override
		{
			lines += (options.critical ? "!" : " ") + text.utf8_string() + "\n";
		}
		std::string lines;
	} sink;
	CLogSink* previousSink = SetLogSink(&sink);
	const bool wasEnabled = wxLog::EnableLogging(true);
	CLoggerTarget target;
	wxLog* previous = wxLog::SetActiveTarget(&target);

	wxLogError("broken");
	wxLogWarning("odd");
	wxLogMessage("fine");

	// Target and sink are local variables, so both must be taken out of use before the test
	// returns.
	wxLog::SetActiveTarget(previous);
	wxLog::EnableLogging(wasEnabled);
	SetLogSink(previousSink);
	EXPECT_EQ(sink.lines, "!Error: broken\n!Warning: odd\n fine\n");
}
