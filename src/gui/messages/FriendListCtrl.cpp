/*
 * Shows the mirror's friends in a one-column list and turns menu choices and the delete keys into
 * commands. The rows carry ids that are looked up in the mirror, which holds the friends
 * themselves. Removing a friend or giving him the slot only sends a command; the mirror's entries
 * change when the daemon reports back. A friend counts as online while his client id isn't 0.
 */
#include "gui/messages/FriendListCtrl.h"

#include <wx/menu.h>
#include <wx/msgdlg.h>

#include "gui/clients/ClientDetailDialog.h"
#include "gui/messages/AddFriend.h"
#include "gui/messages/MessageIds.h"
#include "gui/mirror/Mirror.h"
#include "gui/widgets/BindCommand.h"

namespace {

std::vector<CListColumn<CFriend>> GetColumns()
{
	constexpr int NAME_WIDTH = 130;
	// An empty comparison, so that the column gives no order and the friends stay as they came.
	const CListColumn<CFriend>::Compare unsorted;
	return {{_("Username"), NAME_WIDTH, "N", [](const CFriend& entry) { return entry.name; }, unsorted,
	    [](CListCell& cell, const CFriend& entry) { cell.DrawName(entry.name); }}};
}

} // namespace

CFriendListCtrl::CFriendListCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror)
    : CObjectList(parent, id, "", GetColumns(), [&mirror](RowId row) { return mirror.friendlist.Find(row); }),
      m_mirror(mirror)
{
	SetEmptyText(_("A right click adds a friend."));
	BindCommands();
}

wxColour CFriendListCtrl::GetTextColour(const CFriend& entry) const
{
	return entry.client == 0 ? wxColour() : *wxBLUE;
}

bool CFriendListCtrl::HasFriendSlot(const CFriend& entry) const
{
	// The slot is kept with the client and not with the friend, so a friend whose client isn't in
	// the mirror counts as having none.
	const CUpDownClient* client = m_mirror.clientlist.Find(entry.client);
	return client != nullptr && client->hasFriendSlot;
}

void CFriendListCtrl::FillMenu(wxMenu& menu)
{
	if (const CFriend* entry = FindMenuObject()) {
		const bool isOnline = entry->client != 0;
		menu.Append(IDM_FRIEND_DETAILS, _("Show &Details"))->Enable(isOnline);
		menu.Append(IDM_FRIEND_ADD, _("Add a friend"));
		menu.Append(IDM_FRIEND_REMOVE, _("Remove Friend"));
		menu.Append(IDM_FRIEND_MESSAGE, _("Send &Message"));
		menu.Append(IDM_FRIEND_VIEW_FILES, _("View Files"))->Enable(false); // the daemon fetches no such list
		wxMenuItem* slot = menu.AppendCheckItem(IDM_FRIEND_SLOT, _("Establish Friend Slot"));
		slot->Enable(isOnline);
		slot->Check(HasFriendSlot(*entry));
	} else {
		menu.Append(IDM_FRIEND_ADD, _("Add a friend"));
	}
}

void CFriendListCtrl::BindCommands()
{
	BindCommand(*this, wxEVT_MENU, IDM_FRIEND_DETAILS, [this] { OnShowDetails(); });
	BindCommand(*this, wxEVT_MENU, IDM_FRIEND_ADD,
	    [this] { CAddFriend(wxGetTopLevelParent(this), m_mirror).ShowModal(); });
	BindCommand(*this, wxEVT_MENU, IDM_FRIEND_REMOVE, [this] { OnRemoveFriend(); });
	// Bound directly because the handler needs the event, which carries the new state of the check
	// item.
	Bind(
	    wxEVT_MENU, [this](wxCommandEvent& event) { OnSetFriendslot(event.IsChecked()); }, IDM_FRIEND_SLOT);
	BindKeys(*this, {WXK_DELETE, WXK_NUMPAD_DELETE}, [this] { OnRemoveFriend(); });
}

void CFriendListCtrl::OnShowDetails()
{
	// The ids are copied before the first dialog opens. ShowModal() runs an event loop in which
	// the list may change, so each client is looked up just before its own dialog, and one that is
	// gone is skipped.
	std::vector<uint32_t> clients;
	ForEachSelected([&](const CFriend& entry) { clients.push_back(entry.client); });
	for (const uint32_t client : clients) {
		if (m_mirror.clientlist.Find(client) != nullptr) {
			CClientDetailDialog(wxGetTopLevelParent(this), m_mirror, client).ShowModal();
		}
	}
}

void CFriendListCtrl::OnRemoveFriend()
{
	// Ids outlast the question, where pointers might not: a friend who vanishes while it is open
	// is no longer found below. With nothing selected the plural is chosen, but rows.empty() ends
	// the method before it is shown.
	const std::vector<RowId> rows = GetSelectedItems();
	const wxString question = rows.size() == 1
	                              ? _("Are you sure that you wish to delete the selected friend?")
	                              : _("Are you sure that you wish to delete the selected friends?");
	if (rows.empty() || wxMessageBox(question, _("Cancel"), wxYES_NO | wxICON_QUESTION, this) != wxYES) {
		return;
	}
	for (const RowId row : rows) {
		if (const CFriend* entry = m_mirror.friendlist.Find(row)) {
			m_mirror.friendlist.RemoveFriend(*entry);
		}
	}
}

void CFriendListCtrl::OnSetFriendslot(bool hasSlot)
{
	// However many are selected, one command goes out, for the friend that the menu is about.
	if (const CFriend* entry = FindMenuObject()) {
		m_mirror.friendlist.SetFriendSlot(*entry, hasSlot);
	}
	if (GetRows().GetSelectedCount() > 1) {
		wxMessageBox(_("You are not allowed to set more than one friendslot.\n Only one slot was assigned."),
		    _("Multiple selection"), wxOK | wxICON_ERROR, this);
	}
}
