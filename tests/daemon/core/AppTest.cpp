/*
 * Runs a whole daemon object inside the test process and looks at what it leaves in its home
 * directory. App constructs and initialises it as the program would, but most tests never enter
 * the main loop: they move an invented clock and call the timer's handler themselves. End shuts
 * the daemon down in order, after which its files can be read in their final state.
 */
#include <filesystem>

#include <gtest/gtest.h>
#include <wx/fileconf.h>

#include "daemon/core/Home.h"
#include "daemon/core/TarvoDaemonApp.h"
#include "daemon/statistics/Statistics.h"
#include "libs/common/Exceptions.h"
#include "libs/platform/Background.h"
#include "support/Patience.h"

namespace {

/// A daemon that goes by the time of the test.
class Daemon : public CtarvoDaemonApp {
public:
	Daemon(const CommandLine& commandLine, platform::Background& background)
	    : CtarvoDaemonApp(commandLine, background)
	{
		// Time stands still between calls of TickAfter, so a slow machine can't bring a save
		// forward.
		m_clock = [this] { return m_now; };
	}
	using CtarvoApp::statistics;

	void TickAfter(std::chrono::milliseconds time)
	{
		m_now += time;
		CTimerEvent tick(ID_CORE_TIMER);
		OnCoreTimer(tick);
	}

private:
	std::chrono::milliseconds m_now{0};
};

/// A daemon inside the test, up to its main loop.
class App {
public:
	App()
	{
		CommandLine commandLine;
		commandLine.configDir = wxString::FromUTF8(home.File(""));
		m_app = std::make_unique<Daemon>(commandLine, m_background);
		EXPECT_TRUE(m_app->OnInit());
	}
	~App()
	{
		End();
		// The daemon is an application object of the toolkit too. The former one is put back,
		// since other tests in this process go on using it.
		wxAppConsole::SetInstance(m_toolkit);
	}
	App(const App&) = delete;
	App& operator=(const App&) = delete;

	Daemon* operator->() { return m_app.get(); }
	// May be called twice: after a test has called it, the destructor finds no daemon and does
	// nothing.
	void End()
	{
		if (m_app) {
			m_app->OnExit();
			m_app.reset();
		}
	}

	const Home home;

private:
	wxAppConsole* const m_toolkit = wxAppConsole::GetInstance();
	platform::Background m_background;
	std::unique_ptr<Daemon> m_app;
};

uint64_t StoredUploads(const App& app)
{
	wxFileConfig unused("", "", "", "", 0);
	return CStatisticsFile(CPath(app.home.File("statistics.dat")), unused).GetTotals().uploaded;
}

} // namespace

TEST(App, StatisticsAreSavedEachMinuteAndAtTheEnd)
{
	App app;
	app->statistics->AddUploadedBytes(5000);
	app->TickAfter(std::chrono::seconds(1));
	EXPECT_GT(app->statistics->GetUploadRate(), 0);
	EXPECT_EQ(StoredUploads(app), 0U);
	app->TickAfter(std::chrono::seconds(59));
	// Now 1 + 59 = 60 seconds have passed. The file may be written a little later than the tick,
	// hence the patience.
	EXPECT_TRUE(ComesTrue([&] { return StoredUploads(app) == 5000U; }));
	app->statistics->AddUploadedBytes(1);
	// No tick follows the last byte, so the shutdown itself must store it.
	app.End();
	EXPECT_EQ(StoredUploads(app), 5001U);
}

TEST(App, ClosedConnectionsGoAtTheNextTick)
{
	struct Connection : wxObject {
		explicit Connection(bool& gone) : isGone(gone) {}
		~Connection() override { isGone = true; }
		bool& isGone;
	};
	App app;
	bool isGone = false;
	// The raw pointer hands over ownership: from here on the daemon has to delete the object.
	app->ScheduleForDestruction(std::make_unique<Connection>(isGone).release());
	app->ProcessPendingEvents();
	app->TickAfter(std::chrono::seconds(1));
	EXPECT_TRUE(isGone);
}

TEST(App, TheBackupHoldsTheLatestSettings)
{
	App app;
	CPreferences::SetLastHTTPDownloadURL(1, "http://list");
	// The setting was never saved before, so the backup has it only if it is made after the last
	// save.
	app.End();
	EXPECT_NE(ReadWholeFile(app.home.File("orvex.conf.bak")).find("http://list"), std::string::npos);
}

TEST(App, AFailureInOneEventDoesNotEndTheDaemon)
{
	App app;
	app->CallAfter([] { throw CIOFailureException("disk on fire"); });
	bool wentOn = false;
	// Shows that the loop survived the exception, and also ends it; without this event MainLoop
	// would not return.
	app->CallAfter([&] {
		wentOn = true;
		app->ExitMainLoop();
	});
	app->MainLoop();
	EXPECT_TRUE(wentOn);
	EXPECT_NE(ReadWholeFile(app.home.File("logfile")).find("disk on fire"), std::string::npos);
}

TEST(App, AFailedCheckIsReportedAndTheDaemonGoesOn)
{
	App app;
	testing::internal::CaptureStderr();
	app->OnAssertFailure(L"File.cpp", 7, L"Function", L"count > 0", nullptr);
	const std::string report = testing::internal::GetCapturedStderr();
	EXPECT_NE(report.find("Assertion failed: File.cpp:Function:7: Assertion 'count > 0' failed. \n"),
	    std::string::npos)
	    << report;
}
