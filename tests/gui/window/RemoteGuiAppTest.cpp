#include <gtest/gtest.h>

#include "daemon/core/Home.h"
#include "support/EventLoop.h"
#include "support/window/OtherWindows.h"

namespace {

/// The programs themselves.
class RemoteGuiApp : public testing::Test {
protected:
	static std::string GetPort(const Home& home)
	{
		const std::string line = LogFile(home.File("logfile")).WaitFor("(ECServer) listening on ");
		return line.substr(line.rfind(':') + 1);
	}
	static std::vector<std::string> LogIn(const TempDir& home, const std::string& port,
	    const std::string& password, const std::string& settings = "")
	{
		WriteWholeFile(home.File("remote.conf"),
		    "[EC]\nHost=127.0.0.1\nPort=" + port + "\nPassword=" + password + "\n" + settings);
		return {"--skip", "--log-stdout", "--config-dir=" + home.Path().string()};
	}

	const EventLoop loop; // and with it the test's screen
	const Home daemonHome;
	Program daemon{"orvexd", daemonHome.With({})};
	const std::string port = GetPort(daemonHome);
	const TempDir home;
};

const char* const MAIN_WINDOW = "Orvex remote control";

} // namespace

TEST_F(RemoteGuiApp, EndsWithItsWindowAndLeavesTheDaemon)
{
	Program window("orvexgui", LogIn(home, port, PASSWORD_DIGEST));
	window.WaitFor("Ready");
	CloseOtherWindow(MAIN_WINDOW);
	EXPECT_EQ(window.WaitForEnd(), 0) << window.GetOutput();
	daemon.SendSignal(SIGTERM);
	EXPECT_EQ(daemon.WaitForEnd(), 0);
}

TEST_F(RemoteGuiApp, TellsOnceThatThePasswordIsWrong)
{
	Program window("orvexgui", LogIn(home, port, std::string(32, 'A')));
	CloseOtherWindow("ERROR");
	(void)window.WaitForEnd();
	EXPECT_NE(window.GetOutput().find("Authentication failed"), std::string::npos) << window.GetOutput();
}

TEST_F(RemoteGuiApp, EndsAfterOneMessageWhenTheDaemonDies)
{
	Program window("orvexgui", LogIn(home, port, PASSWORD_DIGEST));
	window.WaitFor("Ready");
	daemon.SendSignal(SIGKILL);
	CloseOtherWindow("ERROR");
	EXPECT_EQ(window.WaitForEnd(), 0) << window.GetOutput();
}

TEST_F(RemoteGuiApp, EndsAfterTheMessageAlsoWhenAQuestionWasOpen)
{
	Program window("orvexgui", LogIn(home, port, PASSWORD_DIGEST, "[Pelda]\nConfirmExit=1\n"));
	window.WaitFor("Ready");
	CloseOtherWindow(MAIN_WINDOW);
	WaitForOtherWindow("Exit confirmation");
	daemon.SendSignal(SIGKILL);
	CloseOtherWindow("ERROR");
	CloseOtherWindow("Exit confirmation");
	EXPECT_EQ(window.WaitForEnd(), 0) << window.GetOutput();
}
