/*
 * Runs the real programs as processes of their own and drives their windows by title and key, then
 * judges them by their output, exit code and files. The fixture starts a daemon and waits for its
 * port; LogIn writes the settings that lead the window there. As the programs run at their own
 * pace, a test waits for a line of output or a window before it goes on. Two helpers take the
 * parts of a web browser and of a stranger at the daemon's port.
 */
#include <array>
#include <csignal>

#include <gtest/gtest.h>
#include <wx/socket.h>

#include "daemon/core/Home.h"
#include "gui/mirror/BadLine.h"
#include "libs/ec/cpp/Frame.h"
#include "libs/platform/LockFile.h"
#include "support/EventLoop.h"
#include "support/Patience.h"
#include "support/WatchedProgram.h"
#include "support/window/OtherWindows.h"
#include "support/window/Screen.h"

namespace {

/// The programs themselves.
class RemoteGuiApp : public testing::Test {
protected:
	// Writes remote.conf anew, so whatever a program has stored there is lost, and returns the
	// options for the start. With \"--skip\" the program connects without showing its login first;
	// tests that need the login erase this option.
	static std::vector<std::string> LogIn(const TempDir& home, const std::string& port,
	    const std::string& password, const std::string& settings = "")
	{
		WriteWholeFile(home.File("remote.conf"),
		    "[EC]\nHost=127.0.0.1\nPort=" + port + "\nPassword=" + password + "\n" + settings);
		return {"--skip", "--log-stdout", "--config-dir=" + home.Path().string()};
	}

	const EventLoop loop; // and with it the test's screen
	const Home daemonHome;
	// Must stand between the folder it runs in and the port, which can be read only once it runs.
	// In reverse, it goes before its folder does.
	Program daemon{"orvexd", daemonHome.With({})};
	const std::string port = std::to_string(daemonHome.WaitForRemotePort());
	const TempDir home;
};

/// What the desktop opens pages with: it only writes them down.
class EverydayBrowser {
public:
	EverydayBrowser()
	{
		// Appends, so that a page opened twice gives two lines.
		WriteWholeFile(m_dir.File("browser"), "#!/bin/sh\necho \"$1\" >>" + m_dir.File("pages") + "\n");
		std::filesystem::permissions(m_dir.File("browser"), std::filesystem::perms::owner_all);
		std::filesystem::create_directory(m_dir.File("applications"));
		// The desktop needs both files to find a browser below XDG_DATA_HOME: this one says how to
		// start it, the other one makes it the default for http. The address takes the place of
		// %u.
		WriteWholeFile(m_dir.File("applications/browser.desktop"),
		    "[Desktop Entry]\nType=Application\nName=Browser\nExec=" + m_dir.File("browser") + " %u\n");
		WriteWholeFile(m_dir.File("applications/mimeapps.list"),
		    "[Default Applications]\nx-scheme-handler/http=browser.desktop\n");
	}

	/// For the environment of those who shall find it.
	[[nodiscard]] std::string GetSetting() const { return "XDG_DATA_HOME=" + m_dir.Path().string(); }
	[[nodiscard]] LogFile GetPages() const { return LogFile(m_dir.File("pages")); }

private:
	TempDir m_dir;
};

/// Listens where the daemon did, and lets in whoever comes.
class Impostor {
public:
	explicit Impostor(uint16_t port)
	{
		wxIPV4address address;
		address.Hostname("127.0.0.1");
		address.Service(port);
		// The daemon has only just left this port, and without wxSOCKET_REUSEADDR its old
		// connections could keep the port taken.
		m_listener = std::make_unique<wxSocketServer>(address, wxSOCKET_REUSEADDR | wxSOCKET_BLOCK);
	}

	// Answers two requests without looking at them, the first with a salt and the second with a
	// yes. So it never shows that it knows the password, which is what the window has to notice.
	// The connection closes on return.
	void WelcomeNext() const
	{
		const std::unique_ptr<wxSocketBase> window(m_listener->Accept());
		ASSERT_TRUE(window);
		CECPacket salt(EC_OP_AUTH_SALT);
		salt.AddTag(CECTag(EC_TAG_PASSWORD_SALT, 7U));
		for (const CECPacket& answer : {salt, CECPacket(EC_OP_AUTH_OK)}) {
			std::array<uint8_t, 2048> request{};
			window->SetFlags(wxSOCKET_BLOCK);
			// Returns with what has come and doesn't wait for 2048 bytes, as wxSOCKET_WAITALL
			// isn't set.
			window->Read(request.data(), request.size());
			const std::vector<uint8_t> frame = Frame(EC_FLAG_MARKER, answer);
			window->Write(frame.data(), static_cast<wxUint32>(frame.size()));
		}
	}

private:
	std::unique_ptr<wxSocketServer> m_listener;
};

const char* const MAIN_WINDOW = "Orvex remote control";
const char* const LOGIN = "Connect to remote Orvex";
const char* const SOME_PLACE = "[Brenor_Preferences]\nMAIN_X_SIZE=850\nMAIN_Y_SIZE=650\nMaximized=0\n";

// What may be open, one above the other.
void OpenQuestion()
{
	// Needs ConfirmExit=1 in the settings, or the window would close without a question.
	CloseOtherWindow(MAIN_WINDOW);
	WaitForOtherWindow("Exit confirmation");
}
void OpenPreferences()
{
	PressKeyInOtherWindow(MAIN_WINDOW, ',', wxMOD_CONTROL);
	WaitForOtherWindow("Preferences");
}
void OpenMenu()
{
	// The menu has no title to wait for. The keys that choose from it are therefore sent to the
	// main window, as in OpenDialog.
	PressKeyInOtherWindow(MAIN_WINDOW, '5', wxMOD_ALT); // the friends
	PressKeyInOtherWindow(MAIN_WINDOW, WXK_F10, wxMOD_SHIFT);
}
void OpenDialog()
{
	OpenMenu();
	PressKeyInOtherWindow(MAIN_WINDOW, WXK_DOWN);
	PressKeyInOtherWindow(MAIN_WINDOW, WXK_RETURN);
	WaitForOtherWindow("Add a Friend");
}
void OpenMessageAboveDialog()
{
	OpenDialog();
	// Nothing has been typed yet, so the dialog answers with a message and stays open below it.
	PressKeyInOtherWindow("Add a Friend", WXK_RETURN);
	WaitForOtherWindow("Information");
}

/// Opens the menu of the first row on a page, and a dialog from there. The row may still be on its way.
void VisitDialog(char page, const std::vector<int>& keysInMenu, const std::string& title)
{
	const auto end = std::chrono::steady_clock::now() + PATIENCE;
	// Each round starts from the page again, because keys sent before the row was there have
	// opened nothing. The pause at the end gives the dialog time to appear before the title is
	// looked for.
	while (!HasOtherWindow(title)) {
		// Leaves only this helper on failure; the test that called it goes on.
		ASSERT_LT(std::chrono::steady_clock::now(), end) << title;
		PressKeyInOtherWindow(MAIN_WINDOW, page, wxMOD_ALT);
		PressKeyInOtherWindow(MAIN_WINDOW, WXK_HOME);
		PressKeyInOtherWindow(MAIN_WINDOW, WXK_F10, wxMOD_SHIFT);
		for (const int key : keysInMenu) {
			PressKeyInOtherWindow(MAIN_WINDOW, key);
		}
		wxMilliSleep(300);
	}
	CloseOtherWindow(title);
}

void VisitAllPreferences()
{
	OpenPreferences();
	for (int page = 0; page < 20; ++page) {
		PressKeyInOtherWindow("Preferences", WXK_DOWN);
	}
	CloseOtherWindow("Preferences");
}

} // namespace

TEST_F(RemoteGuiApp, EndsWithItsWindowAndLeavesTheDaemon)
{
	Program window("orvexgui", LogIn(home, port, PASSWORD_DIGEST));
	window.WaitFor("Ready");
	CloseOtherWindow(MAIN_WINDOW);
	EXPECT_EQ(window.WaitForEnd(), 0) << window.GetOutput();
	// That the daemon still obeys and ends with 0 shows that it hadn't gone with the window.
	daemon.SendSignal(SIGTERM);
	EXPECT_EQ(daemon.WaitForEnd(), 0);
}

TEST_F(RemoteGuiApp, WhoeverHasTakenThePortOfTheDaemonMeanwhileIsRefusedUnlessTheUserInsists)
{
	std::vector<std::string> login = LogIn(home, port, PASSWORD_DIGEST);
	const auto visit = [&] {
		Program window("orvexgui", login);
		window.WaitFor("Ready");
		CloseOtherWindow(MAIN_WINDOW);
		EXPECT_EQ(window.WaitForEnd(), 0);
	};
	// Changes the port in place, since a new LogIn would wipe out what the program has stored in
	// the file meanwhile. The 5 is the length of \"Port=\".
	const auto turnTo = [&](const std::string& from, const std::string& to) {
		std::string settings = ReadWholeFile(home.File("remote.conf"));
		settings.replace(settings.find("Port=" + from), 5 + from.size(), "Port=" + to);
		WriteWholeFile(home.File("remote.conf"), settings);
	};
	// Lets the program meet the true daemon at this port before a stranger takes it over.
	visit();
	{
		const Home otherHome;
		const Program other("orvexd", otherHome.With({}));
		const std::string otherPort = std::to_string(otherHome.WaitForRemotePort());
		turnTo(port, otherPort);
		// Another daemon at another port is no stranger of that kind: it knows the password and is
		// let in.
		visit();
		turnTo(otherPort, port);
	}
	// The port must be free before the impostor can listen there.
	daemon.SendSignal(SIGTERM);
	EXPECT_EQ(daemon.WaitForEnd(), 0);

	const Impostor impostor(static_cast<uint16_t>(std::stoi(port)));
	Program next("orvexgui", login);
	impostor.WelcomeNext();
	CloseOtherWindow("ERROR");
	EXPECT_EQ(next.WaitForEnd(), 0);
	EXPECT_NE(next.GetOutput().find("doesn't know your password"), std::string::npos) << next.GetOutput();

	// Now the login opens and is still there after the refusal, so the user can try again.
	std::erase(login, "--skip");
	Program last("orvexgui", login);
	PressKeyInOtherWindow(LOGIN, WXK_RETURN);
	impostor.WelcomeNext();
	last.WaitFor("doesn't know your password");
	wxMilliSleep(1100); // the user reads that
	PressKeyInOtherWindow(LOGIN, WXK_RETURN);
	// The same answers as before, but Return was pressed a second time after the warning, and that
	// counts as insisting.
	impostor.WelcomeNext();
	last.WaitFor("Succeeded!");
	last.SendSignal(SIGTERM);
	EXPECT_EQ(last.WaitForEnd(), 0) << last.GetOutput();
}

TEST_F(RemoteGuiApp, SaysWhyItCantStart)
{
	for (const std::string file : {"remote.conf", "remotelogfile", "varkLockRGUI"}) {
		const TempDir damaged;
		// A folder that isn't empty can neither be opened as a file nor be replaced by one. The
		// same in place of the backup closes that way out, too.
		std::filesystem::create_directories(damaged.File(file + "/in the way"));
		std::filesystem::create_directories(damaged.File(file + ".bak/in the way"));
		Program window("orvexgui", {"--skip", "--config-dir=" + damaged.Path().string()});
		CloseOtherWindow("ERROR");
		// A failed start ends with 1, whereas a lost or refused daemon in the other tests gives 0.
		EXPECT_EQ(window.WaitForEnd(), 1);
		EXPECT_NE(window.GetOutput().find(file), std::string::npos) << window.GetOutput();
	}
}

TEST_F(RemoteGuiApp, TellsOnceThatThePasswordIsWrong)
{
	Program window("orvexgui", LogIn(home, port, std::string(32, 'A')));
	// Closes a single message. If a second one followed, the program would stay open and the wait
	// for its end would fail.
	CloseOtherWindow("ERROR");
	(void)window.WaitForEnd();
	EXPECT_NE(window.GetOutput().find("Authentication failed"), std::string::npos) << window.GetOutput();
}

TEST_F(RemoteGuiApp, EndsAfterOneMessageWhenTheDaemonDies)
{
	Program window("orvexgui", LogIn(home, port, PASSWORD_DIGEST));
	window.WaitFor("Ready");
	// This signal can't be caught, so the daemon says no goodbye and the window notices only the
	// broken connection.
	daemon.SendSignal(SIGKILL);
	CloseOtherWindow("ERROR");
	EXPECT_EQ(window.WaitForEnd(), 0) << window.GetOutput();
}

TEST_F(RemoteGuiApp, EndsAtASignalWhateverIsOpen)
{
	// Dialogs and menus run event loops inside the main one, and the signal has to get out of them
	// all. The last case has two dialogs, one above the other.
	for (const auto& [signal, open] :
	    std::initializer_list<std::pair<int, void (*)()>>{{SIGTERM, OpenQuestion}, {SIGHUP, OpenPreferences},
	        {SIGTERM, OpenMenu}, {SIGINT, OpenDialog}, {SIGTERM, OpenMessageAboveDialog}}) {
		// ConfirmExit is needed for the first case, and in the others it must not turn the signal
		// into a question.
		Program window("orvexgui", LogIn(home, port, PASSWORD_DIGEST, "[Pelda]\nConfirmExit=1\n"));
		window.WaitFor("Ready");
		open();
		window.SendSignal(signal);
		EXPECT_EQ(window.WaitForEnd(), 0) << window.GetOutput();
	}
}

TEST_F(RemoteGuiApp, EndsWithItsDisplayAndKeepsWhatTheUserHasArranged)
{
	// A screen of its own, because it is ended while the test goes on.
	OwnScreen screen;
	Program window("orvexgui", LogIn(home, port, PASSWORD_DIGEST, SOME_PLACE));
	window.WaitFor("Ready");
	FocusOtherWindow(MAIN_WINDOW);
	ResizeOtherWindow(MAIN_WINDOW, 901, 700);
	// The size has to be stored while the user works, not just at the end: once the display is
	// gone, the program may get no further chance. How it ends then is left open.
	LogFile(home.File("remote.conf")).WaitFor("MAIN_X_SIZE=901");
	screen.End();
	(void)window.WaitForEnd();
	EXPECT_NE(ReadWholeFile(home.File("remote.conf")).find("MAIN_X_SIZE=901"), std::string::npos);
}

TEST_F(RemoteGuiApp, LeavesItsPlaceToTheNextOneWhenTheDaemonHasDied)
{
	Program window("orvexgui", LogIn(home, port, PASSWORD_DIGEST));
	window.WaitFor("Ready");
	OpenMessageAboveDialog();
	daemon.SendSignal(SIGKILL);
	WaitForOtherWindow("ERROR");
	platform::LockFile next;
	EXPECT_FALSE(next.TryLock(home.File("varkLockRGUI")));
	// Plays the next program, which has stored its own settings by now. If the old one still saved
	// anything after its message, this text would be gone at the last check.
	WriteWholeFile(home.File("remote.conf"), "its settings");
	CloseOtherWindow("ERROR");
	EXPECT_EQ(window.WaitForEnd(), 0) << window.GetOutput();
	EXPECT_EQ(ReadWholeFile(home.File("remote.conf")), "its settings");
}

TEST_F(RemoteGuiApp, TalksOnlyToItsDaemonWhateverItsUserOpens)
{
	const Home giver;
	std::filesystem::create_directory(giver.File("Incoming"));
	// The shared film and the link below give the lists something to show, as VisitDialog works on
	// the first row of a page.
	WriteWholeFile(giver.File("Incoming/shared.avi"), "film");
	WriteWholeFile(giver.File("ED2KLinks"), "ed2k://|file|film.avi|9|0123456789ABCDEF0123456789ABCDEF|/\n");
	const Program giverDaemon("orvexd", giver.With({}));
	const std::string giverPort = std::to_string(giver.WaitForRemotePort());
	WatchedProgram window("orvexgui", LogIn(home, giverPort, PASSWORD_DIGEST));
	window.WaitFor("Ready");

	// The remaining pages are opened by VisitDialog, so all six are seen.
	for (const char page : std::string("126")) {
		PressKeyInOtherWindow(MAIN_WINDOW, page, wxMOD_ALT);
	}
	VisitDialog('3', {'D'}, "File Details");
	VisitDialog('4', {WXK_DOWN, WXK_DOWN, WXK_RETURN}, "File Comments");
	VisitDialog('5', {WXK_DOWN, WXK_RETURN}, "Add a Friend");
	VisitAllPreferences();
	PressKeyInOtherWindow(MAIN_WINDOW, WXK_F1);
	CloseOtherWindow("Open a page inside I2P");

	const Traces traces = window.End();
	// The daemon of the fixture runs as well, but this window was sent to the other one and may
	// talk to no one else.
	EXPECT_EQ(traces.addresses, std::set{LocalPort(std::stoi(giverPort))});
	EXPECT_EQ(traces.lookUps, std::vector<std::string>());
	EXPECT_EQ(traces.filesForOthers, std::set<std::string>());
	// Other users can often read the command line of a process, so neither the password nor a page
	// may appear in one.
	for (const std::string& program : traces.programs) {
		EXPECT_EQ(program.find(PASSWORD_DIGEST), program.npos) << program;
		EXPECT_EQ(program.find("http:"), program.npos) << program;
	}
}

TEST_F(RemoteGuiApp, AsksOnceBeforeAPageGoesToTheEverydayBrowser)
{
	const EverydayBrowser browser;
	std::vector<std::string> options = LogIn(home, port, PASSWORD_DIGEST);
	// The env program takes settings first, then the program and its options, so both go to the
	// front. The browser is thus set for this one process and not for the test.
	options.insert(options.begin(), {browser.GetSetting(), PathOfProgram("orvexgui")});
	Program window("/usr/bin/env", options);
	window.WaitFor("Ready");
	const std::string question = "Open a page inside I2P";
	PressKeyInOtherWindow(MAIN_WINDOW, WXK_F1);
	// Escape means no. The comparison at the end would show a third line if the page had been
	// opened all the same.
	PressKeyInOtherWindow(question, WXK_ESCAPE);
	while (HasOtherWindow(question)) { // the next key is for the next one
		wxMilliSleep(10);
	}
	PressKeyInOtherWindow(MAIN_WINDOW, WXK_F1);
	PressKeyInOtherWindow(question, 'Y', wxMOD_ALT);
	LogFile pages = browser.GetPages();
	pages.WaitFor("http://orvex.i2p/help");
	// No question is answered this time: the yes from before still holds, and the key leads
	// straight to the page.
	PressKeyInOtherWindow(MAIN_WINDOW, WXK_F1);
	pages.WaitFor("http://orvex.i2p/help");
	EXPECT_EQ(pages.GetText(), "http://orvex.i2p/help\nhttp://orvex.i2p/help\n");
}

TEST_F(RemoteGuiApp, KeepsItsLoginOpenUntilThePasswordIsRight)
{
	std::vector<std::string> options = LogIn(home, port, std::string(32, 'A'));
	std::erase(options, "--skip");
	Program window("orvexgui", options);
	PressKeyInOtherWindow(LOGIN, WXK_RETURN);
	window.WaitFor("Authentication failed: wrong password.");
	// Selects the wrong password so that typing replaces it. This relies on the focus being in
	// that field after the failure.
	PressKeyInOtherWindow(LOGIN, 'A', wxMOD_CONTROL);
	for (const char key : std::string("secret")) {
		PressKeyInOtherWindow(LOGIN, key);
	}
	PressKeyInOtherWindow(LOGIN, WXK_RETURN);
	window.WaitFor("Ready");
	CloseOtherWindow(MAIN_WINDOW);
	EXPECT_EQ(window.WaitForEnd(), 0) << window.GetOutput();
	EXPECT_EQ(ReadWholeFile(home.File("remote.conf")).find(std::string(32, 'A')), std::string::npos)
	    << "it is remembered";
}

TEST_F(RemoteGuiApp, FollowsItsOwnDaemonToAnotherPort)
{
	// Gets no login from the test. It works in the daemon's folder and has to find address and
	// password there.
	Program window("orvexgui", daemonHome.With({"--own-daemon", "--log-stdout"}));
	window.WaitFor("Ready");
	daemon.SendSignal(SIGTERM);
	EXPECT_EQ(daemon.WaitForEnd(), 0);
	// Works in the same folder, where the window can read its new address.
	const Program next("orvexd", daemonHome.With({})); // any port will do for this one
	window.WaitFor("Succeeded!");
}

TEST_F(RemoteGuiApp, WaitsAtItsLoginForTheStartOfItsOwnDaemon)
{
	daemon.SendSignal(SIGTERM);
	EXPECT_EQ(daemon.WaitForEnd(), 0);
	Program window("orvexgui", daemonHome.With({"--own-daemon", "--log-stdout"}));
	WaitForOtherWindow(LOGIN);
	Program next("orvexd", daemonHome.With({}));
	window.WaitFor("Ready");
	window.SendSignal(SIGTERM);
	EXPECT_EQ(window.WaitForEnd(), 0) << window.GetOutput();

	next.SendSignal(SIGKILL); // it leaves its address
	(void)next.WaitForEnd();
	// The address left behind leads nowhere, so this window has to wait, too, until the last
	// daemon has written a new one.
	Program later("orvexgui", daemonHome.With({"--own-daemon", "--log-stdout"}));
	WaitForOtherWindow(LOGIN);
	const Program last("orvexd", daemonHome.With({}));
	later.WaitFor("Ready");
}

TEST_F(RemoteGuiApp, StaysAsItIsWhenItsConnectionBreaksAndComesBackByItself)
{
	// Stands between window and daemon, so the connection can break while the daemon lives on.
	BadLine line(static_cast<uint16_t>(std::stoi(port)));
	Program window("orvexgui", LogIn(home, std::to_string(line.GetPort()), PASSWORD_DIGEST));
	window.WaitFor("Ready");
	OpenPreferences();
	line.Set(BadLine::CUT);
	window.WaitFor("The connection to Orvex is lost.");
	line.Set(BadLine::GOOD);
	window.WaitFor("Succeeded! Connection established");
	// Was opened before the break and must have outlived it.
	WaitForOtherWindow("Preferences");
	window.SendSignal(SIGTERM);
	EXPECT_EQ(window.WaitForEnd(), 0) << window.GetOutput();
}
