/*
 * Runs two users, each with a daemon of his own and a window, on one test router, and follows a
 * file from Ann to Bob through the controls of their windows. The fixture's constructor has Ann
 * share the file and both meet in Kad, so a test body begins with two connected daemons. A daemon
 * answers later than a click returns, so steps that depend on one are followed by WaitUntil, which
 * polls until the result is there. The router is slowed before a download starts and freed again
 * when the file may become complete.
 */
#include <algorithm>
#include <random>

#include <wx/choice.h>

#include <gtest/gtest.h>

#include "User.h"
#include "app/UserEvents.h"
#include "gui/clients/CommentDialog.h"
#include "gui/clients/GenericClientListCtrl.h"
#include "gui/mirror/WindowConfig.h"
#include "gui/networks/NetworkIds.h"
#include "gui/search/SearchIds.h"
#include "gui/settings/DirectoryTreeCtrl.h"
#include "gui/settings/SettingIds.h"
#include "gui/shared/SharedIds.h"
#include "gui/transfers/CatDialog.h"
#include "gui/transfers/TransferIds.h"
#include "gui/widgets/VarkNotebook.h"
#include "gui/window/Toolbar.h"
#include "support/window/Answers.h"

namespace {

/// Bytes a second: the file is still on its way when the test looks.
constexpr uint64_t SLOW = 500'000;

/// It can't be compressed, which would make it quick.
std::string MakeContent()
{
	std::mt19937 random(1); // the same in every run
	// At SLOW these 9,000,000 bytes take about 18 seconds, which is the time a test has to work
	// with an unfinished download.
	std::string content(9'000'000, 0);
	std::ranges::generate(content, [&random] { return static_cast<char>(random()); });
	return content;
}

class WholeWay : public testing::Test {
protected:
	WholeWay()
	{
		AnnSharesHerFile();
		BobMeetsAnnInKad();
	}

	void AnnSharesHerFile()
	{
		std::filesystem::create_directory(ann.File("Shared"));
		WriteWholeFile(ann.File("Shared/summer.avi"), content);
		ann.ShowPage(IDT_PREFERENCES);
		auto& folders = ann.Get<CDirectoryTreeCtrl>(IDW_SHARED_FOLDERS);
		// The tree can be found before its top-level window is shown, so the wait is for that
		// window.
		ann.WaitUntil("The preferences", [&] { return wxGetTopLevelParent(&folders)->IsShown(); });
		folders.SetSharedDirectories(CSharedFolders({CPath(wxString::FromUTF8(ann.File("Shared")))}));
		ann.Press(IDW_PREFERENCES_OK);
		ann.ShowPage(IDT_SHARED_FILES);
		// This also selects the row, on which the link test relies when it copies the link from
		// Ann's list.
		WaitForRow(ann, IDW_SHARED_LIST);
	}
	void BobMeetsAnnInKad()
	{
		const auto getState = [](const User& user) { return user.GetMirror().serverconnect.GetState(); };
		// Ann's address must be valid before Bob can type it, and Bob needs a running Kad himself
		// before he can bootstrap from her.
		ann.WaitUntil("I2P", [&] { return getState(ann).isKadRunning && getState(ann).udpDest.IsValid(); });
		bob.WaitUntil("I2P", [&] { return getState(bob).isKadRunning && getState(bob).udpDest.IsValid(); });
		bob.ShowPage(IDT_NETWORKS);
		bob.Type(IDW_KAD_DEST, getState(ann).udpDest.GetText());
		bob.Press(IDW_KAD_BOOTSTRAP);
		bob.WaitUntil("Kad", [&] { return getState(bob).isKadConnected; });
		ann.WaitUntil("Kad", [&] { return getState(ann).isKadConnected; });
	}

	/// Waits until the list has one row, and selects it.
	static RowId WaitForRow(User& user, int list)
	{
		// Looked up afresh at each poll, because the list may not exist yet when the waiting
		// starts. A window that isn't found gives null, and so does the cast of it.
		const auto find = [&] {
			return dynamic_cast<CVarkListCtrl*>(wxWindow::FindWindowById(list, &user.GetWindow()));
		};
		user.WaitUntil("A row in list " + std::to_string(list),
		    [&] { return find() != nullptr && find()->GetRows().GetCount() == 1; });
		const RowId row = find()->GetRows().GetRows().front();
		// Callers need the selection: the menu commands and the download button that follow don't
		// say which row they mean.
		find()->SelectItems({row});
		return row;
	}
	static bool HasNone(const User& user, int list)
	{
		return user.Get<CVarkListCtrl>(list).GetRows().GetCount() == 0;
	}
	// Keep the row id, not the pointer: the mirror is replaced at a restart, after which the id is
	// fetched anew as well.
	[[nodiscard]] const CPartFile* FindDownload(RowId row) const
	{
		return bob.GetMirror().knownfiles.FindDownload(row);
	}

	// The order of these members matters. The content must exist before the constructor's body
	// writes it, and the users need the loop, the settings and the router. They are also destroyed
	// first, while the loop that closes their windows still lives.
	const std::string content = MakeContent();
	TempDir home;
	EventLoop loop;
	WindowConfig config{home};
	Router router{0, KIND_MANNERS};
	User ann{loop, router};
	User bob{loop, router};
};

} // namespace

TEST_F(WholeWay, AWordLeadsToAFileThatIsRatedAndSharedInTurn)
{
	// A search that starts before the keyword is indexed could end with an empty list.
	bob.WaitUntil("The name of the file in Kad",
	    [&] { return bob.GetMirror().statistics.GetValues().kadIndexedKeywords > 0; });
	bob.ShowPage(IDT_SEARCH);
	bob.Type(IDW_SEARCH_NAME, "summer");
	bob.Press(IDW_SEARCH_START);
	WaitForRow(bob, IDW_RESULT_LIST);
	router.SetFaults({.bytesPerSecond = SLOW});
	bob.Press(IDW_SEARCH_DOWNLOAD);

	bob.ShowPage(IDT_TRANSFERS);
	const RowId download = WaitForRow(bob, IDW_DOWNLOAD_LIST);
	bob.WaitUntil("The first bytes", [&] { return FindDownload(download)->completed > 0; });
	WaitForRow(bob, IDW_SOURCES_LIST);
	bob.Choose(IDW_SOURCES_LIST, IDM_ADD_FRIEND);
	{
		// The helper has to be in place before the command opens the dialog, and the block ends it
		// before the next step.
		const DialogUser films([this](wxDialog& dialog) {
			TypeInto(dialog, IDW_CAT_TITLE, "Films");
			// The category gets Bob's usual folder, since the finished file is looked for there
			// below.
			TypeInto(dialog, IDW_CAT_INCOMING, wxString::FromUTF8(bob.File("Incoming")));
			PressButton(dialog, wxID_OK);
		});
		bob.Choose(IDW_CATEGORY_NOTEBOOK, IDM_CAT_ADD);
	}
	const auto& tabs = bob.Get<CVarkNotebook>(IDW_CATEGORY_NOTEBOOK);
	bob.WaitUntil("The category", [&] { return tabs.GetPageCount() == 2; });
	bob.Choose(IDW_DOWNLOAD_LIST, IDM_ASSIGN_CATEGORY + 1);
	bob.WaitUntil("The download in it", [&] { return tabs.GetPageText(1) == "Films (1/1)"; });

	const std::string copy = home.File("copy");
	// The command is set while the router is still slow. Later the download might complete before
	// there is anything to run.
	CUserEvents::UseGUICommands();
	*CUserEvents::GetGUIEnableVar(CUserEvents::DownloadCompleted) = true;
	*CUserEvents::GetGUICommandVar(CUserEvents::DownloadCompleted) = wxString::FromUTF8("cp %FILE " + copy);
	router.SetFaults({});
	bob.WaitUntil("The whole file", [&] { return !FindDownload(download)->IsPartFile(); });
	EXPECT_TRUE(ReadWholeFile(bob.File("Incoming/summer.avi")) == content);
	// The copy exists before it is complete, so its content is compared at each poll too.
	bob.WaitUntil("What his command makes of it",
	    [&] { return std::filesystem::exists(copy) && ReadWholeFile(copy) == content; });
	*CUserEvents::GetGUIEnableVar(CUserEvents::DownloadCompleted) = false;
	bob.ShowPage(IDT_SHARED_FILES);
	WaitForRow(bob, IDW_SHARED_LIST);
	{
		const DialogUser praise([](wxDialog& dialog) {
			TypeInto(dialog, IDW_COMMENT_TEXT, "warm");
			GetControl<wxChoice>(dialog, IDW_COMMENT_RATING).SetSelection(5);
			PressButton(dialog, IDW_COMMENT_APPLY);
		});
		bob.Choose(IDW_SHARED_LIST, IDM_SHARED_COMMENT);
	}
	// Takes the row from the list at each call, so that it also works with the new window after
	// the restart. The list must have a row by then.
	const auto hasComment = [&] {
		const RowId row = bob.Get<CVarkListCtrl>(IDW_SHARED_LIST).GetRows().GetRows().front();
		const CKnownFile& file = *bob.GetMirror().knownfiles.Find(row);
		return file.comment == "warm" && file.rating == 5;
	};
	bob.WaitUntil("The comment", hasComment);
	bob.ShowPage(IDT_TRANSFERS);
	bob.Press(IDW_CLEAR_COMPLETED);
	bob.WaitUntil("No download", [&] { return HasNone(bob, IDW_DOWNLOAD_LIST); });

	// The comment, the friend and the category have to outlast the restart, but not the page with
	// the search results. The category now counts no files, as the completed download has been
	// cleared.
	bob.Restart();
	bob.ShowPage(IDT_SHARED_FILES);
	WaitForRow(bob, IDW_SHARED_LIST);
	EXPECT_TRUE(hasComment());
	EXPECT_EQ(bob.GetMirror().friendlist.GetCount(), 1);
	EXPECT_EQ(bob.Get<CVarkNotebook>(IDW_CATEGORY_NOTEBOOK).GetPageText(1), "Films (0/0)");
	EXPECT_EQ(bob.Get<CVarkNotebook>(IDW_SEARCH_RESULTS).GetPageCount(), 0);
}

TEST_F(WholeWay, ALinkLeadsToAFileAlsoWhenAllProgramsStartAnewMeanwhile)
{
	router.SetFaults({.bytesPerSecond = SLOW});
	ann.Choose(IDW_SHARED_LIST, IDM_SHARED_LINK_SOURCE);
	bob.ShowPage(IDT_TRANSFERS);
	auto& links = bob.Get<wxTextCtrl>(IDW_FAST_LINKS);
	links.Paste(); // the clipboard takes its time
	bob.WaitUntil("The link", [&] { return !links.IsEmpty(); });
	bob.Press(IDW_COMMIT_LINKS);
	RowId download = WaitForRow(bob, IDW_DOWNLOAD_LIST);
	bob.WaitUntil("The first bytes", [&] { return FindDownload(download)->completed > 0; });

	ann.Restart();
	// A restart destroys the old window, so references to its controls, such as links, must not be
	// used from here on.
	bob.Restart();
	download = WaitForRow(bob, IDW_DOWNLOAD_LIST);
	// Checked while the router is still slow: the bytes that came before the restart must still
	// count.
	EXPECT_GT(FindDownload(download)->completed, 0U);
	router.SetFaults({});
	bob.WaitUntil("The whole file", [&] { return !FindDownload(download)->IsPartFile(); });
	EXPECT_TRUE(ReadWholeFile(bob.File("Incoming/summer.avi")) == content);
}
