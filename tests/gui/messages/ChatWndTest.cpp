/*
 * Drives the chat window and the dialog for a new friend as a user would, with a fake daemon
 * behind them. Friends reach the mirror as tags; the tests then select rows, choose commands or
 * press buttons, and look at the pages, the texts or the requests that wait in the core. A request
 * stays in that queue until a test takes it, so the order of cases matters where requests are
 * counted.
 */
#include "gui/messages/ChatWnd.h"

#include <gtest/gtest.h>
#include <wx/textctrl.h>

#include "gui/messages/AddFriend.h"
#include "gui/messages/ChatSelector.h"
#include "gui/messages/FriendListCtrl.h"
#include "gui/messages/MessageIds.h"
#include "gui/mirror/DescribedTags.h"
#include "gui/mirror/WindowTest.h"
#include "support/window/Answers.h"
#include "support/window/Controls.h"
#include "support/window/Screen.h"

namespace {

// The destinations differ in byte 200 only, so a comparison of just their beginnings would take
// two friends for one.
CI2PAddress Destination(uint8_t last)
{
	CI2PAddress::Raw raw{0x0F, 0xA3};
	raw[200] = last;
	return CI2PAddress::FromBinary(raw);
}

CECTag Friend(uint32_t id, const char* name, const CI2PAddress& dest)
{
	return WithChildren(
	    CECTag(EC_TAG_FRIEND, id), {CECTag(EC_TAG_FRIEND_NAME, name), CECTag(EC_TAG_FRIEND_DEST, dest)});
}

class ChatWndTest : public WindowTest {
protected:
	void TellFriends(std::vector<CECTag> friends)
	{
		// The outer tag without a value is the list, the inner ones are the friends. A friend who
		// is left out counts as removed; one who comes as a bare number stays as he was.
		Tell({WithChildren(CECEmptyTag(EC_TAG_FRIEND), std::move(friends))});
	}

	void OpenChats(const std::vector<RowId>& friends)
	{
		auto& list = window.Get<CFriendListCtrl>(IDW_FRIENDS);
		list.SelectItems(friends);
		ChooseCommand(list, IDM_FRIEND_MESSAGE);
	}
	[[nodiscard]] CChatSelector& GetChats() { return window.Get<CChatSelector>(IDW_CHATS); }

	TestWindow window{[this](wxWindow* parent) { return new CChatWnd(parent, mirror); }};
};

} // namespace

TEST_F(ChatWndTest, AChatStaysOpenUntilItsFriendIsRemoved)
{
	TellFriends({Friend(1, "Anna", Destination(1)), Friend(2, "Berta", Destination(2))});
	OpenChats({1, 2});
	EXPECT_EQ(GetChats().GetPageCount(), 2U) << "destinations that begin alike are two friends";

	// Friend 1 keeps his number but gets another name and destination: his tab is renamed, and the
	// command finds the same page again instead of opening a third.
	TellFriends({Friend(1, "Anne", Destination(3)), CECTag(EC_TAG_FRIEND, 2U)});
	EXPECT_EQ(GetChats().GetPageText(0), "Anne");
	OpenChats({1});
	EXPECT_EQ(GetChats().GetPageCount(), 2U) << "who has moved goes on in his chat";
	// Friend 2 is not named any more, so his page goes with him.
	TellFriends({CECTag(EC_TAG_FRIEND, 1U)});
	ASSERT_EQ(GetChats().GetPageCount(), 1U);
	EXPECT_EQ(GetChats().GetPageText(0), "Anne");

	window.Press(IDW_CLOSE_CHAT);
	EXPECT_EQ(GetChats().GetPageCount(), 0U);
	EXPECT_FALSE(window.Get(IDW_SEND_MESSAGE).IsEnabled());
}

TEST_F(ChatWndTest, AMessageThatIsNotSentStaysInTheEntryAndTheChatSaysSo)
{
	TellFriends({Friend(1, "Anna", Destination(1))});
	OpenChats({1});
	window.Get<wxTextCtrl>(IDW_MESSAGE).SetValue("Hello");
	window.Press(IDW_SEND_MESSAGE);
	EXPECT_EQ(window.Get<wxTextCtrl>(IDW_MESSAGE).GetValue(), "Hello");
	EXPECT_TRUE(GetChats().GetCurrentSession()->GetValue().Contains("not sent"));
}

TEST_F(ChatWndTest, AFriendIsAddedByHisDestination)
{
	const Answers ok(wxID_OK);
	struct Case {
		wxString destination;
		wxString hash;
		bool isAdded;
	};
	const wxString valid = Destination(1).GetText();
	// The refused cases stand first, while the queue is still empty. A hash may be left out, but 4
	// digits are too few where 32 are needed. White space around and inside a pasted destination
	// does no harm.
	for (const Case& each : std::initializer_list<Case>{{"", "", false}, {"name.i2p", "", false},
	         {valid, "0123", false}, {" " + valid.Left(70) + "\n" + valid.Mid(70) + "\n", "", true},
	         {valid, "0123456789abcdefABCDEF0123456789", true}}) {
		CAddFriend dialog(&window.GetFrame(), mirror);
		TypeInto(dialog, IDW_FRIEND_DESTINATION, each.destination);
		TypeInto(dialog, IDW_FRIEND_HASH, each.hash);
		PressButton(dialog, IDW_FRIEND_COMMIT);
		EXPECT_EQ(!core.GetWaiting().empty(), each.isAdded) << each.destination << " " << each.hash;
		if (each.isAdded) {
			// No name was typed, so the friend is called after the first two bytes of his
			// destination, 0F A3, written as "a30f".
			const CECPacket request = core.Answer(EC_OP_FRIEND, CECPacket(EC_OP_NOOP));
			EXPECT_EQ(
			    request.GetTagByName(EC_TAG_FRIEND_ADD)->GetTagByName(EC_TAG_FRIEND_NAME)->GetStringData(),
			    "a30f");
		}
	}
}

TEST_F(ChatWndTest, AFriendHasTheFriendSlotAsTheMenuSays)
{
	TellFriends({Friend(1, "Anna", Destination(1))});
	auto& list = window.Get<CFriendListCtrl>(IDW_FRIENDS);
	list.SelectItems({1});
	for (const bool isTicked : {true, false}) {
		// TakeLast empties the queue, so each round sees its own request: the new state as the
		// value, with the number of the friend below it.
		ChooseCommand(list, IDM_FRIEND_SLOT, isTicked);
		EXPECT_EQ(Describe(core.TakeLast().GetChildren()), isTicked ? "0808=1{0800=1}" : "0808=0{0800=1}");
	}
}

TEST_F(ChatWndTest, AFriendGoesOnlyWhenTheUserIsSure)
{
	TellFriends({Friend(1, "Anna", Destination(1))});
	auto& list = window.Get<CFriendListCtrl>(IDW_FRIENDS);
	list.SelectItems({1});
	// The refusal has to come first: the request of the second round is never answered and would
	// be counted in a later one.
	for (const auto& [answer, commands] : {std::pair{wxID_NO, 0U}, {wxID_YES, 1U}}) {
		const Answers answers(answer);
		ChooseCommand(list, IDM_FRIEND_REMOVE);
		EXPECT_EQ(core.GetWaiting().size(), commands);
	}
}

TEST_F(ChatWndTest, AFriendIsInTheListOnceAndTheUserNever)
{
	TellFriends({Friend(1, "Anna", Destination(1))});
	mirror.serverconnect.TakeState(WithChildren(CECTag(EC_TAG_CONNSTATE, 0U),
	    {CECTag(EC_TAG_OWN_TCP_DEST, Destination(2)), CECTag(EC_TAG_OWN_UDP_DEST, Destination(3))}));
	// 1 is the friend in the list, 2 and 3 are our own destinations; these three bring up a
	// message and send nothing. 4 comes last, because its request goes on waiting.
	for (uint8_t number = 1; number <= 4; ++number) {
		const bool isSomebodyElse = number == 4;
		const Answers answers(wxID_OK);
		CAddFriend dialog(&window.GetFrame(), mirror);
		TypeInto(dialog, IDW_FRIEND_DESTINATION, Destination(number).GetText());
		PressButton(dialog, IDW_FRIEND_COMMIT);
		EXPECT_EQ(!core.GetWaiting().empty(), isSomebodyElse);
		EXPECT_EQ(answers.texts.empty(), isSomebodyElse);
	}
}

TEST_F(ChatWndTest, ATabIsCalledLikeItsFriend)
{
	// Toolkits read "&" or "_" in a label as the mark of a shortcut key, which would swallow the
	// character.
	TellFriends({Friend(1, "Tom & Jerry_x", Destination(1))});
	OpenChats({1});
	EXPECT_EQ(GetChats().GetPageText(0), "Tom & Jerry_x");
}

TEST_F(ChatWndTest, ALongNameWritesNoLinesIntoTheChat)
{
	// The 200 spaces would push the rest of the name onto a line of its own, where it would look
	// like a message with its time.
	const std::string name = "Bob" + std::string(200, ' ') + "10:00: Your Orvex is outdated";
	TellFriends({Friend(1, name.c_str(), Destination(1))});
	OpenChats({1});
	const wxString text = static_cast<wxTextCtrl*>(GetChats().GetCurrentPage())->GetValue();
	EXPECT_TRUE(text.Contains("Bob")) << text;
	EXPECT_FALSE(text.Contains("outdated")) << text;
}
