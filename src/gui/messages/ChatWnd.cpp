/*
 * Puts the friend list beside the chats and keeps both in step with the mirror. Double clicks and
 * the friends' menu open chats, while changes of friends arrive in ReceiveNotification and rename
 * or close the tabs. The controls for writing are enabled only as long as there is a chat. A sent
 * message goes nowhere: OnSend just adds a notice to the chat.
 */
#include "gui/messages/ChatWnd.h"

#include <wx/menu.h>

#include "gui/layout/Layout.h"
#include "gui/messages/ChatSelector.h"
#include "gui/messages/FriendListCtrl.h"
#include "gui/messages/MessageIds.h"
#include "gui/mirror/Mirror.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/Pictures.h"
#include "gui/widgets/VarkTextCtrl.h"

CChatWnd::CChatWnd(wxWindow* parent, CMirror& mirror) : wxPanel(parent), m_mirror(mirror)
{
	// The controls must exist before FindWindow can find them, and the pointers must be set before
	// the commands use them. Observing comes last, because a notification needs the list and the
	// chats.
	MakeControls();
	m_friendList = static_cast<CFriendListCtrl*>(FindWindow(IDW_FRIENDS));
	m_chatSelector = static_cast<CChatSelector*>(FindWindow(IDW_CHATS));
	m_message = static_cast<CVarkTextCtrl*>(FindWindow(IDW_MESSAGE));
	BindCommands();
	CheckNewButtonsState();
	mirror.AddObserver(this);
}

void CChatWnd::MakeControls()
{
	using namespace layout;
	const auto makeFriends = [this](wxWindow* parent) {
		return new CFriendListCtrl(parent, IDW_FRIENDS, m_mirror);
	};
	FillPart(this)({
	    {Group("")({
	         Side({Picture(GetPicture("friend")), Text(_("Friends"))}),
	         Own(makeFriends).Spoken(_("Friends")).Least(200).Grow(),
	     }),
	        Group("")({
	                      Side({Picture(GetPicture("envelope")), Text(_("Messages"))}),
	                      Text(_("(Orvex can't send any: what you write stays here)")),
	                      Own([](wxWindow* window) { return new CChatSelector(window, IDW_CHATS); }).Grow(),
	                      Side({Field(IDW_MESSAGE, "", wxTE_PROCESS_ENTER).Grow(),
	                          Button(IDW_SEND_MESSAGE, _("Send")).Tip(_("Sends the specified message.")),
	                          Button(IDW_CLOSE_CHAT, _("Close")).Tip(_("Close this chat-session."))}),
	                  })
	            .Grow()},
	});
}

void CChatWnd::BindCommands()
{
	BindCommand(*this, wxEVT_TEXT_ENTER, IDW_MESSAGE, [this] { OnSend(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_SEND_MESSAGE, [this] { OnSend(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_CLOSE_CHAT,
	    [this] { m_chatSelector->DeletePage(static_cast<size_t>(m_chatSelector->GetSelection())); });
	BindCommand(*this, wxEVT_LISTBOX_DCLICK, IDW_FRIENDS, [this] { StartSessions(); });
	BindCommand(*this, wxEVT_MENU, IDM_FRIEND_MESSAGE, [this] { StartSessions(); });

	m_chatSelector->SetPopupHandler(this);
	Bind(wxEVT_RIGHT_DOWN, &CChatWnd::OnTabRightClick, this);
	m_chatSelector->Bind(EVT_NOTEBOOK_LAST_TAB_CLOSED, [this](wxBookCtrlEvent&) {
		m_message->Clear();
		CheckNewButtonsState();
	});
}

void CChatWnd::ReceiveNotification(CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes)
{
	if (changes.friends.empty()) {
		return;
	}
	m_friendList->UpdateItems(changes.friends);
	for (const uint64_t id : changes.friends) {
		if (const CFriend* entry = m_mirror.friendlist.Find(id)) {
			// m_friends remembers the last known destination of each friend, since the mirror has
			// only the new one, or none once he is removed. If friend 7 goes from A to B, the tab
			// is found by A and gets B, and only then is B remembered; the other way round the tab
			// would be lost.
			CI2PAddress& dest = m_friends[id];
			m_chatSelector->UpdateTab(dest, entry->dest, entry->name);
			dest = entry->dest;
		} else if (const auto gone = m_friends.extract(id)) {
			m_chatSelector->CloseSessionTab(gone.mapped());
		}
	}
}

void CChatWnd::CheckNewButtonsState()
{
	const bool hasChat = m_chatSelector->GetPageCount() > 0;
	for (const int id : {IDW_SEND_MESSAGE, IDW_CLOSE_CHAT, IDW_MESSAGE}) {
		FindWindow(id)->Enable(hasChat);
	}
}

void CChatWnd::StartSessions()
{
	for (const RowId row : m_friendList->GetSelectedItems()) {
		// Friends without a name are passed over. With several selected, each gets a tab and the
		// last one opened is in front.
		if (const CFriend* entry = m_mirror.friendlist.Find(row); entry != nullptr && !entry->name.empty()) {
			m_chatSelector->OpenSession(entry->dest, entry->name);
		}
	}
	CheckNewButtonsState();
	m_message->SetFocus();
}

/// The text stays where the user can copy it: nobody gets it.
void CChatWnd::OnSend()
{
	CChatSession* session = m_chatSelector->GetCurrentSession();
	// Nothing happens without a chat or a text. The field isn't cleared afterwards.
	if (session != nullptr && !m_message->IsEmpty()) {
		session->AppendChatText(
		    _("The message was not sent: messages to other clients aren't possible."), *wxRED);
	}
	m_message->SetFocus();
}

void CChatWnd::OnTabRightClick(wxMouseEvent& event)
{
	// Right clicks elsewhere in the panel go on to their usual handlers.
	if (event.GetEventObject() != m_chatSelector) {
		event.Skip();
		return;
	}
	wxMenu menu;
	menu.Append(MP_CLOSE_TAB, _("Close tab"));
	menu.Append(MP_CLOSE_ALL_TABS, _("Close all tabs"));
	menu.Append(MP_CLOSE_OTHER_TABS, _("Close other tabs"));
	menu.AppendSeparator();
	menu.Append(IDM_FRIEND_ADD, _("Add to Friends"))->Enable(false); // there are no chats with others
	// The position is relative to this panel, but the menu opens on the notebook, so it is
	// converted by way of the screen. The commands of the menu therefore go to the notebook first.
	m_chatSelector->PopupMenu(&menu, m_chatSelector->ScreenToClient(ClientToScreen(event.GetPosition())));
}
