/*
 * Checks the page of downloads: its list, its menus, its category tabs and the preview. Tell plays
 * the daemon's messages and core keeps the commands that the page sends, while Answers replies to
 * questions and collects their texts. Categories are added to the preferences first and become
 * tabs when the mirror tells of them. The tests of previews start real programs, which leave a
 * note in the home folder, and they run the event loop until it is there.
 */
#include "gui/transfers/TransferWnd.h"

#include <map>

#include <gtest/gtest.h>
#include <wx/menu.h>
#include <wx/notebook.h>
#include <wx/scrolwin.h>

#include "gui/mirror/DescribedTags.h"
#include "gui/mirror/WindowTest.h"
#include "gui/transfers/CatDialog.h"
#include "gui/transfers/DownloadListCtrl.h"
#include "gui/transfers/DownloadMenu.h"
#include "gui/transfers/TransferIds.h"
#include "libs/platform/Program.h"
#include "support/Program.h"
#include "support/window/Answers.h"
#include "support/window/Controls.h"
#include "support/window/Hands.h"
#include "support/window/Screen.h"

namespace {

CECTag Download(uint32_t id, const char* name, uint8_t category = 0)
{
	return WithChildren(CECTag(EC_TAG_PARTFILE, id),
	    {CECTag(EC_TAG_PARTFILE_NAME, name), CECTag(EC_TAG_PARTFILE_SIZE_FULL, 1000U),
	        CECTag(EC_TAG_PARTFILE_CAT, category)});
}

class TransferWnd : public WindowTest {
protected:
	// The ids in the order in which the list shows them, so comparing them also checks the
	// sorting.
	std::vector<RowId> Rows() { return list.GetRows().GetRows(); }

	TestWindow window{[this](wxWindow* parent) { return new CTransferWnd(parent, mirror); }};
	CDownloadListCtrl& list = window.Get<CDownloadListCtrl>(IDW_DOWNLOAD_LIST);
};

} // namespace

TEST_F(TransferWnd, DownloadsComeAndGoWithTheDaemon)
{
	Tell({Download(7, "b.avi"), Download(8, "a.avi"), CECTag(EC_TAG_KNOWNFILE, 9U)});
	EXPECT_EQ(Rows().size(), 2U);
	// A message lists everything that still exists. Download 7 isn't in it and goes, while 8 stays
	// without repeating its name.
	Tell({CECTag(EC_TAG_PARTFILE, 8U)});
	EXPECT_EQ(Rows(), std::vector<RowId>({8}));
}

TEST_F(TransferWnd, NobodyIsToldThatThereAreNoDownloadsBeforeTheDaemonHasSaidSo)
{
	EXPECT_EQ(list.GetEmptyText(), "Loading ...");
	std::vector<CECTag> manyOthers;
	for (uint32_t id = 1; id <= 200; ++id) {
		manyOthers.emplace_back(EC_TAG_KNOWNFILE, id);
	}
	// After a first message of 200 files the list still waits. Only when the next one brings
	// nothing new does it say that there are no downloads.
	Tell(manyOthers);
	EXPECT_EQ(list.GetEmptyText(), "Loading ...") << "more are on their way";
	Tell(manyOthers);
	EXPECT_TRUE(list.GetEmptyText().StartsWith("No downloads")) << list.GetEmptyText();
	// A new connection may lead to another daemon, so what the last one said about having no
	// downloads doesn't count any more.
	mirror.OnConnectionBack(true);
	EXPECT_EQ(list.GetEmptyText(), "Loading ...") << "this one may have some";
}

TEST_F(TransferWnd, ANewDownloadStandsWhereItsNumberBelongs)
{
	const auto withNumber = [](uint32_t id, uint16_t number) {
		return WithChildren(CECTag(EC_TAG_PARTFILE, id), {CECTag(EC_TAG_PARTFILE_PARTMETID, number)});
	};
	Tell({withNumber(7, 2)});
	Tell({CECTag(EC_TAG_PARTFILE, 7U), Download(8, "a.avi")}); // the daemon is still creating its files
	// Number 1 belongs before number 2, so a row already in the list has to move up when it gets
	// its number.
	Tell({CECTag(EC_TAG_PARTFILE, 7U), withNumber(8, 1)});     // that of one which has gone
	EXPECT_EQ(Rows(), std::vector<RowId>({8, 7}));
}

TEST_F(TransferWnd, OfTheSelectedDownloadsOnlyThoseAreCancelledWithWhichTheDaemonIsNotBusy)
{
	using enum PartFileStatus;
	std::vector<CECTag> downloads;
	for (const PartFileStatus status : {Paused, Hashing, Completing, Complete}) {
		// The status also serves as the id, so a row tells its status in the checks below.
		const auto id = static_cast<uint32_t>(status);
		downloads.push_back(
		    WithChildren(CECTag(EC_TAG_PARTFILE, id), {CECTag(EC_TAG_PARTFILE_STATUS, uint8_t(status))}));
	}
	Tell(downloads);
	for (const RowId row : Rows()) {
		wxMenu menu;
		const CPartFile* file = mirror.knownfiles.FindDownload(row);
		FillDownloadMenu(menu, *file, {file}, mirror.preferences, true);
		EXPECT_EQ(menu.IsEnabled(IDM_CANCEL), row == static_cast<RowId>(Paused)) << row;
	}
	list.SelectItems(Rows());
	{
		// The block ends this answer before the one with yes begins.
		const Answers no(wxID_NO);
		ChooseCommand(list, IDM_CANCEL);
		EXPECT_EQ(core.GetWaiting(), std::vector<uint8_t>());
	}
	const Answers yes(wxID_YES);
	ChooseCommand(list, IDM_CANCEL);
	// Four downloads are selected, but the question speaks of one file, as three of them can't be
	// cancelled.
	EXPECT_EQ(yes.texts, std::vector<wxString>({"Are you sure that you wish to delete the selected file?"}));
	EXPECT_EQ(core.GetWaiting(), std::vector<uint8_t>({EC_OP_PARTFILE_DELETE}));
}

TEST_F(TransferWnd, TheMenuOffersWhatAnyOfTheSelectedDownloadsCanDo)
{
	using enum PartFileStatus;
	// Each entry has the status of the clicked download, that of the other one, and the commands
	// expected for both together. Ready and Paused offer pause as well as resume, because either
	// command suits one of them.
	for (const auto& [clicked, other, offers] :
	    std::vector<std::tuple<PartFileStatus, PartFileStatus, std::string>>{
	        {Ready, Ready, "cancel stop pause "}, {Paused, Paused, "cancel stop resume "},
	        {Error, Error, "cancel resume "}, {Allocating, Allocating, "cancel "}, {Complete, Complete, ""},
	        {Complete, Ready, "cancel stop pause "}, {Ready, Paused, "cancel stop pause resume "}}) {
		CPartFile file;
		file.status = clicked;
		CPartFile second;
		second.status = other;
		wxMenu menu;
		FillDownloadMenu(menu, file, {&file, &second}, mirror.preferences, false);
		std::string offered;
		for (const auto& [command, name] : {std::pair{IDM_CANCEL, "cancel "}, {IDM_STOP, "stop "},
		         {IDM_PAUSE, "pause "}, {IDM_RESUME, "resume "}}) {
			// The names are joined in a fixed order, with a space after each, to match the texts
			// in the table.
			offered += menu.IsEnabled(command) ? name : "";
		}
		EXPECT_EQ(offered, offers) << static_cast<int>(clicked) << " " << static_cast<int>(other);
	}
	wxMenu ofEmptyCategory;
	AppendStateCommands(ofEmptyCategory, {});
	EXPECT_FALSE(ofEmptyCategory.IsEnabled(IDM_CANCEL)) << "it would ask before it does nothing";
}

TEST_F(TransferWnd, EachCommandOfTheMenuDoesWhatItSays)
{
	for (const char* const title : {"Films", "Songs"}) {
		// The new categories become 1 and 2, as 0 is there from the start. So the command for
		// Songs is IDM_ASSIGN_CATEGORY + 2.
		mirror.preferences.AddCat({.incomingDir = {}, .title = title, .comment = {}});
	}
	CMD4Hash hash;
	// Gives the file a hash that can be recognised in the sent tags as AB00.
	hash[0] = 0xAB;
	Tell({WithChildren(Download(7, "a.avi"), {CECTag(EC_TAG_PARTFILE_HASH, hash)})});
	list.SelectItems({7});
	for (const auto& [command, opcode, tags] : std::vector<std::tuple<int, ECOpCode, const char*>>{
	         {IDM_STOP, EC_OP_PARTFILE_STOP, "0300=AB00"},
	         {IDM_PAUSE, EC_OP_PARTFILE_PAUSE, "0300=AB00"},
	         {IDM_RESUME, EC_OP_PARTFILE_RESUME, "0300=AB00"},
	         {IDM_SWAP_A4AF_TO_THIS, EC_OP_PARTFILE_SWAP_A4AF_HERE, "0300=AB00"},
	         {IDM_SWAP_A4AF_TO_OTHERS, EC_OP_PARTFILE_SWAP_A4AF_AWAY, "0300=AB00"},
	         {IDM_PRIO_LOW, EC_OP_PARTFILE_SET_PRIO, "0300=AB00{0309=0}"},
	         {IDM_PRIO_NORMAL, EC_OP_PARTFILE_SET_PRIO, "0300=AB00{0309=1}"},
	         {IDM_PRIO_HIGH, EC_OP_PARTFILE_SET_PRIO, "0300=AB00{0309=2}"},
	         {IDM_PRIO_AUTO, EC_OP_PARTFILE_SET_PRIO, "0300=AB00{0309=5}"},
	         {IDM_ASSIGN_CATEGORY, EC_OP_PARTFILE_SET_CAT, "0300=AB00{030f=0}"},
	         {IDM_ASSIGN_CATEGORY + 2, EC_OP_PARTFILE_SET_CAT, "0300=AB00{030f=2{1180='Songs'}}"},
	     }) {
		ChooseCommand(list, command);
		const CECPacket sent = core.TakeLast();
		EXPECT_EQ(sent.GetOpCode(), opcode) << tags;
		// A category is sent with its title as well as its number, so that the daemon can notice
		// when the number has come to mean another one.
		EXPECT_EQ(Describe(sent.GetChildren()), tags);
	}
}

TEST_F(TransferWnd, ACommandForACategoryReachesNoOtherDownloads)
{
	for (const char* const title : {"Films", "Songs"}) {
		mirror.preferences.AddCat({.incomingDir = {}, .title = title, .comment = {}});
	}
	// The notebook gets its new tabs through this, so it has to come before the selection of tab
	// 2.
	mirror.Tell({.categories = true});
	Tell({Download(7, "b.avi", 1), Download(8, "a.mp3", 2), Download(9, "c")});
	auto& tabs = window.Get<wxNotebook>(IDW_CATEGORY_NOTEBOOK);
	tabs.SetSelection(2);
	// Some commands for a whole category ask first, and without a reply the test would stand still
	// at the question.
	const Answers yes(wxID_YES);
	for (const auto& [command, opcode] : std::vector<std::pair<int, uint8_t>>{{IDM_STOP, EC_OP_PARTFILE_STOP},
	         {IDM_PAUSE, EC_OP_PARTFILE_PAUSE}, {IDM_RESUME, EC_OP_PARTFILE_RESUME},
	         {IDM_CANCEL, EC_OP_PARTFILE_DELETE}}) {
		ChooseCommand(tabs, command);
		// A single command with the category is sent, not one for each download. Downloads 7 and 9
		// are in other categories and can't be reached by it.
		EXPECT_EQ(core.GetWaiting(), std::vector{opcode});
		EXPECT_EQ(Describe(core.TakeLast().GetChildren()), "0300=0000{1101=2{1180='Songs'}}");
	}
}

TEST_F(TransferWnd, AHiddenPageHearsOfChangesWhenItIsShownAgain)
{
	Tell({Download(7, "b.avi"), Download(8, "a.avi")});
	wxWindow* page = window.GetFrame().GetChildren().front();
	page->Hide();
	Tell({CECTag(EC_TAG_PARTFILE, 8U)});
	Tell({CECTag(EC_TAG_PARTFILE, 8U), Download(9, "c.avi")});
	// The hidden list still has its old rows, although 7 has gone and 9 has come in two separate
	// messages.
	EXPECT_EQ(Rows(), std::vector<RowId>({7, 8}));
	// Showing the page brings the rows up to date at once, without another message from the
	// daemon.
	page->Show();
	EXPECT_EQ(Rows(), std::vector<RowId>({8, 9}));
}

TEST_F(TransferWnd, CommandsActOnWhatIsStillThere)
{
	Tell({Download(7, "b.avi"), Download(8, "a.avi")});
	list.SelectItems({7, 8});
	// Download 7 goes while it is selected. The command below may concern 8 alone.
	Tell({CECTag(EC_TAG_PARTFILE, 8U)});
	(void)core.GetWaiting();
	ChooseCommand(list, IDM_PAUSE);
	const std::vector<uint8_t> waiting = core.GetWaiting();
	// Other requests may be waiting too, so only the commands to pause are counted.
	EXPECT_EQ(std::ranges::count(waiting, EC_OP_PARTFILE_PAUSE), 1);
}

TEST_F(TransferWnd, TheAutomaticSwapBecomesTheSameForAllSelectedDownloads)
{
	const auto withSwap = [](uint32_t id, bool isOn) {
		return WithChildren(CECTag(EC_TAG_PARTFILE, id), {CECTag(EC_TAG_PARTFILE_A4AF_AUTO, isOn)});
	};
	Tell({withSwap(7, true), withSwap(8, false), withSwap(9, true)});
	list.SelectItems(Rows());
	ChooseCommand(list, IDM_SWAP_A4AF_TO_THIS_AUTO); // it is ticked, as the first one has it
	// Choosing a ticked entry switches it off for all three. The daemon only knows how to toggle,
	// so 7 and 9 get a command and 8, which is off already, gets none.
	EXPECT_EQ(std::ranges::count(core.GetWaiting(), EC_OP_PARTFILE_TOGGLE_A4AF_AUTO), 2);
}

TEST_F(TransferWnd, APreviewThatCannotStartSaysSo)
{
	const Answers ok(wxID_OK);
	CPreferences::VideoPlayer = "a-player-that-is-not-installed";
	// The daemon names no folder for this file, so there is nothing to open here. That has to be
	// said before the missing player is.
	Tell({Download(7, "on-another-machine.avi")});
	list.SelectItems({7});
	ChooseCommand(list, IDM_PREVIEW);
	ASSERT_EQ(ok.texts.size(), 1);
	EXPECT_TRUE(ok.texts[0].Contains("no such file on this machine"))
	    << "not that he has to install a player";
}

TEST_F(TransferWnd, APreviewFindsAFileThatIsCompleteMeanwhile)
{
	const std::string note = home.File("note");
	const std::map<const char*, std::string> programs{
	    {"xterm", "for last; do :; done\necho \"$last\" > '" + note + ".new'\nmv '" + note + ".new' '" +
	                  note + "'"},
	    {"mplayer", ""},
	    {"unshare",
	        "while [ \"${1#--}\" != \"$1\" ]; do shift; done\nexec \"$@\""}, // not every system allows it
	};
	for (const auto& [name, commands] : programs) {
		WriteWholeFile(home.File(name), "#!/bin/sh\n" + commands + "\n");
		std::filesystem::permissions(home.File(name), std::filesystem::perms::owner_all);
	}
	WriteWholeFile(home.File("a.avi"), "film");
	// Copied, because the text that getenv returns may change once setenv is called.
	const std::string path = std::getenv("PATH");
	// The home folder comes first, so its programs are found before installed ones of the same
	// name.
	setenv("PATH", (home.Path().string() + ":" + path).c_str(), 1);

	CPreferences::VideoPlayer.clear();
	WriteWholeFile(home.File("001.part"), "film");
	Tell({WithChildren(
	    Download(7, "a.avi"), {CECTag(EC_TAG_KNOWNFILE_FILENAME, home.File("001.part").c_str())})});
	// While the question is open, the download completes: its file is no longer 001.part but a.avi
	// in the home folder. The path must therefore be worked out after the answer.
	const Answers ok(wxID_OK, [&] {
		Tell({WithChildren(CECTag(EC_TAG_PARTFILE, 7U),
		    {CECTag(EC_TAG_PARTFILE_STATUS, static_cast<uint8_t>(PartFileStatus::Complete)),
		        CECTag(EC_TAG_KNOWNFILE_FILENAME, home.Path().c_str())})});
	});
	list.SelectItems({7});
	ChooseCommand(list, IDM_PREVIEW);
	setenv("PATH", path.c_str(), 1);
	EXPECT_EQ(ok.texts.size(), 1);
	ASSERT_TRUE(loop.RunUntil([&] { return std::filesystem::exists(note); }));
	// The line end comes from echo in the terminal's script.
	EXPECT_EQ(ReadWholeFile(note), home.File("a.avi") + "\n");
}

TEST_F(TransferWnd, TheUserReadsThatHisPlayerFails)
{
	if (platform::FindNetworkBarrier().empty()) {
		GTEST_SKIP() << "this user may not keep the network from a program";
	}
	WriteWholeFile(home.File("a.avi"), "no film");
	// This program does nothing but end with an error, as a player does that can't show the film.
	CPreferences::VideoPlayer = "false";
	Tell({WithChildren(
	    Download(7, "a.avi"), {CECTag(EC_TAG_PARTFILE_STATUS, static_cast<uint8_t>(PartFileStatus::Complete)),
	                              CECTag(EC_TAG_KNOWNFILE_FILENAME, home.Path().c_str())})});
	list.SelectItems({7});
	const Answers ok(wxID_OK);
	ChooseCommand(list, IDM_PREVIEW);
	// The failure is known only after the program has ended, so the message comes later, through
	// the event loop.
	EXPECT_TRUE(loop.RunUntil([&] { return ok.texts.size() == 1; }));
}

TEST_F(TransferWnd, AFilmCantMakeItsPlayerCallSomebody)
{
	const std::string note = home.File("note");
	WriteWholeFile(home.File("a.avi"), "film");
	// The player is a shell that notes which network namespace it runs in. The note is renamed
	// when it is complete, so the test can't read it too early.
	CPreferences::VideoPlayer =
	    "sh -c 'readlink /proc/self/ns/net >" + note + ".new; mv " + note + ".new " + note + "' %PARTFILE";
	Tell({WithChildren(
	    Download(7, "a.avi"), {CECTag(EC_TAG_PARTFILE_STATUS, static_cast<uint8_t>(PartFileStatus::Complete)),
	                              CECTag(EC_TAG_KNOWNFILE_FILENAME, home.Path().c_str())})});
	list.SelectItems({7});

	const std::string screen = std::getenv("DISPLAY");
	setenv("DISPLAY", "localhost:10.0", 1); // which a player without a network can't reach
	{
		const Answers no(wxID_NO);
		// The user is asked and says no, so no player starts and no note is written.
		ChooseCommand(list, IDM_PREVIEW);
		EXPECT_EQ(no.texts.size(), 1);
	}
	// Put back before the test may be skipped, so that what follows has the real screen again.
	setenv("DISPLAY", screen.c_str(), 1);

	if (platform::FindNetworkBarrier().empty()) {
		GTEST_SKIP() << "this user may not keep the network from a program";
	}
	ChooseCommand(list, IDM_PREVIEW);
	ASSERT_TRUE(loop.RunUntil([&] { return std::filesystem::exists(note); }));
	// The link names the namespace. A name other than that of this process shows that the player
	// was kept apart from its network.
	EXPECT_NE(ReadWholeFile(note), std::filesystem::read_symlink("/proc/self/ns/net").string() + "\n");
}

TEST_F(TransferWnd, AFilmIsNotHandedToAnOpenPlayerThatHasTheNetwork)
{
	if (platform::FindNetworkBarrier().empty() || !platform::FindProgram("dbus-daemon")) {
		GTEST_SKIP() << "this user may not keep the network from a program, or has no session bus";
	}
	// A bus for this test alone. It stays in the foreground, so that it remains the child that
	// Program started, and prints the address to which the player is pointed.
	Program bus(*platform::FindProgram("dbus-daemon"), {"--session", "--nofork", "--print-address"});
	const std::string address = bus.WaitFor("unix:");
	const std::string note = home.File("note");
	// Asks the player's session bus and the test's bus for their ids. Equal lines are merged by
	// uniq, so the count is 1 if both are the same bus and 2 if not. Then it lists the folder for
	// temporary files as the player sees it.
	CPreferences::VideoPlayer = "sh -c 'for bus in --session --bus=" + address +
	                            "; do dbus-send $bus --print-reply=literal --dest=org.freedesktop.DBus / "
	                            "org.freedesktop.DBus.GetId; echo; done | uniq | wc -l >" +
	                            note + ".new; ls ${TMPDIR:-/tmp} >>" + note + ".new; mv " + note + ".new " +
	                            note + "' %PARTFILE";
	WriteWholeFile(home.File("a.avi"), "film");
	Tell({WithChildren(
	    Download(7, "a.avi"), {CECTag(EC_TAG_PARTFILE_STATUS, static_cast<uint8_t>(PartFileStatus::Complete)),
	                              CECTag(EC_TAG_KNOWNFILE_FILENAME, home.Path().c_str())})});
	list.SelectItems({7});
	// Set just for the start of the player, which would inherit it and find the bus through it.
	setenv("DBUS_SESSION_BUS_ADDRESS", address.c_str(), 1);
	ChooseCommand(list, IDM_PREVIEW);
	unsetenv("DBUS_SESSION_BUS_ADDRESS");
	ASSERT_TRUE(loop.RunUntil([&] { return std::filesystem::exists(note); }));
	const std::string seen = ReadWholeFile(note);
	EXPECT_TRUE(seen.starts_with("2\n")) << "they meet on one bus";
	EXPECT_EQ(seen.find(home.Path().filename()), seen.npos) << "they meet in this folder";
}

TEST_F(TransferWnd, ACategoryShowsOnlyItsOwn)
{
	mirror.preferences.AddCat({});
	Tell({Download(7, "b.avi", 1), Download(8, "a.avi")});
	list.ChangeCategory(1);
	EXPECT_EQ(Rows(), std::vector<RowId>({7}));
	// Category 0 shows the downloads of the others as well, so both are there again.
	list.ChangeCategory(0);
	EXPECT_EQ(Rows().size(), 2U);
}

TEST_F(TransferWnd, ACategoryIsShownFromItsBeginning)
{
	mirror.preferences.AddCat({});
	mirror.Tell({.categories = true});
	std::vector<CECTag> downloads;
	for (uint32_t id = 1; id <= 200; ++id) {
		// Ids 1 to 100 are in category 0 and 101 to 200 in category 1, so each tab has more rows
		// than fit on the screen.
		downloads.push_back(Download(id, "a.avi", id > 100 ? 1 : 0));
	}
	Tell(downloads);
	// Selecting a row far down scrolls to it. Without this, the view would be at the top anyway
	// and the test would prove nothing.
	list.SelectItems({90});
	wxWindow& rows = *list.GetChildren().back();
	EXPECT_GT(dynamic_cast<wxScrolledCanvas&>(rows).GetViewStart().y, 0);
	auto& tabs = window.Get<wxNotebook>(IDW_CATEGORY_NOTEBOOK);
	tabs.SetSelection(1);
	EXPECT_EQ(dynamic_cast<wxScrolledCanvas&>(rows).GetViewStart().y, 0);

	tabs.SetFocus();
	ClickAt(tabs, {5, 5});
	EXPECT_TRUE(loop.RunUntil([&] { return rows.HasFocus(); })) << "keys are for its downloads now";
}

TEST_F(TransferWnd, ARightClickIsAboutTheTabBelowThePointer)
{
	mirror.preferences.AddCat({});
	mirror.Tell({.categories = true});
	auto& tabs = window.Get<wxNotebook>(IDW_CATEGORY_NOTEBOOK);
	int selected = -1;
	// The parent hears of the click after the notebook has handled it, and notes which tab is
	// selected by then.
	tabs.GetParent()->Bind(
	    wxEVT_RIGHT_DOWN, [&](wxMouseEvent&) { selected = tabs.GetSelection(); }); // no menu
	wxMouseEvent click(wxEVT_RIGHT_DOWN);
	click.SetEventObject(&tabs);
	click.m_y = tabs.GetSize().y / 2;
	// Tries each point along the middle of the tabs until one lies on tab 1. The click keeps that
	// position for the event sent below.
	ASSERT_TRUE(loop.RunUntil([&] { // until it is on the screen
		for (click.m_x = 0; click.m_x < tabs.GetSize().x; ++click.m_x) {
			if (tabs.HitTest(click.GetPosition()) == 1) {
				return true;
			}
		}
		return false;
	}));
	tabs.ProcessWindowEvent(click);
	EXPECT_EQ(selected, 1);
}

TEST_F(TransferWnd, EachCategoryHasANameOfItsOwn)
{
	// Fills in the dialog for a category, or for a new one if none is given, and presses OK. It
	// was accepted if no message appeared.
	const auto takes = [this](std::optional<unsigned> category, const char* title) {
		const Answers ok(wxID_OK);
		CCatDialog dialog(&window.GetFrame(), mirror, category);
		TypeInto(dialog, IDW_CAT_TITLE, title);
		TypeInto(dialog, IDW_CAT_INCOMING, "/films");
		PressButton(dialog, wxID_OK);
		return ok.texts.empty();
	};
	for (const char* const title : {"Films", "Songs"}) {
		mirror.preferences.AddCat({.incomingDir = {}, .title = title, .comment = {}});
	}
	EXPECT_FALSE(takes({}, " "));
	// The space at the end doesn't make it another name than Films.
	EXPECT_FALSE(takes({}, "Films "));
	EXPECT_FALSE(takes(2, "Films"));
	// Category 1 may keep its own title, which must not be taken for a duplicate of itself.
	EXPECT_TRUE(takes(1, "Films"));
	EXPECT_TRUE(takes(1, "Movies"));
}

TEST_F(TransferWnd, WhatIsTypedForACategoryIsNotLostWhenAnotherWindowMovesOrRemovesIt)
{
	CPreferences& categories = mirror.preferences;
	for (const char* const title : {"Films", "Mine"}) {
		categories.AddCat({.incomingDir = CPath("/films"), .title = title, .comment = {}});
	}
	CCatDialog dialog(&window.GetFrame(), mirror, 2);
	TypeInto(dialog, IDW_CAT_TITLE, "Ours");
	// The dialog was opened for category 2, which now moves up to 1. The update has to name 1, or
	// it would miss the category that the user is editing.
	categories.RemoveCat(1);
	PressButton(dialog, wxID_OK);
	EXPECT_EQ(core.Answer(EC_OP_UPDATE_CATEGORY, CECPacket(EC_OP_NOOP)).GetChildren().at(0).GetInt(), 1U);

	// Now the edited category itself is gone. The first OK says so and leaves the dialog as it is,
	// and the second creates a new category with the typed title.
	categories.RemoveCat(1);
	const Answers ok(wxID_OK);
	PressButton(dialog, wxID_OK);
	EXPECT_EQ(ok.texts.size(), 1U);
	PressButton(dialog, wxID_OK);
	const CECPacket command = core.Answer(EC_OP_CREATE_CATEGORY, CECPacket(EC_OP_NOOP));
	EXPECT_EQ(command.GetChildren().at(0).GetTagByNameSafe(EC_TAG_CATEGORY_TITLE).GetStringData(), "Ours");
}

TEST_F(TransferWnd, TheUserGoesOnLookingAtHisCategoryWhenAnotherOneGoes)
{
	CPreferences& categories = mirror.preferences;
	for (const char* const title : {"Films", "Mine", "Second"}) {
		categories.AddCat({.incomingDir = {}, .title = title, .comment = {}});
	}
	mirror.Tell({.categories = true});
	auto& tabs = window.Get<wxNotebook>(IDW_CATEGORY_NOTEBOOK);
	// Tab 2 is Mine. Tab 0 belongs to the category that is there from the start.
	tabs.SetSelection(2);
	Tell({Download(7, "b.avi", 2)});

	// Films goes before the user has answered, so Mine moves from 2 to 1. The selected tab and the
	// list have to move with it.
	const Answers yes(wxID_YES, [&] { // while the question is open
		categories.RemoveCat(1);
		mirror.Tell({.categories = true});
	});
	ChooseCommand(tabs, IDM_CANCEL);
	EXPECT_EQ(tabs.GetSelection(), 1);
	EXPECT_TRUE(tabs.GetPageText(1).StartsWith("Mine"));
	EXPECT_EQ(list.GetCategory(), 1U);

	const CECPacket command = core.Answer(EC_OP_PARTFILE_DELETE, CECPacket(EC_OP_NOOP));
	const CECTag& meant = command.GetChildren().at(0).GetTagByNameSafe(EC_TAG_CATEGORY);
	EXPECT_EQ(meant.GetInt(), 2U) << "the daemon sees that this isn't true any more";
	// The command keeps the number and the title from the time of the question. Category 2 is now
	// called Second, and the title Mine shows the daemon that the two no longer match.
	EXPECT_EQ(meant.GetTagByNameSafe(EC_TAG_CATEGORY_KNOWN_TITLE).GetStringData(), "Mine");
}
