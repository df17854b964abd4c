/*
 * Checks the main window inside the test's own process, with no daemon. Commands, keys and clicks
 * go in from one side and tags, as a daemon would send them, from the other; what the window asks
 * of the daemon waits in the fake core, where the tests read it. Sizes and labels count only after
 * the toolkit has had its turn, so tests call PaintAll or run the loop before they look.
 */
#include "gui/window/TarvoDlg.h"

#include <gtest/gtest.h>
#include <wx/notebook.h>
#include <wx/stattext.h>
#include <wx/textctrl.h>
#include <wx/toolbar.h>

#include "app/UserEvents.h"
#include "gui/list/VarkListCtrl.h"
#include "gui/mirror/DescribedTags.h"
#include "gui/mirror/WindowTest.h"
#include "gui/search/SearchIds.h"
#include "gui/transfers/TransferIds.h"
#include "gui/widgets/GtkFunction.h"
#include "support/window/Answers.h"
#include "support/window/Controls.h"
#include "support/window/Hands.h"
#include "support/window/Screen.h"
#include "support/window/Spoken.h"

namespace {

// Each test gets a fresh window. Its last argument is what it calls to end the program; here that
// only counts, so a window can be closed several times in a test. Destroy merely schedules the
// deletion, and the PaintAll after it lets this happen while the mirror still exists. A test that
// destroys the window itself must put a new one in its place.
class TarvoDlg : public WindowTest {
protected:
	TarvoDlg() { PaintAll(); }
	~TarvoDlg() override
	{
		window->Destroy();
		PaintAll();
	}

	void Command(int id)
	{
		// Sends what a click on the tool would send, but leaves the tool's own state alone. The
		// window has to set that itself.
		wxCommandEvent event(wxEVT_TOOL, id);
		window->ProcessWindowEvent(event);
		PaintAll();
	}

	int exits = 0;
	CtarvoDlg* window = new CtarvoDlg(mirror, "900x700+10+10", [this] { ++exits; });
};

} // namespace

TEST_F(TarvoDlg, EachToolShowsItsPage)
{
	EXPECT_EQ(window->GetActivePage(), Page::Transfers);
	Command(IDT_SEARCH);
	EXPECT_EQ(window->GetActivePage(), Page::Search);
	// A second click on the same tool must not release it.
	Command(IDT_SEARCH);
	EXPECT_TRUE(window->GetToolBar()->GetToolState(IDT_SEARCH));
	EXPECT_FALSE(window->GetToolBar()->GetToolState(IDT_TRANSFERS));
}

TEST_F(TarvoDlg, TheToolOfTheSearchPageHidesAndShowsTheBarForLinks)
{
	const auto isThere = [this] { return window->FindWindow(IDW_FAST_LINKS)->IsShownOnScreen(); };
	for (const bool isWantedEverywhere : {false, true}) {
		CPreferences::FastED2KLinksHandler = isWantedEverywhere;
		// Coming from another page always brings the bar, even if it was hidden before; each
		// further click on the tool turns it off or on. With the preference set, it is there
		// throughout.
		for (const auto& [tool, isExpected] : std::initializer_list<std::pair<int, bool>>{
		         {IDT_TRANSFERS, false}, {IDT_SEARCH, true}, {IDT_SEARCH, false}, {IDT_SEARCH, true},
		         {IDT_SEARCH, false}, {IDT_TRANSFERS, false}, {IDT_SEARCH, true}}) {
			Command(tool);
			EXPECT_EQ(isThere(), isExpected || isWantedEverywhere) << tool;
		}
	}
}

TEST_F(TarvoDlg, APageOpensWithTheFocusInItsList)
{
	for (const int tool : {IDT_SHARED_FILES, IDT_TRANSFERS}) {
		Command(tool);
		const wxWindow* focus = wxWindow::FindFocus();
		ASSERT_NE(focus, nullptr);
		// The focus is in the inner window of the list, so the list is its parent.
		EXPECT_NE(dynamic_cast<const CVarkListCtrl*>(focus->GetParent()), nullptr) << focus->GetName();
	}
	Command(IDT_STATISTICS);
	EXPECT_EQ(wxWindow::FindFocus(), window->FindWindow("statTree"));
	for (int i = 0; i < 2; ++i) {
		Command(IDT_SEARCH);
		EXPECT_EQ(wxWindow::FindFocus(), window->FindWindow(IDW_SEARCH_NAME));
		window->FindWindow(IDW_SEARCH_EXTENDED)->SetFocus(); // also who is elsewhere on the page comes back
	}
}

TEST_F(TarvoDlg, ShortcutsWorkAfterAButtonHasDisabledItself)
{
	Command(IDT_SEARCH);
	TypeInto(*window, IDW_SEARCH_NAME, "plums");
	PaintAll();
	wxWindow& reset = *window->FindWindow(IDW_SEARCH_RESET);
	// The button has the focus when it disables itself. Keys go to the focus, so the shortcut
	// below would be lost if it stayed there.
	ClickAt(reset, {5, 5});
	ASSERT_FALSE(reset.IsEnabled());
	PressKeyAtFocus(*window, '1', wxMOD_ALT);
	EXPECT_NE(window->GetActivePage(), Page::Search);
}

TEST_F(TarvoDlg, AKeyConnectsUnlessThereIsNoNetwork)
{
	for (const bool hasNetwork : {false, true}) {
		CPreferences::ConnectToKad = hasNetwork;
		// The preference changes without word to the window, so the tool is set by hand to match.
		window->GetToolBar()->EnableTool(IDT_CONNECT, hasNetwork);
		PressKeyAtFocus(*window, '0', wxMOD_ALT);
		// I2P comes first, as the request to connect the networks follows it.
		EXPECT_EQ(core.GetWaiting(),
		    hasNetwork ? std::vector<uint8_t>({EC_OP_I2P_CONNECT, EC_OP_CONNECT}) : std::vector<uint8_t>());
	}
}

TEST_F(TarvoDlg, TheToolForConnectingIsRightAlsoBehindADialog)
{
	const auto tell = [this](uint32_t state) { TellStatistics({CECTag(EC_TAG_CONNSTATE, state)}); };
	tell(0);
	wxString label;
	// Acts while ShowModal below is waiting, so the label is read with the dialog still open.
	// Without EndModal the test would never get past it.
	const DialogUser user([&](wxDialog& dialog) {
		tell(EC_STATE_KAD_RUNNING | EC_STATE_KAD_CONNECTED);
		label = window->GetToolBar()->FindById(IDT_CONNECT)->GetLabel();
		dialog.EndModal(wxID_OK);
	});
	wxDialog(window, wxID_ANY, "").ShowModal();
	EXPECT_TRUE(label.Contains("Disconnect")) << label;
}

TEST_F(TarvoDlg, ScreenReadersHaveANameForEachField)
{
	EXPECT_EQ(FindUnspoken(*window), "");
}

TEST_F(TarvoDlg, ScreenReadersHearWhichPageOpensAndWhatHasHappened)
{
	Command(IDT_SHARED_FILES);
	EXPECT_NE(GetSpokenAroundFocus(*window).find("\nShared files\n"), std::string::npos);
	std::string news;
	HearNews(*wxWindow::FindWindowByName("infoLabel", window), news);
	// The exclamation mark only marks the line as important and must not be spoken.
	window->AddLogLine("!The disk is full.");
	EXPECT_EQ(news, "The disk is full.");
}

TEST_F(TarvoDlg, ScreenReadersCallADialogByItsTitle)
{
	auto* dialog = new wxDialog(window, wxID_ANY, "Preferences");
	dialog->Show();
	PaintAll();
	EXPECT_EQ(GetLabelFor(*dialog), "");
}

TEST_F(TarvoDlg, OnlyYesEndsTheProgram)
{
	CPreferences::ConfirmExit = true;
	for (const auto& [answer, count] : {std::pair{wxID_NO, 0}, {wxID_CANCEL, 0}, {wxID_YES, 1}}) {
		int calls = 0; // he may choose "Exit" in the tray's menu, too
		// Closes the window again while its question is open. The count lets this happen once, or
		// each answer would close it anew; there must still be just one question.
		const Answers answers(answer, [&] { ++calls == 1 && window->Close(); });
		window->Close();
		EXPECT_EQ(answers.texts.size(), 1);
		EXPECT_EQ(exits, count);
	}
	const Answers no(wxID_NO);
	// A forced close can't be refused, so the waiting no is never asked for.
	window->Close(true);
	EXPECT_EQ(exits, 2) << "whoever logs out isn't asked";
	CPreferences::ConfirmExit = false;
	window->Close();
	EXPECT_EQ(exits, 3);
}

TEST_F(TarvoDlg, AWindowThatOnlyHidesCanAlwaysComeBack)
{
	CPreferences::HideOnClose = true;
	window->Close();
	EXPECT_EQ(exits, 0);
	EXPECT_TRUE(window->IsShown()); // minimised: there is no tray
	window->ShowAgain();
	EXPECT_TRUE(window->IsShown());
	// Unlike closing, this command ends the program although the window is set to hide.
	Command(wxID_EXIT);
	EXPECT_EQ(exits, 1);
}

TEST_F(TarvoDlg, AMinimisedWindowComesBackAsWideAsItWas)
{
	const int width = window->GetMinSize().x;
	window->SetIconizeState(true); // nobody manages the windows of this screen
	// A rate this long would widen the foot if the window were laid out while minimised.
	TellStatistics({CECTag(EC_TAG_STATS_UL_SPEED, 123'456'789'012U)});
	window->SetIconizeState(false);
	EXPECT_EQ(window->GetMinSize().x, width);
}

TEST_F(TarvoDlg, APageKeepsItsSizeWhenTheSettingsChangeWhileTheWindowIsMinimised)
{
	const wxWindow& lists = *window->FindWindow(IDW_TRANSFER_SPLITTER);
	const wxSize size = lists.GetSize();
	window->SetIconizeState(true);
	// Nothing has changed here, so this message must leave the page alone. The next one brings a
	// real change, which has to take effect once the window is back.
	mirror.Tell({.settings = true});
	EXPECT_EQ(lists.GetSize(), size);
	CPreferences::FastED2KLinksHandler = !CPreferences::FastED2KLinksHandler;
	mirror.Tell({.settings = true});
	window->SetIconizeState(false);
	EXPECT_NE(lists.GetSize().y, size.y) << "the bar for links has come or gone";
}

TEST_F(TarvoDlg, AWindowThatWasWideCanBecomeNarrowAgain)
{
	constexpr int WIDE = 1250;
	window->SetSize(WIDE, 700);
	Command(IDT_STATISTICS);
	// The tree has to work out its size afresh while it is wide. If its present width counted as
	// needed, the window could never shrink again.
	window->FindWindow("statTree")->InvalidateBestSize(); // as when a text beside it changes
	TellStatistics({CECTag(EC_TAG_STATS_UL_SPEED, 123'456U)});
	EXPECT_LT(window->GetMinSize().x, WIDE - 200);
}

TEST_F(TarvoDlg, WhatNeedsRoomForAWhileLeavesItAfterwards)
{
	const wxSize least = window->GetMinSize();
	const auto showRate = [&](uint64_t rate) {
		TellStatistics({CECTag(EC_TAG_STATS_UL_SPEED, rate), CECTag(EC_TAG_STATS_DL_SPEED, rate)});
	};
	showRate(123'456'789'012'345'678U);
	EXPECT_GT(window->GetMinSize().x, least.x);
	showRate(0);
	EXPECT_EQ(window->GetMinSize(), least);
	{
		// Holds for the block only. The toolkit tells of a new text size through the event loop,
		// hence the waiting both here and after the block.
		const TextSize large(14);
		EXPECT_TRUE(loop.RunUntil([&] { return window->GetMinSize().y > least.y; }));
	}
	EXPECT_TRUE(loop.RunUntil([&] { return window->GetMinSize() == least; }));
}

TEST_F(TarvoDlg, ItsFootHasRoomForTheRatesAlsoWhileItWaitsBehindAnotherWindow)
{
	// Shares the mirror with the first window, so the rates below reach both, but this one isn't
	// active.
	auto* other = new CtarvoDlg(mirror, "900x700+10+10", [] {});
	ASSERT_FALSE(other->IsActive());
	TellStatistics({CECTag(EC_TAG_STATS_DL_SPEED, 123'456'789U)});
	const auto getPlace = [&](const char* name) {
		return wxWindow::FindWindowByName(name, other)->GetRect();
	};
	// The rates must end before the picture of the connection begins.
	EXPECT_LT(getPlace("speedLabel").GetRight(), getPlace("connImage").x);
	other->Destroy();
}

TEST_F(TarvoDlg, ItsFootShowsTheNetworksAlsoInATileThatIsTooNarrowForAll)
{
	auto* tile = new CtarvoDlg(mirror, "800x700+10+10", [] {});
	ASSERT_FALSE(tile->IsActive()) << "or it would become wider";
	Tell({WithChildren(CECEmptyTag(EC_TAG_SERVER),
	    {WithChildren(CECTag(EC_TAG_SERVER, 7U), {CECTag(EC_TAG_SERVER_NAME, wxString('n', 60))})})});
	// The long name appears only when connected to server 7, and the long rate competes with it
	// for the same 800 pixels.
	TellStatistics({CECTag(EC_TAG_STATS_UL_SPEED, 123'456'789U),
	    WithChildren(CECTag(EC_TAG_CONNSTATE, unsigned{EC_STATE_ED2K_CONNECTED}),
	        {CECTag(EC_TAG_SERVER, 7U), CECTag(EC_TAG_ED2K_ID, 1U)})});
	const wxWindow* networks = wxWindow::FindWindowByName("connLabel", tile);
	// At least as wide as its text, so nothing is cut off.
	EXPECT_GE(networks->GetSize().x, networks->GetTextExtent(networks->GetLabel()).x);
	tile->Destroy();
}

TEST_F(TarvoDlg, AServerWithWideLettersInItsNameDoesNotWidenTheWindow)
{
	const auto getWidthWith = [this](const wxString& name) {
		Tell({WithChildren(CECEmptyTag(EC_TAG_SERVER),
		    {WithChildren(CECTag(EC_TAG_SERVER, 7U), {CECTag(EC_TAG_SERVER_NAME, name)})})});
		// Goes through the disconnected state, so that each name is shown by a new connection.
		for (const unsigned state : {0U, unsigned{EC_STATE_ED2K_CONNECTED}}) {
			TellStatistics({WithChildren(
			    CECTag(EC_TAG_CONNSTATE, state), {CECTag(EC_TAG_SERVER, 7U), CECTag(EC_TAG_ED2K_ID, 1U)})});
		}
		PaintAll();
		return window->GetMinSize().x;
	};
	const int usual = getWidthWith(wxString('n', 40));
	// U+FDFD is a whole phrase in one character and many times as wide as an n. Cutting the name
	// by its number of letters would not be enough.
	EXPECT_LT(getWidthWith(wxString(L'\uFDFD', 40)), usual + 20 * window->GetCharWidth());
}

TEST_F(TarvoDlg, LabelsGetTheRoomOfANewTextSize)
{
	Command(IDT_SEARCH);
	const wxWindow* networks = wxWindow::FindWindowByName("connLabel", window);
	const wxWindow* name = wxWindow::FindWindowByLabel("Name:", window);
	// Stays until the end of the test. One label is in the foot and one on a page, and both have
	// to grow with their text.
	const TextSize large(20);
	for (const wxWindow* label : {networks, name}) {
		const auto isWhole = [label] {
			return label->GetSize().x >= label->GetTextExtent(label->GetLabel()).x;
		};
		EXPECT_TRUE(loop.RunUntil(isWhole)) << label->GetLabel();
	}
}

TEST_F(TarvoDlg, FieldsKeepTheirHeightHoweverOftenTheirPageIsShown)
{
	Command(IDT_SEARCH);
	const wxWindow& name = *window->FindWindow(IDW_SEARCH_NAME);
	const int height = name.GetSize().y;
	// If a little height were added at each visit, several rounds would make it visible.
	for (int i = 0; i < 3; ++i) {
		Command(IDT_STATISTICS);
		Command(IDT_SEARCH);
		EXPECT_EQ(name.GetSize().y, height);
	}
}

TEST_F(TarvoDlg, NothingIsPaintedWhileNothingHappens)
{
	using Connect = unsigned long (*)(void*, const char*, void (*)(), void*, void*, int);
	// Static, because a function handed to the toolkit as a plain pointer can capture nothing.
	static int paints;
	constexpr auto onPaint = +[](void*, void*, void*) {
		++paints;
		return 0; // the toolkit goes on
	};
	wxWindow* label = wxWindow::FindWindowByName("downloadsLabel", window);
	// Listens to the toolkit's own signal and thus counts each drawing of the label, whoever
	// causes it.
	FindGtkFunction<Connect>("g_signal_connect_data")(
	    label->GetHandle(), "draw", reinterpret_cast<void (*)()>(onPaint), nullptr, nullptr, 0);
	label->Refresh();
	EXPECT_TRUE(loop.RunUntil([&] { return paints > 0; })) << "or nobody would notice";
	// Lets the drawing from the start run out before the count begins again.
	loop.RunFor(std::chrono::milliseconds(300));
	paints = 0;
	loop.RunFor(std::chrono::milliseconds(500));
	EXPECT_LE(paints, 2);
}

TEST_F(TarvoDlg, ANarrowFootSaysWhatHasHappenedInPlaceOfWhen)
{
	const auto& foot = dynamic_cast<wxStaticText&>(*wxWindow::FindWindowByName("infoLabel", window));
	for (const wxString& event : {wxString("Ready"), "Downloading " + wxString('x', 200)}) {
		window->AddLogLine("!2027-01-01 12:00:00: " + event);
		// \"Ready\" fits with its time. The long one doesn't, and it is the time that goes, not
		// the end of the text.
		EXPECT_EQ(foot.GetLabelText().StartsWith("2027"), event == "Ready") << event;
		EXPECT_TRUE(foot.GetLabelText().EndsWith(event)) << event;
	}
}

TEST_F(TarvoDlg, LinksGoToTheDaemonLineByLineForTheCategoryThatIsShown)
{
	mirror.preferences.AddCat({.incomingDir = {}, .title = "Films", .comment = {}});
	mirror.Tell({.categories = true});
	// The first tab stands for all files, so 1 is the new category.
	GetControl<wxNotebook>(*window, IDW_CATEGORY_NOTEBOOK).SetSelection(1);
	TypeInto(*window, IDW_FAST_LINKS, " a \n\n b");
	PressButton(*window, IDW_COMMIT_LINKS);
	// Three lines give two requests: blanks around a link are dropped and an empty line isn't
	// sent.
	EXPECT_EQ(core.GetWaiting(), (std::vector<uint8_t>{EC_OP_ADD_LINK, EC_OP_ADD_LINK}));
	// The link carries the number of the category and, inside it, the title.
	EXPECT_EQ(Describe(core.TakeLast().GetChildren()), "0000='b'{030f=1{1180='Films'}}");
	EXPECT_TRUE(GetControl<wxTextCtrl>(*window, IDW_FAST_LINKS).IsEmpty());
}

TEST_F(TarvoDlg, LinksAreFoundHoweverAWebPageHasThem)
{
	const wxString one = "ed2k://|file|a b|1|2|/";
	const wxString two = "magnet:?dn=d";
	// The links may touch each other, follow a name and a tab, stand in the quotes of HTML or have
	// %7C for each bar. Each text must give exactly two requests.
	for (const wxString& text : {one + " " + two, one + two, "Name\t" + one + "\nOther\t" + two,
	         "<a href=\"" + one + "\">a</a><a href=\"" + two, "ed2k://%7Cfile%7Ca%7C1%7C2%7C/" + two}) {
		TypeInto(*window, IDW_FAST_LINKS, text);
		PressButton(*window, IDW_COMMIT_LINKS);
		EXPECT_EQ(core.GetWaiting().size(), 2) << text; // nothing around them
		EXPECT_EQ(Describe(core.TakeLast().GetChildren()), "0000='magnet:?dn=d'{030f=0}") << text;
	}
}

TEST_F(TarvoDlg, ThousandsOfLinksAreNotAddedByOneCarelessPaste)
{
	wxString links;
	for (int i = 0; i < 5000; ++i) {
		links << "link " << i << '\n';
	}
	TypeInto(*window, IDW_FAST_LINKS, links);
	// The no comes first: it must send nothing and leave the field as it was, since the yes then
	// sends the same 5000 lines.
	for (const int answer : {wxID_NO, wxID_YES}) {
		const Answers answers(answer);
		PressButton(*window, IDW_COMMIT_LINKS);
		EXPECT_EQ(answers.texts.size(), 1);
		EXPECT_EQ(core.GetWaiting().size(), answer == wxID_YES ? 5000 : 0);
	}
}

TEST_F(TarvoDlg, WithoutAConnectionItSaysSoAndKeepsWhatWasTyped)
{
	core.isConnected = false;
	// Both steps are needed: the flag is what the core answers when asked, and this call tells the
	// window.
	mirror.OnConnectionBroken();
	const auto rates = [this] { return wxWindow::FindWindowByName("speedLabel", window)->GetLabel(); };
	EXPECT_EQ(rates(), "Not connected");
	const Answers ok(wxID_OK);
	auto& links = GetControl<wxTextCtrl>(*window, IDW_FAST_LINKS);
	links.SetValue("ed2k://");
	PressButton(*window, IDW_COMMIT_LINKS);
	EXPECT_EQ(ok.texts.size(), 1);
	EXPECT_EQ(links.GetValue(), "ed2k://");
	EXPECT_TRUE(core.GetWaiting().empty());

	core.isConnected = true;
	mirror.OnConnectionBack(false);
	EXPECT_EQ(rates(), "Up: 0.0 | Down: 0.0");
}

TEST_F(TarvoDlg, RunsTheUsersCommandsOnceWhenADownloadEnds)
{
	const std::string program = home.File("note");
	// Appends its arguments to a file beside itself, one line for each run.
	WriteWholeFile(program, "#!/bin/sh\necho \"$*\" >> \"$0.txt\"\n");
	std::filesystem::permissions(program, std::filesystem::perms::owner_all);
	CUserEvents::UseGUICommands();
	for (const auto& [event, text] : {std::pair{CUserEvents::DownloadCompleted, " complete %FILE"},
	         {CUserEvents::ErrorOnCompletion, " failed %FILE"}}) {
		*CUserEvents::GetGUIEnableVar(event) = true;
		*CUserEvents::GetGUICommandVar(event) = wxString::FromUTF8(program + text);
	}
	// File 8 comes along in each message by its number alone, with nothing new about it.
	const auto tell = [&](uint32_t id, PartFileStatus status, const char* place) {
		Tell({WithChildren(CECTag(EC_TAG_PARTFILE, id),
		          {CECTag(EC_TAG_PARTFILE_NAME, "a.avi"),
		              CECTag(EC_TAG_PARTFILE_STATUS, static_cast<uint8_t>(status)),
		              CECTag(EC_TAG_KNOWNFILE_FILENAME, place)}),
		    CECTag(EC_TAG_PARTFILE, 8U)});
	};
	using enum PartFileStatus;
	tell(8, Complete, "/old"); // before we came
	tell(7, Ready, "/temp/001.part");
	// The change to the error runs the command. Its %FILE is the part file, as there is no
	// finished one yet.
	tell(7, Error, "/temp/001.part");
	const auto getNotes = [&] {
		return std::filesystem::exists(program + ".txt") ? ReadWholeFile(program + ".txt") : "";
	};
	EXPECT_TRUE(loop.RunUntil([&] { return getNotes() == "failed /temp/001.part\n"; })) << getNotes();
	// A second error of the same download gives no second note, and neither does the repeated
	// completion. The finished file is named by its folder and name together.
	tell(7, Completing, "/temp/001.part");
	tell(7, Error, "/temp/001.part");
	tell(7, Complete, "/in");
	tell(7, Complete, "/in");
	EXPECT_TRUE(loop.RunUntil([&] { return getNotes() == "failed /temp/001.part\ncomplete /in/a.avi\n"; }))
	    << getNotes();
	*CUserEvents::GetGUIEnableVar(CUserEvents::DownloadCompleted) = false;
	*CUserEvents::GetGUIEnableVar(CUserEvents::ErrorOnCompletion) = false;
}

TEST_F(TarvoDlg, ALongLinkStaysInOneLineWhichTheToolkitWouldBreakForSeconds)
{
	constexpr long LENGTH = 10'000;
	Command(IDT_SEARCH);
	auto& links = GetControl<wxTextCtrl>(*window, IDW_FAST_LINKS);
	links.SetValue(wxString('x', LENGTH));
	PaintAll();
	// The last letter lies at the same height as the first, so the line wasn't wrapped.
	EXPECT_EQ(links.PositionToCoords(LENGTH).y, links.PositionToCoords(0).y);
}

TEST_F(TarvoDlg, OnlyWhatTheUserHasArrangedIsStored)
{
	const auto store = [&] {
		EXPECT_TRUE(CPreferences::SavePreferences());
		return ReadWholeFile(home.File("remote.conf"));
	};
	const std::string before = store();
	Command(IDT_SHARED_FILES); // and no other page
	// Destroying the window is the moment when it could store its layout. A visit to a page alone
	// must leave the file as it was, byte for byte.
	window->Destroy();
	PaintAll();
	EXPECT_EQ(store(), before);

	// Goes into the member, since the fixture will destroy whatever is there.
	window = new CtarvoDlg(mirror, "900x700+10+10", [] {});
	PaintAll();
	// This is a choice of the user, so now the file has to differ.
	PressButton(*window, IDW_TOGGLE_CLIENT_LIST);
	EXPECT_NE(store().find("ShowClientList=0"), std::string::npos);
	EXPECT_NE(store(), before);
}
