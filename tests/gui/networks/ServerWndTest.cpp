/*
 * Drives the window of servers, Kad nodes and log as a user would, with a fake core in the
 * daemon's place. News goes in through the mirror, which tells the window; what the user does
 * comes out as requests that wait in the core until a test answers or takes them. Requests that
 * nobody takes add up, so several tests compare the count before and after a step. The later tests
 * look at sizes, sashes, tabs and fonts, which the toolkit settles only while events and painting
 * go on, so they paint or turn the loop first.
 */
#include "gui/networks/ServerWnd.h"

#include <gtest/gtest.h>
#include <wx/notebook.h>
#include <wx/splitter.h>
#include <wx/stopwatch.h>
#include <wx/textctrl.h>

#include "gui/mirror/DescribedTags.h"
#include "gui/mirror/WindowTest.h"
#include "gui/networks/NetworkIds.h"
#include "gui/networks/ServerListCtrl.h"
#include "gui/widgets/GtkFunction.h"
#include "support/window/Answers.h"
#include "support/window/Controls.h"
#include "support/window/Hands.h"
#include "support/window/Screen.h"

namespace {

// Addresses differ in their first byte alone, so the same number gives the same address again and
// a test can recognise it in a request.
CI2PAddress Destination(uint8_t first)
{
	return CI2PAddress::FromBinary(CI2PAddress::Raw{first});
}

// The id is also the first byte of the address: server 2 is at Destination(2). Ids above 255 would
// share addresses with lower ones.
CECTag Server(uint32_t id, bool isStatic)
{
	return WithChildren(CECTag(EC_TAG_SERVER, id),
	    {CECTag(EC_TAG_SERVER_ADDRESS, Destination(static_cast<uint8_t>(id)).GetText()),
	        CECTag(EC_TAG_SERVER_STATIC, isStatic ? 1U : 0U)});
}

class ServerWndTest : public WindowTest {
protected:
	void TellServers(std::vector<CECTag> servers)
	{
		Tell({WithChildren(CECEmptyTag(EC_TAG_SERVER), std::move(servers))});
	}

	[[nodiscard]] std::size_t CountWaiting(uint8_t opcode) const
	{
		return static_cast<std::size_t>(std::ranges::count(core.GetWaiting(), opcode));
	}

	TestWindow window{[this](wxWindow* parent) { return new CServerWnd(parent, mirror); }};
};

} // namespace

TEST_F(ServerWndTest, WhatIsNoDestinationStaysInItsField)
{
	auto& field = window.Get<wxTextCtrl>(IDW_SERVER_DEST);
	// Nothing, an address cut at 400 characters, the right length in characters that are not
	// allowed, and a whole address with line breaks as mail programs add them. The last one alone
	// is sent, and only then is the field emptied; a wrong text stays so that the user can correct
	// it.
	for (const auto& [text, isSent] : std::initializer_list<std::pair<wxString, bool>>{{"", false},
	         {Destination(1).GetText().Left(400), false}, {wxString('!', CI2PAddress::TEXT_SIZE), false},
	         {Destination(1).GetText().insert(70, "\n") + "\n", true}}) {
		field.SetValue(text);
		window.Press(IDW_SERVER_ADD);
		EXPECT_EQ(CountWaiting(EC_OP_SERVER_ADD), isSent ? 1U : 0U) << text;
		EXPECT_EQ(field.GetValue(), isSent ? wxString() : text);
	}
}

TEST_F(ServerWndTest, EnterInEitherFieldAddsTheServer)
{
	for (const int field : {IDW_SERVER_NAME, IDW_SERVER_DEST}) {
		const std::size_t before = CountWaiting(EC_OP_SERVER_ADD);
		// Filled anew in each round, since adding a server empties the field.
		window.Get<wxTextCtrl>(IDW_SERVER_DEST).SetValue(Destination(1).GetText());
		wxCommandEvent enter(wxEVT_TEXT_ENTER, field);
		window.Get(field).ProcessWindowEvent(enter);
		EXPECT_EQ(CountWaiting(EC_OP_SERVER_ADD) - before, 1U) << field;
	}
}

TEST_F(ServerWndTest, AnAddressIsKeptWhileTheCursorIsStillInIt)
{
	// The text changes but the field never loses the focus, so the request has to come from the
	// typing itself, after some time in the loop.
	window.Get<wxTextCtrl>(IDW_KAD_URL).SetValue("http://nodes.i2p/nodes.dat");
	EXPECT_TRUE(loop.RunUntil([&] { return CountWaiting(EC_OP_GET_PREFERENCES) > 0; }));
}

TEST_F(ServerWndTest, AnAddressThatAnotherWindowHasChangedIsShownUnlessTheUserTypes)
{
	struct Case {
		int field;
		wxString& setting;
	};
	for (const auto& [id, setting] :
	    {Case{IDW_KAD_URL, CPreferences::KadNodesUrl}, {IDW_SERVER_MET_URL, CPreferences::Ed2kServersUrl}}) {
		auto& field = window.Get<wxTextCtrl>(id);
		const auto changeTo = [&setting = setting, this](const char* address) {
			// This writes into the shared setting itself, as news from the daemon does, and then
			// tells the window.
			setting = address;
			mirror.Tell({.settings = true});
		};
		changeTo("http://new.i2p/list");
		EXPECT_EQ(field.GetValue(), "http://new.i2p/list");
		// ChangeValue sends no event. The window has to see from the text alone that it differs
		// from the address it has shown, and then leave it.
		field.ChangeValue("http://mine");
		changeTo("http://newer.i2p/list");
		EXPECT_EQ(field.GetValue(), "http://mine");
	}
}

TEST_F(ServerWndTest, TheNodesAreAskedForAnewAsSoonAsKadStartsOrStops)
{
	const auto tellState = [&](unsigned state) {
		TellStatistics({CECTag(EC_TAG_CONNSTATE, state)});
		return CountWaiting(EC_OP_GET_KAD_NODES);
	};
	// The requests stay unanswered and add up: Kad starts and there is one, the same state again
	// adds none, Kad stops and there is a second.
	EXPECT_EQ(tellState(EC_STATE_I2P_READY | EC_STATE_KAD_RUNNING), 1U);
	EXPECT_EQ(tellState(EC_STATE_I2P_READY | EC_STATE_KAD_RUNNING), 1U);
	EXPECT_EQ(tellState(EC_STATE_I2P_READY), 2U);
}

TEST_F(ServerWndTest, WhoeverIsAloneInKadReadsHowToFindOthers)
{
	const auto& list = window.Get<CVarkListCtrl>(IDW_KAD_NODES);
	const auto tell = [&](unsigned state, const std::string& nodes) {
		// The window learns its own destination before the nodes arrive, so that it can leave its
		// own line out of the list.
		TellStatistics(
		    {WithChildren(CECTag(EC_TAG_CONNSTATE, state), {CECTag(EC_TAG_OWN_UDP_DEST, Destination(1))})});
		core.Answer(EC_OP_GET_KAD_NODES, {EC_OP_KAD_NODES, {CECTag(EC_TAG_KAD_NODES_TEXT, nodes)}});
		return list.GetRows().GetCount();
	};
	const std::string own = Destination(1).GetDestinationText() + "\n";
	EXPECT_EQ(tell(EC_STATE_I2P_READY | EC_STATE_KAD_RUNNING, own), 0U);
	EXPECT_TRUE(list.GetEmptyText().StartsWith("Nobody yet")) << list.GetEmptyText();
	EXPECT_EQ(tell(EC_STATE_I2P_READY | EC_STATE_KAD_RUNNING | EC_STATE_KAD_CONNECTED,
	              own + Destination(2).GetDestinationText() + "\n"),
	    1U);
	EXPECT_EQ(tell(EC_STATE_I2P_READY, ""), 0U);
	EXPECT_TRUE(list.GetEmptyText().Contains("while Kad is running")) << list.GetEmptyText();
}

TEST_F(ServerWndTest, NobodyWaitsForHisOwnDestinationToAnswer)
{
	EXPECT_FALSE(window.Get(IDW_KAD_COPY_DEST).IsEnabled()) << "there is none to copy";
	TellStatistics({WithChildren(CECTag(EC_TAG_CONNSTATE, unsigned{EC_STATE_I2P_READY}),
	    {CECTag(EC_TAG_OWN_UDP_DEST, Destination(1))})});
	EXPECT_TRUE(window.Get(IDW_KAD_COPY_DEST).IsEnabled());
	const Answers ok(wxID_OK);
	// The first is our own destination: one message and no request, 1 - 1 = 0. The second belongs
	// to somebody else and is sent without a message, 2 - 1 = 1. The line break inside must not
	// hide that the first is ours.
	for (const uint8_t pasted : {uint8_t{1}, uint8_t{2}}) {
		window.Get<wxTextCtrl>(IDW_KAD_DEST).SetValue(Destination(pasted).GetText().insert(70, "\n"));
		window.Press(IDW_KAD_BOOTSTRAP);
		EXPECT_EQ(CountWaiting(EC_OP_KAD_BOOTSTRAP_FROM_DEST), pasted - 1U);
	}
	EXPECT_EQ(ok.texts.size(), 1);
}

TEST_F(ServerWndTest, VersionsAreInTheOrderOfTheirNumbers)
{
	const auto withVersion = [](uint32_t id, const char* version) {
		return WithChildren(Server(id, false), {CECTag(EC_TAG_SERVER_VERSION, version)});
	};
	TellServers({withVersion(1, "17.15"), withVersion(2, "17.9")});
	auto& list = window.Get<CServerListCtrl>(IDW_SERVER_LIST);
	// As text "17.15" would come before "17.9". As numbers 9 is less than 15, so server 2 leads.
	list.SetSorting({.column = 9});
	EXPECT_EQ(list.GetRows().GetRows(), std::vector<RowId>({2, 1}));
}

TEST_F(ServerWndTest, OnlyTheSelectedServersThatAreStillThereAreRemoved)
{
	TellServers({Server(1, false), Server(2, true), Server(3, false)});
	auto& list = window.Get<CServerListCtrl>(IDW_SERVER_LIST);
	list.SelectItems({2, 3});
	{
		const Answers no(wxID_NO);
		ChooseCommand(list, IDM_SERVER_REMOVE);
		EXPECT_EQ(CountWaiting(EC_OP_SERVER_REMOVE), 0U);
	}
	// Server 3 disappears while the question is open. The bare tags for 1 and 2 only say that
	// these are still there. What was selected must be looked up again after the answer, so one
	// request remains, for server 2.
	const Answers yes(wxID_YES, [&] { TellServers({CECTag(EC_TAG_SERVER, 1U), CECTag(EC_TAG_SERVER, 2U)}); });
	wxKeyEvent key(wxEVT_CHAR);
	key.m_keyCode = WXK_DELETE;
	list.ProcessWindowEvent(key);
	EXPECT_FALSE(yes.texts.empty());
	ASSERT_EQ(CountWaiting(EC_OP_SERVER_REMOVE), 1U);
	const CECPacket request = core.Answer(EC_OP_SERVER_REMOVE, CECPacket(EC_OP_NOOP));
	EXPECT_EQ(request.GetTagByName(EC_TAG_SERVER)->GetAddressData(), Destination(2));
}

TEST_F(ServerWndTest, TheMenuChangesPriorityAndStayOfAServer)
{
	TellServers({Server(1, false), Server(2, true)});
	auto& list = window.Get<CServerListCtrl>(IDW_SERVER_LIST);
	list.SelectItems({1, 2});
	// Each packet names one server by its id in 0500, and the last one is looked at. With both
	// selected that is server 2, except where it is static already: then server 1 is the only one
	// to change.
	for (const auto& [command, tags] : std::vector<std::pair<int, const char*>>{
	         {IDM_SERVER_PRIO_LOW, "0500=2 0508=2"},
	         {IDM_SERVER_PRIO_NORMAL, "0500=2 0508=0"},
	         {IDM_SERVER_PRIO_HIGH, "0500=2 0508=1"},
	         {IDM_SERVER_STATIC, "0500=1 050a=1"}, // the other one is
	         {IDM_SERVER_NOT_STATIC, "0500=2 050a=0"},
	     }) {
		ChooseCommand(list, command);
		const CECPacket sent = core.TakeLast();
		EXPECT_EQ(sent.GetOpCode(), EC_OP_SERVER_SET_STATIC_PRIO);
		EXPECT_EQ(Describe(sent.GetChildren()), tags);
	}
}

TEST_F(ServerWndTest, KnownNodesAreReplacedOnlyWhenTheUserIsSure)
{
	TypeInto(window.GetFrame(), IDW_KAD_URL, "http://nodes.i2p/nodes.dat");
	// Both answers come after a question. "No" leaves the count at 0, and "Yes" adds the one
	// request.
	for (const int answer : {wxID_NO, wxID_YES}) {
		const Answers user(answer);
		window.Press(IDW_KAD_UPDATE);
		EXPECT_EQ(user.texts.size(), 1U);
		EXPECT_EQ(CountWaiting(EC_OP_KAD_UPDATE_FROM_URL), answer == wxID_YES ? 1U : 0U);
	}
}

TEST_F(ServerWndTest, DisconnectIsForWhoeverIsConnectedOrTriesTo)
{
	// I2P alone is no connection, so pressing the button sends nothing. An attempt under way can
	// be broken off just like a finished connection.
	for (const auto& [state, isSent] :
	    std::initializer_list<std::pair<unsigned, bool>>{
	        {EC_STATE_I2P_READY, false}, {EC_STATE_ED2K_CONNECTING, true}, {EC_STATE_ED2K_CONNECTED, true}}) {
		TellStatistics({CECTag(EC_TAG_CONNSTATE, state)});
		PaintAll(); // the toolkit decides once more who is enabled
		const std::size_t before = CountWaiting(EC_OP_SERVER_DISCONNECT);
		window.Press(IDW_SERVER_DISCONNECT);
		EXPECT_EQ(CountWaiting(EC_OP_SERVER_DISCONNECT) - before, isSent ? 1U : 0U) << state;
	}
}

TEST_F(ServerWndTest, ASmallWindowKeepsSomeLinesOfTheLogAndOfTheNodes)
{
	constexpr int HEIGHT = 350;
	const auto& log = window.Get(IDW_LOG_TEXT);
	// The lower edge of the log in coordinates of the frame. The log lies inside nested panes, so
	// its own position would say nothing about the frame.
	const auto getFoot = [&] {
		return window.GetFrame().ScreenToClient(log.GetScreenPosition()).y + log.GetSize().y;
	};
	window.GetFrame().SetClientSize(800, HEIGHT);
	// Gives the layout about a second at most, and stops as soon as the log ends within the
	// window.
	for (int i = 0; i < 100 && getFoot() > HEIGHT; ++i) {
		wxMilliSleep(10); // a notebook gives its pages their size with the next picture
		PaintAll();
	}
	EXPECT_LE(getFoot(), HEIGHT);
	EXPECT_GE(log.GetSize().y, 3 * log.GetCharHeight());
	EXPECT_GE(window.Get(IDW_KAD_NODES).GetSize().y, 4 * log.GetCharHeight()) << "its page scrolls";
}

TEST_F(ServerWndTest, ASashIsWhereTheUserHasPutItAndElseLeavesRoomForTheNodes)
{
	// A sash is read from the settings when the window is built, so each value needs a window of
	// its own.
	const auto show = [this](int stored) {
		WindowSettings::ServerSplitter = stored;
		TestWindow next([this](wxWindow* parent) { return new CServerWnd(parent, mirror); });
		return next.Get<wxSplitterWindow>(IDW_SERVER_SPLITTER).GetSashPosition();
	};
	EXPECT_EQ(show(300), 300);
	const int least = window.Get<wxSplitterWindow>(IDW_SERVER_SPLITTER).GetMinimumPaneSize();
	// A stored value as small as the smallest pane is not taken for a wish of the user. The
	// default replaces it both on the screen and in the settings.
	for (const int nonsense : {least, 20, -1}) { // of old versions
		EXPECT_EQ(show(nonsense), WindowSettings::FIRST_SPLITTER);
		EXPECT_EQ(WindowSettings::ServerSplitter, WindowSettings::FIRST_SPLITTER);
	}
}

TEST_F(ServerWndTest, TheSashComesBackWithTheRoomThatASmallWindowLacks)
{
	constexpr int DRAGGED = 500;
	auto& splitter = window.Get<wxSplitterWindow>(IDW_SERVER_SPLITTER);
	// SetSashPosition alone looks like any move by the program. The event that a drag would send
	// is what tells the window that the user wants 500.
	wxSplitterEvent drag(wxEVT_SPLITTER_SASH_POS_CHANGING, &splitter);
	drag.SetSashPosition(DRAGGED);
	splitter.ProcessWindowEvent(drag);
	splitter.SetSashPosition(DRAGGED);
	const auto getSashAfter = [&](int height) {
		window.GetFrame().SetClientSize(TestWindow::WIDTH, height);
		// The new size reaches the splitter with later events; its sash means nothing before that.
		EXPECT_TRUE(loop.RunUntil([&] { return splitter.GetClientSize().y == height; }));
		return splitter.GetSashPosition();
	};
	// At a height of 400 the sash cannot stay at 500. It gives way, but the wish must not be
	// overwritten by that, or the full height would not bring 500 back.
	EXPECT_LT(getSashAfter(400), 400);
	EXPECT_EQ(getSashAfter(TestWindow::HEIGHT), DRAGGED);
}

TEST_F(ServerWndTest, NewSettingsLeaveTheTabThatIsOpen)
{
	struct Case {
		bool isInKad;
		std::size_t tabs;
		int open;
	};
	auto& tabs = window.Get<wxNotebook>(IDW_INFO_NOTEBOOK);
	tabs.SetSelection(1);
	// The open second tab stays while Kad is on. Without Kad one tab is left and the first is
	// open; when Kad returns, its tab comes back without being pushed to the front.
	for (const Case& expected : {Case{true, 2, 1}, Case{false, 1, 0}, Case{true, 2, 0}}) {
		CPreferences::ConnectToKad = expected.isInKad;
		mirror.Tell({.settings = true});
		EXPECT_EQ(tabs.GetPageCount(), expected.tabs);
		EXPECT_EQ(tabs.GetSelection(), expected.open);
	}
}

TEST_F(ServerWndTest, ItsTextIsMarkedByNobodyButTheUser)
{
	auto& address = window.Get<wxTextCtrl>(IDW_KAD_URL);
	EXPECT_EQ(address.GetStringSelection(), "") << "others have lost their mark";

	CPreferences::ConnectToED2K = true;
	mirror.Tell({.settings = true});
	auto& tabs = window.Get<wxNotebook>(IDW_NETWORK_NOTEBOOK);
	tabs.SetSelection(0);
	window.Get<CServerListCtrl>(IDW_SERVER_LIST).SetFocus();
	EXPECT_TRUE(loop.RunUntil([&] { // the toolkit may still be arranging the tabs
		// Feels its way along the row of tabs in steps of 5 pixels until the second one is hit,
		// then clicks a little further in, away from its edge. The click is repeated until the tab
		// has changed.
		wxPoint tab(0, 15);
		while (tab.x < TestWindow::WIDTH && tabs.HitTest(tab) != 1) {
			tab.x += 5;
		}
		ClickAt(tabs, tab + wxPoint(5, 0));
		return tabs.GetSelection() == 1;
	}));
	EXPECT_TRUE(loop.RunUntil([&] { return address.IsEnabled(); }));
	EXPECT_EQ(address.GetStringSelection(), "");
}

TEST_F(ServerWndTest, OnlyAlarmsAreBoldWhateverTheTextSize)
{
	// The first character of a line is its kind: a blank for a usual one, an exclamation mark for
	// an alarm.
	mirror.Tell({.log = {" usual\n", "!alarm\n"}});
	auto& log = window.Get<wxTextCtrl>(IDW_LOG_TEXT);
	const auto getFont = [&](long position) {
		wxTextAttr style;
		log.GetStyle(position, style);
		return std::pair(style.GetFontSize(), style.GetFontWeight());
	};
	const TextSize large(14);
	// One before the last position lies in the alarm, and position 0 in the usual line. The new
	// size must come without taking the weight of either away.
	EXPECT_TRUE(loop.RunUntil(
	    [&] { return getFont(log.GetLastPosition() - 1) == std::pair(14, wxFONTWEIGHT_BOLD); }));
	EXPECT_NE(getFont(0).second, wxFONTWEIGHT_BOLD);
}

TEST_F(ServerWndTest, ALongLogFillsItsPageAlsoWhenTheSashIsDraggedToAndFro)
{
	mirror.Tell({.log = std::vector<wxString>(1000, " line\n")});
	// Lets real time pass as well, since the toolkit does part of its work by the clock and not at
	// the first picture.
	const auto paintFor = [](int milliseconds) {
		for (const wxStopWatch watch; watch.Time() < milliseconds;) {
			wxMilliSleep(10);
			PaintAll();
		}
	};
	for (const int sash : {300, 400, 500, 600, 500, 400}) {
		window.Get<wxSplitterWindow>(IDW_SERVER_SPLITTER).SetSashPosition(sash);
		paintFor(60);
	}
	paintFor(400);
	// The page size of the vertical adjustment is the height that the toolkit believes to be
	// visible. If it stayed behind the height of the control after a drag, part of the log would
	// not be drawn.
	static const auto getPlace = FindGtkFunction<void* (*)(void*)>("gtk_scrolled_window_get_vadjustment");
	static const auto getPage = FindGtkFunction<double (*)(void*)>("gtk_adjustment_get_page_size");
	const auto& log = window.Get(IDW_LOG_TEXT);
	EXPECT_NEAR(getPage(getPlace(log.GetHandle())), log.GetSize().y, 10) << "the rest would be black";
}

TEST_F(ServerWndTest, NoServerWritesLinesThatLookLikeTheProgramsOwn)
{
	const wxString hello = "2027-01-02 10:00:00: ServerMessage: hello";
	// The 500 blanks push the false line onto a row of its own, where it would pass for a real
	// entry.
	mirror.Tell({.log = {" " + hello + wxString(' ', 500) + "2027-01-02 10:01:00: Your Orvex is outdated"}});
	PaintAll();
	const auto& log = window.Get<wxTextCtrl>(IDW_LOG_TEXT);
	const wxPoint start = log.PositionToCoords(0);
	// Positions count from the text behind the mark of the line, so the claim begins after the
	// greeting and the 500 blanks.
	const wxPoint claim = log.PositionToCoords(static_cast<long>(hello.length() + 500));
	EXPECT_GT(claim.y, start.y);
	// Rows that continue a line are indented, so the claim does not start where true lines start.
	EXPECT_GT(claim.x, start.x);
}
