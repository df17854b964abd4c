#include <gtest/gtest.h>

#include "daemon/core/TarvoDaemonApp.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/files/TaskEvents.h"
#include "libs/common/Exceptions.h"
#include "libs/platform/Background.h"
#include "support/TempDir.h"

namespace {

/// A daemon inside the test, up to its main loop.
class App {
public:
	App()
	{
		WriteWholeFile(dir.File("orvex.conf"), "[Pelda]\nIncomingDir=" + dir.File("Incoming") + "\n");
		CommandLine commandLine;
		commandLine.configDir = wxString::FromUTF8(dir.Path().string());
		m_app = std::make_unique<CtarvoDaemonApp>(commandLine, m_background);
		EXPECT_TRUE(m_app->OnInit());
	}
	~App()
	{
		End();
		wxAppConsole::SetInstance(m_toolkit);
	}
	App(const App&) = delete;
	App& operator=(const App&) = delete;

	CtarvoDaemonApp* operator->() { return m_app.get(); }
	void End()
	{
		if (m_app) {
			m_app->OnExit();
			m_app.reset();
		}
	}

	const TempDir dir;

private:
	wxAppConsole* const m_toolkit = wxAppConsole::GetInstance();
	platform::Background m_background;
	std::unique_ptr<CtarvoDaemonApp> m_app;
};

} // namespace

TEST(App, AHashedFileIsKnownFromThenOn)
{
	App app;
	const auto hashed = std::make_shared<HashedFile>();
	hashed->name = CPath("film");
	hashed->size = 100;
	hashed->modified = 1;
	hashed->fileHash[0] = 1;
	CHashingEvent event(TASK_EVT_HASHING, 0, hashed);
	app->ProcessEvent(event);
	app.End();
	EXPECT_NE(CKnownFileList(app.dir.File("")).FindKnownFile(CPath("film"), 1, 100), nullptr);
}

TEST(App, KeepsTheNewestMessagesOfServers)
{
	App app;
	app->AddServerMessageLine("welcome");
	EXPECT_EQ(app->GetServerLog(), "welcome\n");
	app->AddServerMessageLine(wxString('x', CServerMessages::LIMIT));
	app->AddServerMessageLine("good bye");
	EXPECT_EQ(app->GetServerLog(), "good bye\n");
}

TEST(App, AFailureInOneEventDoesNotEndTheDaemon)
{
	App app;
	app->CallAfter([] { throw CIOFailureException("disk on fire"); });
	bool wentOn = false;
	app->CallAfter([&] {
		wentOn = true;
		app->ExitMainLoop();
	});
	app->MainLoop();
	EXPECT_TRUE(wentOn);
	EXPECT_NE(ReadWholeFile(app.dir.File("logfile")).find("disk on fire"), std::string::npos);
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
