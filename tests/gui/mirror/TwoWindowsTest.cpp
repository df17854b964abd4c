/*
 * Connects two window mirrors to one running daemon: near is the daemon's own mirror, far reaches
 * it through a line that can be frozen, cut or made to forget its connections. The tests give
 * commands on one side, or on both before either has heard of the other, and then turn the shared
 * event loop until the mirrors agree. What counts is that a command built on an old picture of the
 * daemon is refused, or still hits what was meant. Nothing arrives unless the loop runs, so each
 * expectation follows a wait.
 */
#include <gtest/gtest.h>

#include "BadLine.h"
#include "RealDaemon.h"
#include "WindowConfig.h"
#include "daemon/servers/FoundFile.h"

namespace {

/// Two windows that steer one daemon, one of them from far away.
class TwoWindows : public testing::Test {
protected:
	/// Both windows ask for news, as they always do, until the condition holds.
	void WaitUntil(const std::string& what, const std::function<bool()>& condition)
	{
		// The far mirror asks again at each check, because its picture changes only with the
		// answers that come back while the loop turns.
		daemon.WaitUntil(what, [&] {
			far.mirror.RequestStatistics();
			far.mirror.RequestUpdate();
			far.mirror.RequestResults();
			return condition();
		});
	}
	/// With a folder of its own.
	static CCategory Named(const RealDaemon& owner, const char* title)
	{
		CCategory category;
		category.title = title;
		category.incomingDir = CPath(wxString::FromUTF8(owner.File(title)));
		return category;
	}
	// Starts at 1, so category 0 is left out. The order counts as well as the titles, and each
	// title is followed by a blank: categories 1 to 3 give "Films Mine Second ".
	[[nodiscard]] std::string TitlesIn(const CMirror& mirror) const
	{
		std::string titles;
		for (std::size_t i = 1; i < mirror.preferences.GetCatCount(); ++i) {
			titles += mirror.preferences.GetCategory(i).title.utf8_string() + " ";
		}
		return titles;
	}

	// The order of these members matters. The daemon needs the loop and the router, the line needs
	// the daemon's port, and the far mirror needs the line's port; they are taken down in the
	// opposite order, so the far mirror goes before its line and its daemon.
	TempDir home;
	const WindowConfig config{home};
	EventLoop loop;
	Router router{0, FAST_MANNERS};
	RealDaemon daemon{loop, router, {{"Pelda/ConnectToED2K", "1"}, {"Pelda/NewVersionCheck", "0"}}};
	BadLine line{daemon.port};
	WindowMirror far{loop, line.GetPort()};
	CMirror& near = daemon.mirror;
};

const char* const LINK = "ed2k://|file|film.avi|12345678|0123456789ABCDEF0123456789ABCDEF|/";

/// Whether a window has taken settings of its daemon.
class SettingsNews : private CObserver<MirrorChanges> {
public:
	explicit SettingsNews(CMirror& mirror) { mirror.AddObserver(this); }
	[[nodiscard]] bool HaveCome() const { return m_haveCome; }

private:
	void ReceiveNotification(CObservable<MirrorChanges>* /*mirror*/, const MirrorChanges& changes) override
	{
		// Once set it stays set: a later notification about something else must not wipe out the
		// news before the test looks.
		m_haveCome |= changes.settings;
	}

	bool m_haveCome = false;
};

} // namespace

TEST_F(TwoWindows, ACategoryThatHasMovedIsNotTakenForAnother)
{
	for (const char* const title : {"Films", "Mine", "Second"}) {
		near.preferences.CreateCategory(Named(daemon, title));
	}
	WaitUntil("The categories",
	    [&] { return TitlesIn(near) == "Films Mine Second " && TitlesIn(far.mirror) == TitlesIn(near); });
	// Category 3 is "Second" at this time. The numbers below depend on that.
	near.downloadqueue.AddLink(LINK, 3);
	WaitUntil("The download", [&] { return far.mirror.knownfiles.GetCount() == 1; });

	// The near window removes one. The far one gives its commands before it hears of that.
	line.Set(BadLine::FROZEN);
	// In the daemon "Mine" now moves from 2 to 1 and "Second" from 3 to 2, while the far mirror
	// behind the frozen line still counts the old way.
	near.preferences.RemoveCat(1);
	daemon.WaitUntil("One category less", [&] { return TitlesIn(near) == "Mine Second "; });
	std::vector<wxString> refusals;
	const auto remember = [&](const wxString& reason) { refusals.push_back(reason); };
	// By number alone this would remove "Second", which is 2 in the daemon by now. The title is
	// what shows that "Mine" was meant.
	far.mirror.preferences.RemoveCat(2, remember);
	far.mirror.preferences.UpdateCategory(2, "Mine", Named(daemon, "Ours"), remember);
	// The download moved from 3 to 2 together with its category, so this deletion no longer fits.
	// It is refused in the daemon's log and not through the callback, which is why two refusals
	// are expected for three commands.
	far.mirror.downloadqueue.SendFileCommand(
	    *far.mirror.knownfiles.GetDownloads().begin(), EC_OP_PARTFILE_DELETE, 3, "Second");
	line.Set(BadLine::GOOD);
	WaitUntil("The refusals", [&] {
		return refusals.size() == 2 && daemon.log.Contains("'film.avi' isn't in this category any more");
	});
	EXPECT_EQ(refusals.front(),
	    "The categories have changed: 'Mine' is gone, or has another place now. Nothing was done.");
	EXPECT_EQ(TitlesIn(far.mirror), "Mine Second ");
	EXPECT_EQ(near.knownfiles.GetCount(), 1U);

	// The loop does not turn between these two commands, so the near mirror still counts "Second"
	// as 2 when it moves the download there. Once "Mine" is gone that category is 1, and the
	// download has to end up in it.
	far.mirror.preferences.RemoveCat(1);
	near.downloadqueue.SetCatForFile(
	    *near.knownfiles.GetDownloads().begin(), 2); // which is the first one by now
	WaitUntil(
	    "The same in both", [&] { return TitlesIn(far.mirror) == "Second " && TitlesIn(near) == "Second "; });
	WaitUntil("The download where it was meant to be",
	    [&] { return (*near.knownfiles.GetDownloads().begin()).category == 1; });
}

TEST_F(TwoWindows, WhatOneChangesTheOtherKnowsWithinFiveSeconds)
{
	// Looking at the upload limit would prove nothing, since the far mirror writes to the same
	// static settings. The notification shows that the near one has really been told.
	const SettingsNews news(near); // the windows of one process share their settings
	far.mirror.preferences.SendToRemote([] { CPreferences::SetMaxUpload(77); });
	far.mirror.preferences.CreateCategory(Named(daemon, "Films"));

	// Each turn stands for one second of a hidden page: one poll, then 50 milliseconds for the
	// answers. After the fifth the test polls no more and waits for what is under way.
	for (int second = 0; second < 5; ++second) {
		near.Poll(Page::Hidden);
		loop.RunFor(std::chrono::milliseconds(50));
	}
	EXPECT_TRUE(loop.RunUntil([&] { return news.HaveCome() && TitlesIn(near) == "Films "; }));
}

TEST_F(TwoWindows, ResultsOfOneDoNotLandInTheEmptyTabOfTheOther)
{
	FakeServer server(router.GetPort(), "server", FakeServer::Good());
	daemon.WaitUntil("I2P", [&] { return near.serverconnect.GetState().isI2PReady; });
	near.serverlist.AddServer(server.GetDestination(), "");
	daemon.WaitUntil("The server", [&] { return near.serverlist.GetCount() == 1; });
	near.serverconnect.ConnectToServer(*near.serverlist.GetAll().begin());
	daemon.WaitUntil("The connection", [&] { return near.serverconnect.GetState().isED2KConnected; });

	const auto ignore = [](const wxString& /*refusal*/) {};
	near.searchlist.StartNewSearch(1, LocalSearch, {.text = "film"}, ignore);
	daemon.WaitUntil("The search", [&] { return near.searchlist.GetProgress().isRunning; });
	server.Send(Found("film.avi"));
	daemon.WaitUntil("Its end", [&] {
		return !near.searchlist.GetProgress().isRunning &&
		       near.searchlist.GetSearchResults(1).GetCount() == 1;
	});
	// Both windows number their own searches, so the far search 1 has the same number as the
	// finished near one. A mix-up could fill the empty near tab 2 or change the near tab 1, and
	// both are checked at the end.
	near.searchlist.StartNewSearch(2, LocalSearch, {.text = "nothing"}, ignore);
	far.mirror.searchlist.StartNewSearch(1, LocalSearch, {.text = "song"}, ignore);
	WaitUntil("Both searches", [&] { return far.mirror.searchlist.GetProgress().isRunning; });
	server.Send(Found("nothing.txt")); // in the order of the questions
	server.Send(Found("song.mp3"));
	WaitUntil("The song", [&] { return far.mirror.searchlist.GetSearchResults(1).GetCount() == 1; });
	// Zero means that the near window has no search of its own running any more, so what the
	// daemon finds now belongs to the far one.
	WaitUntil("The end of the other one", [&] { return near.searchlist.GetCurrentSearch() == 0; });
	EXPECT_EQ(near.searchlist.GetSearchResults(2).GetCount(), 0U);
	EXPECT_EQ((*near.searchlist.GetSearchResults(1).GetAll().begin()).name, "film.avi");
}

TEST_F(TwoWindows, TheFarOneComesBackWhateverTheLineDoes)
{
	// The short times let this mirror notice a dead line and try again within the patience of the
	// test.
	WindowMirror impatient(loop, line.GetPort(),
	    {.silence = std::chrono::seconds(5), .nextTry = std::chrono::milliseconds(100)});
	CMirror& mirror = impatient.mirror;
	const auto waitUntil = [&](const char* what, const std::function<bool()>& condition) {
		daemon.WaitUntil(what, [&] {
			mirror.RequestUpdate();
			mirror.RequestStatistics();
			return condition();
		});
	};
	near.downloadqueue.AddLink(LINK);
	waitUntil("The download", [&] { return mirror.knownfiles.GetCount() == 1; });
	// The download is looked up by this id each time, as no pointer into the mirror is kept across
	// a lost connection.
	const uint64_t id = mirror.knownfiles.GetIds().front();
	for (const auto& [name, spoil] : std::vector<std::pair<const char*, std::function<void()>>>{
	         {"forgets", [this] { line.ForgetConnections(); }},
	         {"freezes", [this] { line.Set(BadLine::FROZEN); }},
	         {"breaks", [this] { line.Set(BadLine::CUT); }},
	     }) {
		SCOPED_TRACE(name);
		spoil();
		// A new log for each kind of fault, so that the message about the lost command cannot be
		// one from an earlier round.
		const CapturedLog log;
		mirror.downloadqueue.SendFileCommand(*mirror.knownfiles.FindDownload(id), EC_OP_PARTFILE_PAUSE);
		EXPECT_TRUE(loop.RunUntil([&] { return log.Contains("(Pause: film.avi)"); }));
		EXPECT_NE(mirror.knownfiles.FindDownload(id), nullptr) << "what the user looks at stays";
		line.Set(BadLine::GOOD);
		waitUntil("The connection", [&] { return mirror.IsConnected(); });
		// Each round ends with "Waiting", so "Stopped" in the next one can only come from a
		// command that went through the new connection.
		mirror.downloadqueue.SendFileCommand(*mirror.knownfiles.FindDownload(id), EC_OP_PARTFILE_STOP);
		waitUntil("An obeyed command",
		    [&] { return mirror.knownfiles.FindDownload(id)->GetStatusText() == "Stopped"; });
		mirror.downloadqueue.SendFileCommand(*mirror.knownfiles.FindDownload(id), EC_OP_PARTFILE_RESUME);
		waitUntil(
		    "Another one", [&] { return mirror.knownfiles.FindDownload(id)->GetStatusText() == "Waiting"; });
	}
}
