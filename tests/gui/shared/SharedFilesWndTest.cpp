/*
 * Checks the page of shared files from the daemon's messages to what the user sees and back to the
 * commands he sends. Tell hands over tags as if the daemon had sent them, the list shows them, and
 * a chosen command leaves a packet in core, where the tests read it. Files must be told before
 * they can be selected, and selected before a command can concern them. Further tests narrow the
 * window or enlarge the text and wait until the layout has followed.
 */
#include "gui/shared/SharedFilesWnd.h"

#include <gtest/gtest.h>
#include <wx/clipbrd.h>
#include <wx/stattext.h>
#include <wx/textdlg.h>

#include "gui/list/ShortenedValues.h"
#include "gui/mirror/DescribedTags.h"
#include "gui/mirror/WindowTest.h"
#include "gui/shared/SharedColumns.h"
#include "gui/shared/SharedFilesCtrl.h"
#include "gui/shared/SharedIds.h"
#include "gui/widgets/DesktopLook.h"
#include "support/window/Answers.h"
#include "support/window/Controls.h"
#include "support/window/Screen.h"

namespace {

// The uploaded amount stands for both this session and all time, so the two halves of a total come
// out equal.
CECTag Shared(uint32_t id, const char* name, uint64_t uploaded)
{
	return WithChildren(CECTag(EC_TAG_KNOWNFILE, id),
	    {CECTag(EC_TAG_PARTFILE_NAME, name), CECTag(EC_TAG_PARTFILE_SIZE_FULL, 1000U),
	        CECTag(EC_TAG_KNOWNFILE_XFERRED, uploaded), CECTag(EC_TAG_KNOWNFILE_XFERRED_ALL, uploaded)});
}

class SharedFilesWnd : public WindowTest {
protected:
	TestWindow window{[this](wxWindow* parent) { return new CSharedFilesWnd(parent, mirror); }};
	// Declared after the window, as it is looked up in there when the fixture is made.
	CSharedFilesCtrl& list = window.Get<CSharedFilesCtrl>(IDW_SHARED_LIST);
};

} // namespace

TEST_F(SharedFilesWnd, TotalsOfTheSelectedFilesAreRightAboveFourGigabytes)
{
	// Three GB fit into 32 bits, but the sum of 6 GB doesn't: it would wrap round to 2 GB.
	Tell({Shared(1, "a", uint64_t{3} << 30), Shared(2, "b", uint64_t{3} << 30),
	    CECTag(EC_TAG_PARTFILE, 3U)}); // a download of which nothing is shared
	EXPECT_EQ(window.Get<wxStaticText>(IDW_SHARED_LABEL).GetLabelText(), "Shared Files (2)");
	list.SelectItems({1, 2});
	EXPECT_EQ(window.Get<wxStaticText>(IDW_SHARED_TRANSFERRED).GetLabelText(), "6.000 GB / 6.000 GB");
}

TEST_F(SharedFilesWnd, OnASmallScreenTheListsAreNoWiderThanThePage)
{
	constexpr int NARROW = 660;
	window.GetFrame().SetClientSize(NARROW, TestWindow::HEIGHT);
	Tell({Shared(1, "a", 888'888'888'888)});
	const wxWindow& caption = window.Get(IDW_SHARED_CAPTION);
	// The new size takes effect in the event loop. The caption has to be visible first, or its
	// absence below would prove nothing.
	EXPECT_TRUE(loop.RunUntil([&] { return caption.IsShown() && list.GetSize().x <= NARROW; }));
	list.SelectItems({1});
	PaintAll();
	EXPECT_FALSE(caption.IsShown());
	EXPECT_LE(list.GetSize().x, NARROW);

	const wxWindow& accepts = window.Get(IDW_SHARED_ACCEPTS);
	EXPECT_TRUE(accepts.IsShown());
	// Long numbers in the request and accept counts need more room than before, so that the next
	// label has to give way.
	constexpr uint32_t OFTEN = 888'888'888;
	Tell({WithChildren(CECTag(EC_TAG_KNOWNFILE, 1U),
	    {CECTag(EC_TAG_KNOWNFILE_REQ_COUNT, OFTEN), CECTag(EC_TAG_KNOWNFILE_REQ_COUNT_ALL, OFTEN),
	        CECTag(EC_TAG_KNOWNFILE_ACCEPT_COUNT, OFTEN),
	        CECTag(EC_TAG_KNOWNFILE_ACCEPT_COUNT_ALL, OFTEN)})});
	PaintAll();
	EXPECT_FALSE(accepts.IsShown());
	EXPECT_LE(list.GetSize().x, NARROW);
}

TEST_F(SharedFilesWnd, ALargerTextMakesTheListsNoWiderThanThePage)
{
	constexpr int ENOUGH_FOR_USUAL_TEXT = 1000;
	FollowDesktop(window.GetFrame());
	Tell({Shared(1, "a", 888'888'888'888)});
	list.SelectItems({1});
	window.GetFrame().SetClientSize(ENOUGH_FOR_USUAL_TEXT, TestWindow::HEIGHT);
	const wxWindow& caption = window.Get(IDW_SHARED_CAPTION);
	// At the usual text size the page is wide enough for the caption. This is the state from which
	// the larger text must take it away.
	EXPECT_TRUE(loop.RunUntil([&] { return list.GetSize().x == ENOUGH_FOR_USUAL_TEXT; }));
	EXPECT_TRUE(caption.IsShown());
	// The larger text lasts as long as this object does. The frame keeps its width, so only the
	// text can be what hides the caption.
	const TextSize large(18);
	EXPECT_TRUE(
	    loop.RunUntil([&] { return !caption.IsShown() && list.GetSize().x == ENOUGH_FOR_USUAL_TEXT; }));
}

TEST_F(SharedFilesWnd, OfSeveralSelectedFilesTheClickedOneIsRenamed)
{
	Tell({Shared(1, "a", 0), Shared(2, "b", 0)});
	list.SelectItems({2, 1}); // the first one is current, as after a click

	wxString name;
	// Runs while the question is open, and looks through the open windows for the name that it
	// proposes. The answer is to cancel, since the proposal is what matters here.
	const Answers cancel(wxID_CANCEL, [&name] {
		for (wxWindow* const shown : wxTopLevelWindows) {
			if (const auto* const question = dynamic_cast<wxTextEntryDialog*>(shown)) {
				name = question->GetValue();
			}
		}
	});
	ChooseCommand(list, IDM_SHARED_RENAME);
	EXPECT_EQ(name, "b");
}

TEST_F(SharedFilesWnd, ACollectionOfVeryManyFilesIsAddedOnlyWhenTheUserSaysSo)
{
	std::string links;
	// Each line names a file, so a yes has to lead to 101 commands.
	for (int number = 0; number < 101; ++number) {
		links += "ed2k://|file|a|1|" + std::string(32, 'A') + "|/\n";
	}
	// The collection is read from the disk. The daemon's tags give its folder and its name
	// separately, and together they have to lead to this file.
	WriteWholeFile(home.File("a.peldacollection"), links);
	Tell({WithChildren(CECTag(EC_TAG_KNOWNFILE, 1U),
	    {CECTag(EC_TAG_PARTFILE_NAME, "a.peldacollection"), CECTag(EC_TAG_PARTFILE_SIZE_FULL, 1000U),
	        CECTag(EC_TAG_KNOWNFILE_FILENAME, home.Path().string())})});
	list.SelectItems({1});
	for (const auto& [answer, count] : {std::pair{wxID_NO, 0}, {wxID_YES, 101}}) {
		const Answers user(answer);
		ChooseCommand(list, IDM_SHARED_COLLECTION);
		// The question comes once per command, not once per link.
		EXPECT_EQ(user.texts.size(), 1U);
		EXPECT_EQ(std::ranges::count(core.GetWaiting(), EC_OP_ADD_LINK), count);
	}
}

TEST_F(SharedFilesWnd, TheUserChoosesAPriorityOrHasTheFoldersReadAgain)
{
	Tell({Shared(1, "a", 0)});
	list.SelectItems({1});
	for (const auto& [command, priority] :
	    std::vector<std::pair<int, FilePriority>>{{IDM_SHARED_PRIO_VERY_LOW, PRIORITY_VERY_LOW},
	        {IDM_SHARED_PRIO_LOW, PRIORITY_LOW}, {IDM_SHARED_PRIO_NORMAL, PRIORITY_NORMAL},
	        {IDM_SHARED_PRIO_HIGH, PRIORITY_HIGH}, {IDM_SHARED_PRIO_VERY_HIGH, PRIORITY_VERY_HIGH},
	        {IDM_SHARED_PRIO_RELEASE, PRIORITY_RELEASE}, {IDM_SHARED_PRIO_AUTO, PRIORITY_AUTO}}) {
		ChooseCommand(list, command);
		// Taking the packet away leaves nothing for the next round to mistake for its own.
		const CECPacket sent = core.TakeLast();
		EXPECT_EQ(sent.GetOpCode(), EC_OP_SHARED_SET_PRIO);
		// The priority is sent as a child of the tag that names the file, so each file carries its
		// own.
		EXPECT_EQ(Describe(sent.GetChildren()), "0300=0000{0309=" + std::to_string(priority) + "}");
	}
	window.Press(IDW_RELOAD_SHARED);
	// Comparing the whole list also shows that no priority command is left over from the loop.
	EXPECT_EQ(core.GetWaiting(), std::vector<uint8_t>{EC_OP_RELOAD_SHARED_FILES});
}

TEST_F(SharedFilesWnd, APlainLinkDoesNotSayWhoHasTheFile)
{
	Tell({Shared(1, "a", 0)});
	// A link with a source needs both: a connection and an address of our own that it can name.
	TellStatistics({WithChildren(CECTag(EC_TAG_CONNSTATE, unsigned{EC_STATE_KAD_CONNECTED}),
	    {CECTag(EC_TAG_OWN_TCP_DEST, CI2PAddress::FromBinary(CI2PAddress::Raw{1}))})});
	list.SelectItems({1});
	for (const bool namesUs : {false, true}) {
		ChooseCommand(list, namesUs ? IDM_SHARED_LINK_SOURCE : IDM_SHARED_LINK);
		wxTextDataObject copied;
		// The clipboard can be read only while it is open. The lock closes it at the end of each
		// round, before the next command copies something.
		const wxClipboardLocker lock;
		ASSERT_TRUE(wxTheClipboard->GetData(copied));
		EXPECT_EQ(copied.GetText().Contains("|sources,"), namesUs) << copied.GetText();
	}
}

TEST_F(SharedFilesWnd, ALinkNamesTheUserOnlyWhileOthersCanReachHim)
{
	Tell({Shared(1, "a", 0)});
	list.SelectItems({1});
	for (const unsigned state : {0U, unsigned{EC_STATE_KAD_CONNECTED}}) {
		TellStatistics({CECTag(EC_TAG_CONNSTATE, state)});
		const Answers ok(wxID_OK);
		ChooseCommand(list, IDM_SHARED_LINK_SOURCE);
		// With state 0 there is one message instead of a link. While connected, no question or
		// message appears.
		EXPECT_EQ(ok.texts.empty(), state != 0) << "else he reads why not";
	}
}

TEST_F(SharedFilesWnd, NumbersAreWholeAtAnyTextSize)
{
	// The values have many digits, so that the columns are tested with about the widest texts they
	// have to hold.
	CKnownFile file;
	ASSERT_TRUE(file.hash.Decode("FEDCBA9876543210FEDCBA9876543210"));
	file.size = 88'746'123'456;
	file.requests = 17'404;
	file.allTimeRequests = 740'736;
	file.accepts = 12'738;
	file.allTimeAccepts = 174'070;
	file.uploaded = 11'162'123'456;
	file.allTimeUploaded = 904'035'123'456;
	file.isAutoUpPriority = true;
	file.completeSources = 1234;
	file.totalSources = 2345;
	EXPECT_EQ(FindShortenedValues(GetSharedColumns(), file), "");
}
