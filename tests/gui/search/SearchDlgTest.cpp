/*
 * Plays the user of the search window against a fake core: it types, presses, chooses and reads
 * tabs, rows and messages. A search starts with a request that the core accepts or refuses;
 * results and progress then come as answers to the mirror's next question and reach the list in
 * the tab. The first half covers starting, stopping and the result list with its keys and filter,
 * and the later tests cover refusal, marks on tabs, the choice of network and speed. Choices made
 * by the program send no event in wxWidgets, so a test that means the user sends the event itself.
 */
#include "gui/search/SearchDlg.h"

#include <algorithm>
#include <ctime>

#include <gtest/gtest.h>
#include <wx/checkbox.h>
#include <wx/choice.h>
#include <wx/textctrl.h>
#include <wx/tokenzr.h>

#include "data/NamesAndTexts.h"
#include "gui/mirror/DescribedTags.h"
#include "gui/mirror/WindowTest.h"
#include "gui/search/SearchIds.h"
#include "gui/search/SearchListCtrl.h"
#include "gui/widgets/VarkNotebook.h"
#include "prefs/Preferences.h"
#include "support/CapturedLog.h"
#include "support/window/Answers.h"
#include "support/window/Controls.h"
#include "support/window/Hands.h"
#include "support/window/Screen.h"
#include "support/window/Spoken.h"

namespace {

// With parent 0 a result is a file with a row of its own. Any other number makes it a further name
// of the result with that id.
CECTag Result(uint32_t id, const char* name, uint32_t sources, uint32_t parent = 0)
{
	return WithChildren(CECTag(EC_TAG_SEARCHFILE, id),
	    {CECTag(EC_TAG_PARTFILE_NAME, name), CECTag(EC_TAG_PARTFILE_SOURCE_COUNT, sources),
	        CECTag(EC_TAG_SEARCHFILE_PARENT, parent)});
}

class SearchDlg : public WindowTest {
protected:
	void Type(int id, const char* text) { window.Get<wxTextCtrl>(id).SetValue(text); }
	// Goes the way of the user and accepts the search at once, so that its tab exists on return.
	// The request is handed back for a look at its contents.
	CECPacket Start(const char* text)
	{
		Type(IDW_SEARCH_NAME, text);
		window.Press(IDW_SEARCH_START);
		return core.Answer(EC_OP_SEARCH_START, CECPacket(EC_OP_STRINGS));
	}
	/// The button does nothing so soon after the last time.
	void StartAnother(SearchPlace type = LocalSearch)
	{
		// Calls the dialog directly, which is the first child of the test's frame, and so passes
		// by the button.
		static_cast<CSearchDlg*>(window.GetFrame().GetChildren().front())->StartNewSearch(type, "old");
		core.Answer(EC_OP_SEARCH_START, CECPacket(EC_OP_STRINGS));
	}
	void TellResults(std::vector<CECTag> results)
	{
		// One question of the mirror makes two requests, for results and for progress, and both
		// are answered here. The progress of 1 keeps the search running.
		mirror.RequestResults();
		core.Answer(EC_OP_SEARCH_RESULTS, {EC_OP_SEARCH_RESULTS, std::move(results)});
		core.Answer(EC_OP_SEARCH_PROGRESS, {EC_OP_SEARCH_PROGRESS, {CECTag(EC_TAG_SEARCH_PROGRESS, 1U)}});
	}
	CSearchListCtrl& List() { return window.Get<CSearchListCtrl>(IDW_RESULT_LIST); }
	std::vector<RowId> Rows() { return List().GetRows().GetRows(); }
	wxString Title() { return window.Get<CVarkNotebook>(IDW_SEARCH_RESULTS).GetPageText(0); }

	TestWindow window{[this](wxWindow* parent) { return new CSearchDlg(parent, mirror); }};
};

} // namespace

TEST_F(SearchDlg, ASearchHasATabWithItsResults)
{
	const CECPacket request = Start(" some music ");
	EXPECT_EQ(
	    request.GetTagByNameSafe(EC_TAG_SEARCH_TYPE).GetTagByNameSafe(EC_TAG_SEARCH_NAME).GetStringData(),
	    "some music");
	TellResults({Result(1, "b.mp3", 2), Result(2, "a.mp3", 5)});
	// The list begins in the order of names, so "a.mp3" leads although it came second.
	EXPECT_EQ(Rows(), (std::vector<RowId>{2, 1}));
	EXPECT_TRUE(Title().EndsWith("some music (2)")) << Title();
}

TEST_F(SearchDlg, TheDaemonHearsWhenASearchIsStoppedOrItsTabClosed)
{
	for (const int button : {IDW_SEARCH_STOP, IDW_SEARCH_CLEAR}) {
		StartAnother();
		window.Press(button);
		EXPECT_EQ(core.TakeLast().GetOpCode(), EC_OP_SEARCH_STOP);
	}
}

TEST_F(SearchDlg, AResultIsDownloadedIntoTheChosenCategory)
{
	mirror.preferences.AddCat({.incomingDir = {}, .title = "Songs", .comment = {}});
	Start("music");
	TellResults({Result(1, "a.mp3", 5)});
	List().SelectItems({1});
	// Command numbers follow the categories: the base is category 0, and one more is "Songs".
	ChooseCommand(List(), IDM_RESULT_CATEGORY + 1);
	const CECPacket sent = core.TakeLast();
	EXPECT_EQ(sent.GetOpCode(), EC_OP_DOWNLOAD_SEARCH_RESULT);
	// The title travels with the number 1, so that the daemon can tell if the number has come to
	// mean another category.
	EXPECT_EQ(Describe(sent.GetChildren()), "0300=0000{030f=1{1180='Songs'} 0303=0}");
}

TEST_F(SearchDlg, TheChosenCategoryStaysWhereverItIsAndWhateverItIsCalledNow)
{
	CPreferences& preferences = mirror.preferences;
	auto& choice = window.Get<wxChoice>(IDW_SEARCH_CATEGORY);
	const auto getChosenAfter = [&](const std::function<void()>& change) {
		change();
		mirror.Tell({.categories = true});
		return choice.GetStringSelection();
	};
	for (const char* title : {"Songs", "Films", "Books"}) {
		preferences.AddCat({.incomingDir = {}, .title = title, .comment = {}});
	}
	mirror.Tell({.categories = true});
	choice.SetStringSelection("Films");
	// "Films" is number 2 and is renamed there. Removing "Songs" moves it to 1, and the choice has
	// to follow both times. The second removal hits the chosen one itself, and the choice falls
	// back to the first entry.
	EXPECT_EQ(getChosenAfter([&] { preferences.GetCategory(2).title = "Movies"; }), "Movies");
	EXPECT_EQ(getChosenAfter([&] { preferences.RemoveCat(1); }), "Movies");
	EXPECT_EQ(getChosenAfter([&] { preferences.RemoveCat(1); }), "Main") << "it is gone";
}

TEST_F(SearchDlg, WhileOneRunsAnyOtherSearchCanBeStarted)
{
	const auto canStart = [this] { return window.Get(IDW_SEARCH_START).IsEnabled(); };
	const auto choose = [this](const char* type) {
		window.Get<wxChoice>(IDW_SEARCH_TYPE).SetStringSelection(type);
		// SetStringSelection is silent, so the event that a user would cause is sent by hand.
		wxCommandEvent chosen(wxEVT_CHOICE, IDW_SEARCH_TYPE);
		window.Get(IDW_SEARCH_TYPE).ProcessWindowEvent(chosen);
	};
	CPreferences::ConnectToED2K = true;
	mirror.Tell({.settings = true});
	choose("Local");
	Start("x");
	// The button is off only while the fields describe the very search that is running. Another
	// type or an extension makes it a different search, and taking that back makes it the same
	// again.
	EXPECT_FALSE(canStart());
	choose("Global");
	EXPECT_TRUE(canStart());
	choose("Local");
	EXPECT_FALSE(canStart());
	window.Get<wxCheckBox>(IDW_SEARCH_EXTENDED).SetValue(true);
	Type(IDW_SEARCH_EXTENSION, "avi");
	EXPECT_TRUE(canStart());
	Type(IDW_SEARCH_EXTENSION, "");
	EXPECT_FALSE(canStart());
	window.Press(IDW_SEARCH_STOP);
	EXPECT_TRUE(canStart());
}

TEST_F(SearchDlg, AWordThatIsCorrectedAtOnceIsLookedForInKad)
{
	window.Get<wxChoice>(IDW_SEARCH_TYPE).SetStringSelection("Kad");
	// The second word starts although the first search has not ended: in Kad another text is
	// another search.
	for (const char* text : {"holidya", "holiday"}) {
		const CECPacket request = Start(text);
		EXPECT_EQ(
		    request.GetTagByNameSafe(EC_TAG_SEARCH_TYPE).GetTagByNameSafe(EC_TAG_SEARCH_NAME).GetStringData(),
		    text);
	}
	wxCommandEvent enter(wxEVT_TEXT_ENTER, IDW_SEARCH_NAME);
	window.Get(IDW_SEARCH_NAME).ProcessWindowEvent(enter);
	EXPECT_EQ(std::ranges::count(core.GetWaiting(), EC_OP_SEARCH_START), 0) << "it runs already";
	// The core has not answered the first click yet when the second one comes, and still one
	// request must be the result.
	Type(IDW_SEARCH_NAME, "double click");
	window.Press(IDW_SEARCH_START);
	window.Press(IDW_SEARCH_START);
	EXPECT_EQ(std::ranges::count(core.GetWaiting(), EC_OP_SEARCH_START), 1);
}

TEST_F(SearchDlg, AnEmptyListSaysWhy)
{
	const auto tellProgress = [this](uint32_t value) {
		mirror.RequestResults();
		core.Answer(EC_OP_SEARCH_RESULTS, CECPacket(EC_OP_SEARCH_RESULTS));
		core.Answer(EC_OP_SEARCH_PROGRESS, {EC_OP_SEARCH_PROGRESS, {CECTag(EC_TAG_SEARCH_PROGRESS, value)}});
	};
	window.Get<wxChoice>(IDW_SEARCH_TYPE).SetStringSelection("Kad");
	Start("ab");
	tellProgress(0);
	EXPECT_TRUE(List().GetEmptyText().Contains("isn't connected yet")) << List().GetEmptyText();
	mirror.serverconnect.TakeState(
	    CECTag(EC_TAG_CONNSTATE, uint32_t{EC_STATE_KAD_RUNNING | EC_STATE_KAD_CONNECTED}));
	mirror.Tell({.connection = true});
	// Connected and still searching, the list has no reason to give yet.
	EXPECT_EQ(List().GetEmptyText(), "");
	// 0xFFFE reports the end of the search. Nothing was found, and "ab" has only two letters, so
	// the list explains that words need three.
	tellProgress(0xFFFE);
	EXPECT_TRUE(List().GetEmptyText().Contains("three letters")) << List().GetEmptyText();
	PaintAll();
}

TEST_F(SearchDlg, WhoeverStartsAnotherOneIsNotToldThatTheFirstHasFoundNothing)
{
	Start("x");
	// Taken before the second search starts, so that it surely means the list of the first.
	const CSearchListCtrl& first = List();
	StartAnother();
	EXPECT_TRUE(first.GetEmptyText().Contains("cut off")) << first.GetEmptyText();
}

TEST_F(SearchDlg, TheFootOfTheWindowHearsOfTheBeginningAndTheEnd)
{
	const CapturedLog log;
	Start("x");
	window.Press(IDW_SEARCH_STOP);
	// Closing the tab of a search that was already stopped adds no second message about its end.
	window.Press(IDW_SEARCH_CLEAR);
	loop.RunPending();
	EXPECT_EQ(log.Lines(), (std::vector<std::string>{"The search has begun.", "The search has ended."}));
}

TEST_F(SearchDlg, ALinkIsNoName)
{
	// A link to a file, a magnet link and a bare hash in mixed case. Each brings one message,
	// while a hash behind "ed2k::" is let through as a text to search for.
	for (const char* const text : {"ed2k://|file|a|1|0123456789abcdef0123456789abcdef|/", "magnet:?xt=urn:x",
	         "0123456789abcdef0123456789ABCDEF"}) {
		const Answers answers(wxID_OK);
		Type(IDW_SEARCH_NAME, text);
		window.Press(IDW_SEARCH_START);
		EXPECT_EQ(answers.texts.size(), 1) << text;
	}
	EXPECT_FALSE(IsLinkOrHash("ed2k::0123456789abcdef0123456789abcdef"));
}

TEST_F(SearchDlg, TheDownKeyLeadsFromTheNameToTheResults)
{
	window.Get(IDW_SEARCH_NAME).SetFocus();
	Start("x");
	PaintAll();
	EXPECT_EQ(wxWindow::FindFocus(), &window.Get(IDW_SEARCH_NAME)) << "the user may go on typing";
	TellResults({Result(1, "b.mp3", 2), Result(2, "a.mp3", 5)});
	wxKeyEvent down(wxEVT_KEY_DOWN);
	down.m_keyCode = WXK_DOWN;
	window.Get(IDW_SEARCH_NAME).ProcessWindowEvent(down);
	PaintAll();
	// The focus goes to the part of the list that takes the keys, so its parent is compared. The
	// first row, result 2, is selected on the way.
	EXPECT_EQ(wxWindow::FindFocus()->GetParent(), &List());
	EXPECT_EQ(List().GetSelectedItems(), std::vector<RowId>{2});
}

TEST_F(SearchDlg, NamesOfOneFileStayBelowItInEveryOrder)
{
	Start("x");
	TellResults({Result(1, "m", 3), Result(2, "a", 1, 1), Result(3, "z", 2, 1), Result(4, "n", 9)});
	EXPECT_EQ(Rows(), (std::vector<RowId>{1, 4}));
	List().SelectItems({1});
	wxCommandEvent open(wxEVT_LISTBOX_DCLICK, IDW_RESULT_LIST);
	List().ProcessWindowEvent(open);
	EXPECT_EQ(Rows(), (std::vector<RowId>{1, 2, 3, 4}));
	// Files turn round to "n", "m", and the names below "m" turn round among themselves to "z",
	// "a". They do not mix with the files.
	List().SetSorting({.column = 0, .isDescending = true});
	EXPECT_EQ(Rows(), (std::vector<RowId>{4, 1, 3, 2}));
}

TEST_F(SearchDlg, KeysOpenAndCloseTheNamesOfAFile)
{
	Start("x");
	TellResults({Result(1, "m", 3), Result(2, "a", 1, 1), Result(3, "z", 2, 1), Result(4, "n", 9)});
	List().SelectItems({1});
	PressKey(List(), WXK_RIGHT);
	EXPECT_EQ(Rows(), (std::vector<RowId>{1, 2, 3, 4}));
	EXPECT_TRUE(GetSpokenAtFocus(window.GetFrame()).starts_with("m, expanded, "));
	// Two steps down lead to the second name, result 3. The left key first goes up to the file,
	// the next one closes it, and a third has nothing left to do but must keep the focus in the
	// list.
	PressKey(List(), WXK_DOWN);
	PressKey(List(), WXK_DOWN);
	PressKey(List(), WXK_LEFT);
	EXPECT_EQ(List().GetSelectedItems(), std::vector<RowId>{1});
	PressKey(List(), WXK_LEFT);
	EXPECT_EQ(Rows(), (std::vector<RowId>{1, 4}));
	EXPECT_TRUE(GetSpokenAtFocus(window.GetFrame()).starts_with("m, collapsed, "));
	PressKey(List(), WXK_LEFT);
	EXPECT_EQ(wxWindow::FindFocus()->GetParent(), &List()) << "no key leads out of the list by accident";
}

TEST_F(SearchDlg, NewNamesJoinAnOpenFileWhateverIsSelected)
{
	Start("x");
	TellResults({Result(1, "m", 3), Result(2, "a", 1, 1), Result(3, "z", 2, 1), Result(4, "n", 9)});
	List().SelectItems({1});
	PressKey(List(), WXK_RIGHT);
	List().SelectItems({3});
	// Result 5 is a new name of file 1, result 6 a new file, and file 1 itself is now called "q".
	// It moves behind "n" and "o" and takes its names along, with "b" between "a" and "z".
	TellResults({Result(5, "b", 4, 1), Result(6, "o", 7), Result(1, "q", 9)});
	EXPECT_EQ(Rows(), (std::vector<RowId>{4, 6, 1, 2, 5, 3}));
	EXPECT_EQ(List().GetSelectedItems(), std::vector<RowId>{3});
	EXPECT_TRUE(Title().EndsWith("x (6)")) << Title();

	window.Get<wxCheckBox>(IDW_SEARCH_FILTERING).SetValue(true);
	Type(IDW_SEARCH_FILTER, "b");
	window.Press(IDW_SEARCH_FILTER_APPLY);
	// Only the name "b" matches, but its file "q" stays above it, as a name cannot stand alone.
	// The selected "z" is hidden and loses its selection.
	EXPECT_EQ(Rows(), (std::vector<RowId>{1, 5}));
	TellResults({Result(7, "bb", 4, 1), Result(8, "c", 7)});
	EXPECT_EQ(Rows(), (std::vector<RowId>{1, 5, 7}));
	EXPECT_TRUE(List().GetSelectedItems().empty());
}

TEST_F(SearchDlg, TheFilterHidesWhatDoesNotMatch)
{
	Start("x");
	TellResults({Result(1, "film.avi", 3), Result(2, "film.txt", 1)});
	window.Get<wxCheckBox>(IDW_SEARCH_FILTERING).SetValue(true);
	Type(IDW_SEARCH_FILTER, "\\.avi$");
	window.Press(IDW_SEARCH_FILTER_APPLY);
	EXPECT_EQ(Rows(), std::vector<RowId>{1});
	// One row is shown out of two results.
	EXPECT_TRUE(Title().EndsWith("x (1/2)")) << Title();
	Type(IDW_SEARCH_FILTER, "*("); // no expression: nothing changes
	window.Press(IDW_SEARCH_FILTER_APPLY);
	EXPECT_EQ(Rows(), std::vector<RowId>{1});
}

TEST(SearchFilter, FindsWhatSearchesFind)
{
	for (const auto& [name, text, isFound, isFoundInKad] : NAMES_AND_TEXTS) {
		CSearchFile result;
		result.SetName(wxString::FromUTF8(name));
		// Each word is a filter of its own and all must match, so their order in the name does not
		// matter. Brackets and quotes only separate words here.
		const wxArrayString words =
		    wxStringTokenize(wxString::FromUTF8(text), wxString::FromUTF8(" \t\n()\"“”"), wxTOKEN_STRTOK);
		const bool matches = std::ranges::all_of(
		    words, [&](const wxString& word) { return CSearchFilter(word, false, false).Matches(result); });
		EXPECT_EQ(matches, isFound) << text << " for " << name;
	}
}

TEST(SearchFilter, TheTurkishCapitalStandsForBothSmallLetters)
{
	CSearchFile result;
	for (const char* const name : {"KADIN", "kadın", "kadin"}) {
		result.name = wxString::FromUTF8(name);
		// Nine pairs of name and word, with the dotted and the dotless small letter on either
		// side. Each pair has to match.
		for (const char* const word : {"KADIN", "Kadın", "kadin"}) {
			EXPECT_TRUE(CSearchFilter(wxString::FromUTF8(word), false, false).Matches(result))
			    << name << word;
		}
	}
}

TEST(SearchFilter, NoNameMakesItRunAway)
{
	// A group that repeats inside a repetition can be divided in a huge number of ways. A matcher
	// that tries them all would not come back from a long name without a digit.
	const CSearchFilter filter("([a-z]+ ?)+[0-9]", false, false);
	CSearchFile result;
	std::string name = "season 2";
	result.SetName(name);
	EXPECT_TRUE(filter.Matches(result));
	// Ends at 252 characters: 42 times the six of "words ".
	for (name.clear(); name.size() < 250;) {
		name += "words ";
	}
	result.SetName(name);
	const std::clock_t start = std::clock();
	for (int i = 0; i < 100; ++i) {
		EXPECT_FALSE(filter.Matches(result));
	}
	// Processor time, so a busy machine does not spoil the measurement: 100 attempts in less than
	// a second.
	EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC);
}

TEST_F(SearchDlg, ARefusedSearchSaysWhyAndHasNoTab)
{
	const Answers answers(wxID_OK);
	Type(IDW_SEARCH_NAME, "x");
	window.Press(IDW_SEARCH_START);
	core.Refuse(EC_OP_SEARCH_START, "not connected");
	PaintAll();
	EXPECT_EQ(answers.texts.size(), 1);
	// A refusal must leave no empty tab behind, and the button is free again for another attempt.
	EXPECT_EQ(window.Get<CVarkNotebook>(IDW_SEARCH_RESULTS).GetPageCount(), 0U);
	EXPECT_TRUE(window.Get(IDW_SEARCH_START).IsEnabled());
}

TEST_F(SearchDlg, AllTabsHaveTheOrderThatTheUserHasChosen)
{
	Start("x");
	StartAnother();
	const auto& tabs = window.Get<CVarkNotebook>(IDW_SEARCH_RESULTS);
	const auto listIn = [&](std::size_t tab) { return static_cast<CSearchListCtrl*>(tabs.GetPage(tab)); };
	const SortKey bySize{.column = 1, .isDescending = true};
	// Set in the first tab and expected as the leading key in the second, which nobody has
	// touched.
	listIn(0)->SetSorting(bySize);
	EXPECT_EQ(listIn(1)->GetLayout().order.front(), bySize);
}

TEST_F(SearchDlg, OnlyTheRunningSearchInKadIsMarked)
{
	window.Get<wxChoice>(IDW_SEARCH_TYPE).SetStringSelection("Kad");
	Start("old");
	EXPECT_TRUE(Title().Contains("!old")) << Title();
	StartAnother(KadSearch);
	// Both tabs bear the same text, so the mark alone tells them apart. It has passed from the
	// first to the second.
	EXPECT_FALSE(Title().Contains("!")) << Title();

	const auto& tabs = window.Get<CVarkNotebook>(IDW_SEARCH_RESULTS);
	EXPECT_TRUE(tabs.GetPageText(1).Contains("!old"));
	constexpr uint32_t ENDED = 0xFFFE;
	TellResults({}); // of the first one
	mirror.RequestResults();
	core.Answer(EC_OP_SEARCH_PROGRESS, {EC_OP_SEARCH_PROGRESS, {CECTag(EC_TAG_SEARCH_PROGRESS, ENDED)}});
	EXPECT_FALSE(tabs.GetPageText(1).Contains("!"));
}

TEST_F(SearchDlg, OtherSettingsLeaveTheChosenKindOfSearch)
{
	auto& kind = window.Get<wxChoice>(IDW_SEARCH_TYPE);
	kind.SetStringSelection("Kad");
	// Both kinds of news may have the choices filled anew, and the selected kind has to survive
	// that.
	mirror.Tell({.categories = true, .settings = true});
	EXPECT_EQ(kind.GetStringSelection(), "Kad");
}

TEST_F(SearchDlg, AKindOfSearchComesBackWithItsNetwork)
{
	auto& kind = window.Get<wxChoice>(IDW_SEARCH_TYPE);
	const auto switchKad = [this](bool isOn) {
		CPreferences::ConnectToKad = isOn;
		mirror.Tell({.settings = true});
	};
	// First Kad is merely where the window began, then the event makes it a choice of the user. In
	// both cases it gives way while its network is off and comes back afterwards.
	for (const bool isChosen : {false, true}) {
		if (isChosen) {
			wxCommandEvent chosen(wxEVT_CHOICE, IDW_SEARCH_TYPE);
			kind.ProcessWindowEvent(chosen);
		}
		switchKad(false);
		EXPECT_EQ(kind.GetStringSelection(), "FileHash");
		switchKad(true);
		EXPECT_EQ(kind.GetStringSelection(), "Kad");
	}
}

TEST_F(SearchDlg, BeginsWithANetworkThatIsConnected)
{
	const auto connect = [this](uint32_t bits) {
		mirror.serverconnect.TakeState(CECTag(EC_TAG_CONNSTATE, bits));
		mirror.Tell({.connection = true});
	};
	auto& kind = window.Get<wxChoice>(IDW_SEARCH_TYPE);
	CPreferences::ConnectToED2K = true;
	mirror.Tell({.settings = true});
	// Without an event this does not count as the user's choice, so the window may still follow
	// the connection: to Kad, and back to "Local" with a server.
	kind.SetStringSelection("Local");
	connect(EC_STATE_KAD_RUNNING | EC_STATE_KAD_CONNECTED);
	EXPECT_EQ(kind.GetStringSelection(), "Kad");
	connect(EC_STATE_ED2K_CONNECTED);
	EXPECT_EQ(kind.GetStringSelection(), "Local");

	kind.SetStringSelection("Global");
	wxCommandEvent chosen(wxEVT_CHOICE, IDW_SEARCH_TYPE);
	kind.ProcessWindowEvent(chosen);
	// From the event on the user has decided. "Global" stays although Kad is the only network
	// connected.
	connect(EC_STATE_KAD_RUNNING | EC_STATE_KAD_CONNECTED);
	EXPECT_EQ(kind.GetStringSelection(), "Global");
}

TEST_F(SearchDlg, ANewResultDoesNotHaveAllOthersFilteredAgain)
{
	Start("x");
	std::string longName;
	// Counts bytes: at two for each letter the name ends with 125 letters.
	while (longName.size() < 250) {
		longName += "é";
	}
	std::vector<CECTag> results;
	for (uint32_t id = 1; id <= 5000; ++id) {
		results.push_back(Result(id, longName.c_str(), 1));
	}
	TellResults(results);
	window.Get<wxCheckBox>(IDW_SEARCH_FILTERING).SetValue(true);
	// None of the 5000 names has this letter, so the filter must read each of them to its end.
	Type(IDW_SEARCH_FILTER, "ö");
	const auto measure = [](const auto& act) {
		const std::clock_t start = std::clock();
		act();
		return std::clock() - start;
	};
	const std::clock_t filtering = measure([&] { window.Press(IDW_SEARCH_FILTER_APPLY); });
	EXPECT_TRUE(Title().EndsWith("(0/5000)")) << Title();
	const std::clock_t updating = measure([&] { TellResults({Result(5001, "ö", 1)}); });
	EXPECT_TRUE(Title().EndsWith("(1/5001)")) << Title();
	// One new result may cost less than a tenth of filtering the whole list. If the old ones were
	// filtered again for it, both times would be about equal.
	EXPECT_LT(10 * updating, filtering);
}
