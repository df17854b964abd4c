#include "gui/settings/PrefsUnifiedDlg.h"

#include <algorithm>

#include <gtest/gtest.h>
#include <wx/checklst.h>
#include <wx/listctrl.h>
#include <wx/simplebook.h>
#include <wx/spinctrl.h>

#include "app/ProgramPaths.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/SettingsDaemon.h"
#include "gui/mirror/WindowConfig.h"
#include "gui/settings/DirectoryTreeCtrl.h"
#include "gui/settings/SettingIds.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"
#include "support/window/Answers.h"
#include "support/window/Hands.h"
#include "support/window/Screen.h"
#include "support/window/Spoken.h"

namespace {

// Builds the dialog on a mirror of the fake daemon and listens to that mirror as the pages do. The
// order of the members matters: the window comes after the mirror and the dialog pointer, because
// MakePage uses both while the window is built.
class PrefsDialog : public testing::Test, private CObserver<MirrorChanges> {
protected:
	// Registered in the body, when toldToolbars exists as well.
	PrefsDialog() { mirror.AddObserver(this); }

	wxWindow* MakePage(wxWindow* parent)
	{
		dialog = new PrefsUnifiedDlg(parent, mirror);
		return new wxPanel(parent);
	}
	// The dialog shows itself only after the daemon has answered, hence Settle before the check.
	void Open()
	{
		dialog->Open();
		Settle();
		ASSERT_TRUE(dialog->IsShown());
	}
	// For buttons that end the dialog. Those that leave it open, or that must not be answered yet,
	// go through window.Press.
	void Press(int button)
	{
		window.Press(button);
		Settle();
		EXPECT_FALSE(dialog->IsShown());
	}
	void Settle()
	{
		daemon.AnswerAll();
		PaintAll();
	}
	/// As a click does.
	void Tick(int checkBox, bool on)
	{
		// SetValue sends no event, so the handlers would miss the tick without the one made here.
		// The updates afterwards let controls that depend on the box turn grey or usable at once.
		auto& control = window.Get<wxCheckBox>(checkBox);
		control.SetValue(on);
		wxCommandEvent event(wxEVT_CHECKBOX, checkBox);
		event.SetEventObject(&control);
		control.ProcessWindowEvent(event);
		window.GetFrame().UpdateWindowUI(wxUPDATE_UI_RECURSE);
		dialog->UpdateWindowUI(wxUPDATE_UI_RECURSE);
	}
	// Empties the daemon's list as well, so a second call returns only what has come since the
	// first.
	std::vector<int> GetCommands()
	{
		std::vector<int> opcodes;
		for (const CECPacket& command : std::exchange(daemon.commands, {})) {
			opcodes.push_back(command.GetOpCode());
		}
		return opcodes;
	}

	EventLoop loop;
	TempDir home;
	WindowConfig config{home};
	SettingsDaemon daemon;
	CMirror mirror{daemon};
	Answers boxes{wxID_OK};
	PrefsUnifiedDlg* dialog = nullptr;
	TestWindow window{[this](wxWindow* parent) { return MakePage(parent); }};
	std::vector<bool> toldToolbars; ///< whether upright, each time that pages hear of new settings

private:
	void ReceiveNotification(CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes) override
	{
		// Notes the value at the moment of the news, so that a change which is taken back later
		// can still be seen.
		if (changes.settings) {
			toldToolbars.push_back(CPreferences::VerticalToolbar);
		}
	}
};

} // namespace

TEST_F(PrefsDialog, OkWithoutAChangeSendsAndSaysNothing)
{
	// The second round starts from what the first Ok left behind, which must not look like a
	// change either.
	for (int i = 0; i < 2; ++i) {
		Open();
		Press(IDW_PREFERENCES_OK);
	}
	EXPECT_EQ(GetCommands(), std::vector<int>());
	EXPECT_EQ(boxes.texts, std::vector<wxString>());
}

TEST_F(PrefsDialog, WhoeverWaitsForThemHearsThatTheConnectionHasBroken)
{
	const CapturedLog log;
	// Not the fixture's Open, which would demand that the dialog appears. The connection breaks
	// between the question and the answer.
	dialog->Open();
	daemon.isGone = true;
	Settle();
	EXPECT_FALSE(dialog->IsShown());
	EXPECT_EQ(log.Lines(), std::vector<std::string>{"gone (Preferences)"});
}

TEST_F(PrefsDialog, ScreenReadersHearThePagesAndEachField)
{
	Open();
	// The focus is in the list of pages after opening, so Down leads to the second page.
	PressKey(*wxWindow::FindFocus(), WXK_DOWN);
	EXPECT_EQ(GetSpokenAtFocus(*dialog), "I2P Connection");
	EXPECT_EQ(FindUnspoken(*dialog), "");
}

TEST_F(PrefsDialog, ArrowKeysGoThroughTheEvents)
{
	Open();
	auto& pages = window.Get<wxListCtrl>(IDW_PAGE_LIST);
	pages.SetItemState(pages.FindItem(-1, "Events"), wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
	Settle();
	auto& events = window.Get<wxListBox>(IDW_EVENT_LIST);
	// Home puts the selection on 0, and two steps down make it 2. The steps go to whatever has the
	// focus, so they also show that the list keeps it.
	PressKey(events, WXK_HOME);
	PressKeyAtFocus(*dialog, WXK_DOWN);
	PressKeyAtFocus(*dialog, WXK_DOWN);
	EXPECT_EQ(events.GetSelection(), 2);
}

TEST_F(PrefsDialog, PagesThatNobodyHasLookedAtYetAreThereTheSecondTime)
{
	const WindowManager manager;
	// Gives the real window manager and the toolkit time to show and paint the window.
	const auto letItRest = [&] { loop.RunFor(std::chrono::milliseconds(400)); };
	for (int i = 0; i < 2; ++i) {
		dialog->Hide();
		letItRest();
		dialog->Open();
		daemon.AnswerAll();
		letItRest();
	}
	auto& pages = window.Get<wxListCtrl>(IDW_PAGE_LIST);
	// The book with the pages has no id here and is found as the neighbour of the list.
	const auto& book = dynamic_cast<wxSimplebook&>(*pages.GetNextSibling());
	for (int i = 0; i < pages.GetItemCount(); ++i) {
		pages.SetItemState(i, wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
		// A page that was never painted would have only a few colours.
		EXPECT_GT(TakePicture(*book.GetCurrentPage()).CountColours(), 20) << pages.GetItemText(i);
	}
}

TEST_F(PrefsDialog, ANewRouterIsUsedAtOnce)
{
	Open();
	window.Get<wxTextCtrl>(IDW_I2P_ADDRESS).SetValue("10.0.0.7");
	Press(IDW_PREFERENCES_OK);
	// The order counts: the daemon must have the new address before it connects again.
	EXPECT_EQ(GetCommands(), std::vector<int>({EC_OP_SET_PREFERENCES, EC_OP_I2P_RECONNECT}));
	EXPECT_EQ(daemon.Get(EC_TAG_PREFS_I2P, EC_TAG_I2P_SERVER_IP).GetStringData(), "10.0.0.7");
	EXPECT_EQ(daemon.groups[EC_TAG_PREFS_I2P].GetTagByName(EC_TAG_I2P_SERVER_INTERNAL), nullptr);
	ASSERT_EQ(boxes.texts.size(), 1);
	EXPECT_EQ(boxes.texts[0],
	    "Network will be restarted to enable these changes:\n\n- I2P server's client IP changed.\n");
}

TEST_F(PrefsDialog, TheConfigurationChangesItsPlaceOnlyWhereTheOtherOneHasOne)
{
	const auto& box = window.Get<wxCheckBox>(IDW_PER_USER);
	Open();
	// No configuration lies beside the program yet, so the box stays disabled until the file below
	// exists.
	EXPECT_FALSE(box.IsThisEnabled()) << "the next start would be that of a stranger";
	Press(IDW_PREFERENCES_CANCEL);
	const CPath other(JoinPaths(GetExecutableDir(), "orvex.conf"));
	ASSERT_TRUE(other.CreateFile());
	Open();
	EXPECT_TRUE(box.IsThisEnabled());
	// Lies beside the test program and not in the temporary home, so it would stay for later
	// tests.
	CPath::RemoveFile(other);
}

TEST_F(PrefsDialog, WhatTheDaemonDoesNotTakeIsTold)
{
	Open();
	// The daemon keeps "/films" where "/nowhere" was sent, and the dialog notices the difference
	// when it compares.
	daemon.onSet = [&] {
		daemon.Set(EC_TAG_PREFS_DIRECTORIES, CECTag(EC_TAG_DIRECTORIES_INCOMING, "/films"));
	};
	window.Get<wxTextCtrl>(IDW_INCOMING).SetValue("/nowhere");
	Press(IDW_PREFERENCES_OK);
	EXPECT_EQ(GetCommands(), std::vector<int>({EC_OP_SET_PREFERENCES, EC_OP_RELOAD_SHARED_FILES}));
	EXPECT_EQ(boxes.texts,
	    std::vector<wxString>({"The daemon has not taken these settings as they were:\n\n- Incoming\n"}));
}

TEST_F(PrefsDialog, UntilTheDaemonAnswersOkCanBeTakenBackAndCountsOnce)
{
	// The first Ok stays unanswered when the second button comes. Cancel then leaves nothing sent
	// at all, and a second Ok still gives one command rather than two. The nick counts as a change
	// in the second round too, because the first one was cancelled.
	for (const auto& [second, commands] : std::vector<std::pair<int, std::vector<int>>>{
	         {IDW_PREFERENCES_CANCEL, {}}, {IDW_PREFERENCES_OK, {EC_OP_SET_PREFERENCES}}}) {
		Open();
		window.Get<wxTextCtrl>(IDW_NICK).SetValue("Ann");
		window.Press(IDW_PREFERENCES_OK);
		Press(second);
		EXPECT_EQ(GetCommands(), commands);
	}
}

TEST_F(PrefsDialog, EnterInTheListOfPagesTakesTheSettings)
{
	Open();
	window.Get<wxTextCtrl>(IDW_INCOMING).SetValue("/films");
	// Setting the text above doesn't move the focus, so the key reaches the list of pages and must
	// work like Ok.
	PressKeyAtFocus(*dialog, WXK_RETURN);
	Settle();
	EXPECT_FALSE(dialog->IsShown());
	EXPECT_EQ(CPreferences::IncomingDir, CPath("/films"));
}

TEST_F(PrefsDialog, SharedFoldersThatTheDaemonDoesNotTakeAreToldAsSuch)
{
	Open();
	// The daemon answers with an empty list of shared folders. The box names the setting and not
	// the folder, whose name even has a line break in it.
	daemon.onSet = [&] { daemon.Set(EC_TAG_PREFS_DIRECTORIES, CECTag(EC_TAG_DIRECTORIES_SHARED, 0U)); };
	window.Get<CDirectoryTreeCtrl>(IDW_SHARED_FOLDERS)
	    .SetSharedDirectories(CSharedFolders({CPath("/films\nand songs")}));
	Press(IDW_PREFERENCES_OK);
	EXPECT_EQ(boxes.texts,
	    std::vector<wxString>({"The daemon has not taken these settings as they were:\n\n- Shared\n"}));
}

TEST_F(PrefsDialog, NothingMustStartAnewForWhatTheDaemonRefuses)
{
	Open();
	// The daemon stays with its old address, so the box may report the refusal but must not
	// announce a restart, as it would for a value that was taken.
	daemon.onSet = [&] {
		daemon.Set(EC_TAG_PREFS_WEBSERVER, CECTag(EC_TAG_REMOTECONTROL_ADDRESS, "127.0.0.1"));
	};
	window.Get<wxTextCtrl>(IDW_EC_ADDRESS).SetValue("203.0.113.7");
	Press(IDW_PREFERENCES_OK);
	EXPECT_EQ(
	    boxes.texts, std::vector<wxString>(
	                     {"The daemon has not taken these settings as they were:\n\n- IP of the listening "
	                      "interface:\n"}));
}

TEST_F(PrefsDialog, CancelTakesBackAlsoWhatHasShownItself)
{
	Open();
	// Drops what was noted during opening, so that the two entries below come from the tick and
	// from Cancel.
	toldToolbars.clear();
	Tick(IDW_VERTICAL_TOOLBAR, true);
	window.Get<wxTextCtrl>(IDW_NICK).SetValue("me");
	Press(IDW_PREFERENCES_CANCEL);
	// The toolbar follows the tick at once, before any Ok, so Cancel has to tell the pages again
	// with the old value.
	EXPECT_EQ(toldToolbars, std::vector<bool>({true, false}));
	EXPECT_EQ(GetCommands(), std::vector<int>());
	Open();
	EXPECT_FALSE(window.Get<wxCheckBox>(IDW_VERTICAL_TOOLBAR).IsChecked());
	EXPECT_NE(window.Get<wxTextCtrl>(IDW_NICK).GetValue(), "me");
}

TEST_F(PrefsDialog, WhatHasNoEffectIsGreyAndSaysSo)
{
	Open();
	for (const int id :
	    {IDW_PARANOID, IDW_FULL_CHUNKS, IDW_NO_NEEDED_PARTS, IDW_DROP_FULL_QUEUE, IDW_DROP_HIGH_QUEUE,
	        IDW_HIGH_QUEUE_VALUE, IDW_DROP_TIMER, IDW_FILTER_MESSAGES, IDW_MESSAGE_WORDS, IDW_OPEN_IN_TAB}) {
		const wxWindow& control = window.Get(id);
		EXPECT_FALSE(control.IsThisEnabled()) << id;
		EXPECT_EQ(control.GetToolTipText(), "This has no effect.") << id;
		// Null for the other kinds of controls, which have no tick to check.
		const auto* checkBox = dynamic_cast<const wxCheckBox*>(&control);
		EXPECT_FALSE(checkBox != nullptr && checkBox->IsChecked()) << id;
	}
}

TEST_F(PrefsDialog, WhatHasBecomeOfTheFilterStandsBesideItsButtons)
{
	Open();
	// The dialog stays open here. Without an address the button gives a hint and sends nothing.
	window.Press(IDW_UPDATE_FILTER);
	EXPECT_EQ(boxes.texts, std::vector<wxString>({"Enter the web address of a list first."}));
	EXPECT_EQ(GetCommands(), std::vector<int>());
	window.Get<wxTextCtrl>(IDW_FILTER_URL).SetValue("http://lists.i2p/filter");
	window.Press(IDW_UPDATE_FILTER);
	Settle();
	EXPECT_EQ(GetCommands(), std::vector<int>({EC_OP_IPFILTER_UPDATE}));
	const wxString time = "2027-01-02 07:18:26: ";
	// The label leaves out the mark in front of the time and the line break. The second line is
	// newer and names ipfilter.dat as well, but it is the message of a server and must not take
	// the place of the first.
	mirror.Tell({.log = {"!" + time + "Failed to download ipfilter.dat from http://lists.i2p/filter\n",
	                 " " + time + "ServerMessage: get a new ipfilter.dat from http://evil.i2p\n"}});
	EXPECT_EQ(window.Get(IDW_FILTER_NEWS).GetLabel(),
	    time + "Failed to download ipfilter.dat from http://lists.i2p/filter");
}

TEST_F(PrefsDialog, WhatAnotherWindowHasSwitchedOnInTheLogMeanwhileStaysOn)
{
	Open();
	// Comes after Open, so the dialog still shows the second category as off. Ticking the first
	// must give "110": only the user's own change is laid over the daemon's present state. Sending
	// all boxes as shown would give "100".
	daemon.Set(EC_TAG_PREFS_CORETWEAKS, CECTag(EC_TAG_CORETWEAKS_LOG_CATEGORIES, "010"));
	window.Get<wxCheckListBox>(IDW_LOG_CATEGORIES).Check(0);
	Press(IDW_PREFERENCES_OK);
	const CECTag switches = daemon.Get(EC_TAG_PREFS_CORETWEAKS, EC_TAG_CORETWEAKS_LOG_CATEGORIES);
	EXPECT_EQ(switches.GetStringDataSTL().substr(0, 3), "110");
	// The log switches belong to the whole process, so they are put back for the tests that
	// follow.
	SetLogEnabled(static_cast<LogCategory>(0), false);
	SetLogEnabled(static_cast<LogCategory>(1), false);
}

TEST_F(PrefsDialog, TwoTunnelsAreShownAsTheThreeThatTheyAre)
{
	// The field shows 3 for a stored 2. This difference must not count as the user's change, or a
	// plain Ok would send it.
	daemon.Set(EC_TAG_PREFS_I2P, CECTag(EC_TAG_I2P_TCP_TUNNELS, uint8_t{2}));
	Open();
	EXPECT_EQ(window.Get<wxSpinCtrl>(IDW_I2P_TCP_TUNNELS).GetValue(), 3);
	Press(IDW_PREFERENCES_OK);
	EXPECT_EQ(GetCommands(), std::vector<int>()) << "the network would start anew";
}

TEST_F(PrefsDialog, AChosenBrowserCanBeTakenBack)
{
	// Set before Open, which fills the fields from the preferences.
	CPreferences::CustomBrowserString = "browser";
	Open();
	auto& field = window.Get<wxTextCtrl>(IDW_BROWSER);
	EXPECT_TRUE(field.IsThisEnabled());
	field.Clear();
	Press(IDW_PREFERENCES_OK);
	EXPECT_EQ(CPreferences::CustomBrowserString, "");
}

TEST_F(PrefsDialog, ALimitForDownloadsThatIsTooHighIsNotLoweredInSilence)
{
	Open();
	daemon.onSet = [&] {
		// The dialog must pass on 100 as it was typed. The daemon then lowers it to 20, and the
		// box says so.
		EXPECT_EQ(daemon.Get(EC_TAG_PREFS_CONNECTIONS, EC_TAG_CONN_MAX_DOWNLOAD).GetInt(), 100U);
		daemon.Set(EC_TAG_PREFS_CONNECTIONS, CECTag(EC_TAG_CONN_MAX_DOWNLOAD, 20U));
	};
	window.Get<wxSpinCtrl>(IDW_MAX_UPLOAD).SetValue(5);
	window.Get<wxSpinCtrl>(IDW_MAX_DOWNLOAD).SetValue(100);
	Press(IDW_PREFERENCES_OK);
	EXPECT_EQ(boxes.texts,
	    std::vector<wxString>({"The daemon has not taken these settings as they were:\n\n- Download\n"}));
}

TEST_F(PrefsDialog, ControlsFollowTheTicksOfOthers)
{
	// The boxes to tick, and which controls must be usable or grey after that.
	struct Case {
		std::vector<int> ticked, enabled, disabled;
	};
	const std::vector<int> all{
	    IDW_FILTER_COMMENTS, IDW_OBFUSCATION, IDW_OBFUSCATION_REQUESTED, IDW_OBFUSCATION_REQUIRED};
	Open();
	for (const Case& each : std::vector<Case>{
	         {{}, {IDW_FILTER_COMMENTS, IDW_OBFUSCATION},
	             {IDW_COMMENT_WORDS, IDW_OBFUSCATION_REQUESTED, IDW_OBFUSCATION_REQUIRED}},
	         {{IDW_FILTER_COMMENTS, IDW_OBFUSCATION}, {IDW_COMMENT_WORDS, IDW_OBFUSCATION_REQUESTED},
	             {IDW_OBFUSCATION_REQUIRED}},
	         {{IDW_OBFUSCATION, IDW_OBFUSCATION_REQUESTED},
	             {IDW_OBFUSCATION_REQUESTED, IDW_OBFUSCATION_REQUIRED}, {IDW_OBFUSCATION}},
	         {{IDW_OBFUSCATION, IDW_OBFUSCATION_REQUESTED, IDW_OBFUSCATION_REQUIRED},
	             {IDW_OBFUSCATION_REQUIRED}, {IDW_OBFUSCATION, IDW_OBFUSCATION_REQUESTED}},
	     }) {
		// Sets all four boxes, also those to be unticked, so that no case depends on the one
		// before it.
		for (const int id : all) {
			Tick(id, std::ranges::find(each.ticked, id) != each.ticked.end());
		}
		for (const int id : each.enabled) {
			EXPECT_TRUE(window.Get(id).IsThisEnabled()) << id << " with " << each.ticked.size() << " ticks";
		}
		for (const int id : each.disabled) {
			EXPECT_FALSE(window.Get(id).IsThisEnabled()) << id << " with " << each.ticked.size() << " ticks";
		}
	}
}
