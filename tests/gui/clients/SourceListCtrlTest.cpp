/*
 * Shows the sources of downloads in a list, and checks the order of the rows, their updates and
 * the commands of their menu. The daemon's messages change the mirror first, and UpdateSources()
 * then tells the list which clients or files to look at again. A row stands for a client together
 * with a file, so the same client can be a normal source in one view and one that is asked for
 * another file in the next. Commands are judged by the requests that wait in the core.
 */
#include "gui/clients/SourceListCtrl.h"

#include <algorithm>

#include <gtest/gtest.h>
#include <wx/uiaction.h>

#include "gui/clients/ClientColumns.h"
#include "gui/list/ShortenedValues.h"
#include "gui/mirror/DescribedTags.h"
#include "gui/mirror/WindowTest.h"
#include "support/window/Controls.h"
#include "support/window/Hands.h"
#include "support/window/Screen.h"

namespace {

constexpr int LIST = 4711;
constexpr uint32_t FILM = 7;
constexpr uint32_t SONG = 8;
constexpr uint32_t OTHER = 9;

CECTag Download(uint32_t id, const char* name)
{
	return WithChildren(CECTag(EC_TAG_PARTFILE, id),
	    {CECTag(EC_TAG_PARTFILE_NAME, name), CECTag(EC_TAG_PARTFILE_SIZE_FULL, 30'000'000U)});
}

CECTag Client(uint32_t id, const char* name, uint32_t file, DownloadState state)
{
	return WithChildren(CECTag(EC_TAG_CLIENT, id),
	    {CECTag(EC_TAG_CLIENT_NAME, name), CECTag(EC_TAG_CLIENT_REQUEST_FILE, file),
	        CECTag(EC_TAG_CLIENT_DOWNLOAD_STATE, static_cast<uint8_t>(state))});
}

/// The film and the song, each with some sources. Carl and Dora have the film, too, but are asked for others.
class Sources : public WindowTest {
protected:
	// The members below are ready before this body runs, so the clients, the window and the list
	// can be used here. Carl and Dora, 3 and 4, are the film's sources that are asked for other
	// files.
	Sources() { TellSources({ANN, BOB, CARL, DORA}, {3, 4}); }

	void TellSources(std::vector<CECTag> clients, const std::vector<uint32_t>& a4afOfFilm)
	{
		CECTag others = CECEmptyTag(EC_TAG_PARTFILE_A4AF_SOURCES);
		for (const uint32_t client : a4afOfFilm) {
			others.AddTag(CECTag(EC_TAG_ECID, client));
		}
		Tell({WithChildren(Download(FILM, "film.avi"), {others}), Download(SONG, "song.ogg"),
		    Download(OTHER, "other"), WithChildren(CECEmptyTag(EC_TAG_CLIENT), std::move(clients))});
		list.UpdateSources({.clients = {1, 2, 3, 4}});
	}
	/// The names in the order of the rows; in brackets those who are asked for another file.
	[[nodiscard]] std::string GetNames() const
	{
		std::string names;
		for (const RowId row : list.GetRows().GetRows()) {
			// The client is used without a check: a row whose client has left the mirror must be
			// gone from the list before this is called.
			const CUpDownClient* client = mirror.clientlist.Find(GetClientOf(row));
			const std::string name = client->userName.utf8_string();
			names += client->requestFile == GetFileOf(row) ? name + " " : "(" + name + ") ";
		}
		return names;
	}
	const CECTag ANN = Client(1, "ann", FILM, DS_NONE);
	const CECTag BOB = Client(2, "bob", FILM, DS_ONQUEUE);
	const CECTag CARL = Client(3, "carl", OTHER, DS_DOWNLOADING);
	const CECTag DORA = Client(4, "dora", SONG, DS_DOWNLOADING);

	TestWindow window{[this](wxWindow* parent) { return new CSourceListCtrl(parent, LIST, mirror); }};
	// This refers to a child of the window, so it has to be declared after it.
	CSourceListCtrl& list = window.Get<CSourceListCtrl>(LIST);
};

} // namespace

TEST_F(Sources, ThoseWhoAreAskedForAnotherFileComeLast)
{
	list.ShowSources({FILM});
	EXPECT_EQ(GetNames(), "bob ann (carl) (dora) ");
	list.ShowSources({FILM, SONG});
	// Dora has one row, not two: since the song is shown as well, she stands there without
	// brackets. Carl keeps his, as the file that he is asked for isn't shown.
	EXPECT_EQ(GetNames(), "bob dora ann (carl) ") << "each for the file that he is asked for";
	list.ShowSources({});
	EXPECT_EQ(GetNames(), "");
}

TEST_F(Sources, TheListFollowsTheDaemon)
{
	list.ShowSources({FILM});
	// Ann is missing from this message and has to vanish. Carl is now asked for the film and loses
	// his brackets.
	TellSources({BOB, Client(3, "carl", FILM, DS_DOWNLOADING), DORA, Client(5, "eve", FILM, DS_NONE)}, {4});
	// Eve has the id 5, which TellSources() doesn't pass on, so the list hears of her here.
	list.UpdateSources({.clients = {5}});
	list.SortList();
	EXPECT_EQ(GetNames(), "bob carl eve (dora) ");
}

TEST_F(Sources, ANewNameOfTheirFileIsPaintedAlsoWhenTheyAreQuiet)
{
	list.ShowSources({FILM});
	(void)TakePicture(list);
	// The picture above has already made the list paint itself. What is seen from here on comes
	// from the update.
	bool isPainted = false;
	list.GetChildren().back()->Bind(wxEVT_PAINT, [&](wxPaintEvent& event) {
		// Without this the list's own handler wouldn't get the event, and the rows wouldn't be
		// painted.
		event.Skip();
		isPainted = true;
	});
	list.UpdateSources({.files = {FILM}});
	EXPECT_TRUE(loop.RunUntil([&] { return isPainted; }));
}

TEST_F(Sources, ASwapIsAskedForTheFileOfTheRow)
{
	list.ShowSources({FILM});
	// Carl is asked for another file, but his row belongs to the film, and that is where the swap
	// has to bring him.
	list.SelectItems({MakeClientRow(3, FILM)});
	ChooseCommand(list, IDM_SWAP_SOURCE);
	const CECPacket request = core.Answer(EC_OP_SWAP_CLIENT_TO_FILE, CECPacket(EC_OP_NOOP));
	EXPECT_EQ(request.GetTagByNameSafe(EC_TAG_CLIENT).GetInt(), 3U);
}

TEST_F(Sources, AddToFriendsRemovesNobodyWhoIsOneAlready)
{
	list.ShowSources({FILM});
	Tell({Download(FILM, "film.avi"), WithChildren(CECEmptyTag(EC_TAG_CLIENT), {ANN, BOB, CARL, DORA}),
	    WithChildren(CECEmptyTag(EC_TAG_FRIEND),
	        {WithChildren(CECTag(EC_TAG_FRIEND, 1U), {CECTag(EC_TAG_FRIEND_CLIENT, 2U)})})});
	list.SelectItems({MakeClientRow(1, FILM), MakeClientRow(2, FILM)}); // the menu is that of the first one
	ChooseCommand(list, IDM_ADD_FRIEND);
	const CECPacket request = core.Answer(EC_OP_FRIEND, CECPacket(EC_OP_NOOP));
	EXPECT_NE(request.GetTagByName(EC_TAG_FRIEND_ADD), nullptr);
	// Ann's request has been taken by the answer above. A second one could only be for Bob, who is
	// a friend already and must be left out.
	EXPECT_EQ(std::ranges::count(core.GetWaiting(), EC_OP_FRIEND), 0);
}

TEST_F(Sources, AFriendHasTheFriendSlotAsTheMenuSays)
{
	list.ShowSources({FILM});
	Tell({Download(FILM, "film.avi"), WithChildren(CECEmptyTag(EC_TAG_CLIENT), {ANN, BOB, CARL, DORA}),
	    WithChildren(CECEmptyTag(EC_TAG_FRIEND),
	        {WithChildren(CECTag(EC_TAG_FRIEND, 1U), {CECTag(EC_TAG_FRIEND_CLIENT, 2U)})})});
	list.SelectItems({MakeClientRow(2, FILM)});
	for (const bool isTicked : {true, false}) {
		ChooseCommand(list, IDM_FRIEND_SLOT, isTicked);
		// The request names the friend by his own id, 1, and not by that of his client, 2.
		EXPECT_EQ(Describe(core.TakeLast().GetChildren()), isTicked ? "0808=1{0800=1}" : "0808=0{0800=1}");
	}
}

TEST_F(Sources, NobodyBecomesAFriendByAMenuThatWasToRemoveOneWhoHasGone)
{
	list.ShowSources({FILM});
	Tell({Download(FILM, "film.avi"), WithChildren(CECEmptyTag(EC_TAG_CLIENT), {ANN, BOB}),
	    WithChildren(CECEmptyTag(EC_TAG_FRIEND),
	        {WithChildren(CECTag(EC_TAG_FRIEND, 1U), {CECTag(EC_TAG_FRIEND_CLIENT, 2U)})})});
	// Bob comes first, so the menu is his and offers to remove a friend.
	list.SelectItems({MakeClientRow(2, FILM), MakeClientRow(1, FILM)});
	bool isOpen = false;
	list.Bind(wxEVT_MENU_OPEN, [&](wxMenuEvent&) {
		isOpen = true;
		// While the menu is open, Bob's client goes and his friend entry is left with client 0.
		// The command that comes next was meant to remove him, and mustn't add Ann instead.
		Tell({Download(FILM, "film.avi"), WithChildren(CECEmptyTag(EC_TAG_CLIENT), {ANN}),
		    WithChildren(CECEmptyTag(EC_TAG_FRIEND),
		        {WithChildren(CECTag(EC_TAG_FRIEND, 1U), {CECTag(EC_TAG_FRIEND_CLIENT, 0U)})})});
		ChooseCommand(list, IDM_ADD_FRIEND);
		// An open menu holds up the test, so the key that closes it is queued in advance.
		list.CallAfter([] { wxUIActionSimulator().Char(WXK_ESCAPE); });
	});
	PressKey(*list.GetChildren().back(), WXK_F10, wxMOD_SHIFT);
	// Without a menu there would be no request either, and the check below would prove nothing.
	EXPECT_TRUE(isOpen);
	EXPECT_EQ(std::ranges::count(core.GetWaiting(), EC_OP_FRIEND), 0);
}

TEST_F(Sources, NumbersAreWholeAtAnyTextSize)
{
	CUpDownClient client;
	client.transferredDown = 904'035'123'456;
	client.transferredUp = 386'601'234;
	client.downSpeed = 1481.5F;
	client.upSpeed = 1'481'472;
	client.downloadState = DS_ONQUEUE;
	client.remoteQueueRank = 1234;
	client.oldRemoteQueueRank = 1290;
	client.uploadState = US_ONUPLOADQUEUE;
	client.queueRank = 1234;
	// The source points to the client above, which isn't in the mirror. Its long numbers try the
	// width of the columns, and an empty answer means that none was cut.
	const Source source{&client, SourceItemType::AVAILABLE};
	EXPECT_EQ(FindShortenedValues(GetSourceColumns(mirror), source), "");
	EXPECT_EQ(FindShortenedValues(GetPeerColumns(mirror), source), "");
}
