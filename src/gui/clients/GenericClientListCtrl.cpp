/*
 * Lists the peers of a set of files, in rows that are only pairs of client and file id and are
 * looked up in the mirror when needed. ShowSources sets the files and builds all rows;
 * UpdateSources then passes on the rows that an answer may have added, changed or ended.
 * FindSource decides whether a row still stands and of which type it is. The menu commands look
 * the peer up again, since he can vanish while the menu is open. Derived classes say which file a
 * client counts for.
 */
#include "gui/clients/GenericClientListCtrl.h"

#include <wx/menu.h>
#include <wx/msgdlg.h>

#include "gui/clients/ClientDetailDialog.h"
#include "gui/mirror/Mirror.h"
#include "gui/widgets/BindCommand.h"

CGenericClientListCtrl::CGenericClientListCtrl(wxWindow* parent, wxWindowID id, const wxString& name,
    std::vector<CListColumn<Source>> columns, CMirror& mirror)
    : CObjectList(parent, id, name, std::move(columns), [this](RowId row) { return FindSource(row); }),
      m_mirror(mirror)
{
	BindCommands();
}

void CGenericClientListCtrl::ShowSources(const std::vector<uint64_t>& files)
{
	m_files = {files.begin(), files.end()};
	// A derived class can read m_files in GetA4AFRows, so the files have to be set before it is
	// asked.
	m_a4afRows = GetA4AFRows();
	std::vector<RowId> rows(m_a4afRows.begin(), m_a4afRows.end());
	for (const CUpDownClient& client : m_mirror.clientlist.GetAll()) {
		if (IsListed(client)) {
			rows.push_back(MakeClientRow(client.id, GetFile(client)));
		}
	}
	SetItems(rows);
}

void CGenericClientListCtrl::UpdateSources(const MirrorChanges& changes)
{
	// Only rows that entered or left the set count here: with {1, 2} before and {2, 3} now, 1 and
	// 3 are touched. The member is replaced before the list is updated, because FindSource reads
	// it.
	const std::unordered_set<RowId> oldA4AFRows = std::exchange(m_a4afRows, GetA4AFRows());
	std::vector<RowId> touched;
	std::ranges::copy_if(
	    oldA4AFRows, std::back_inserter(touched), [&](RowId row) { return !m_a4afRows.contains(row); });
	std::ranges::copy_if(
	    m_a4afRows, std::back_inserter(touched), [&](RowId row) { return !oldA4AFRows.contains(row); });

	// Changed clients need two passes. The first finds the rows they already have, even for a file
	// they have left; the second adds the row they should have now. The same row can come up in
	// both.
	const std::unordered_set<uint64_t> clients(changes.clients.begin(), changes.clients.end());
	for (const RowId row : GetRows().GetRows()) {
		if (clients.contains(GetClientOf(row))) {
			touched.push_back(row);
		}
	}
	for (const uint64_t id : changes.clients) {
		const CUpDownClient* client = m_mirror.clientlist.Find(id);
		if (client != nullptr && IsListed(*client)) {
			touched.push_back(MakeClientRow(client->id, GetFile(*client)));
		}
	}
	// Friends have a picture of their own, and beside each peer stands what is known of his file.
	if (!touched.empty() || !changes.friends.empty() || !changes.files.empty()) {
		UpdateItems(touched);
	}
}

bool CGenericClientListCtrl::IsListed(const CUpDownClient& client) const
{
	return m_files.contains(GetFile(client));
}

std::optional<Source> CGenericClientListCtrl::FindSource(RowId row) const
{
	const CUpDownClient* client = m_mirror.clientlist.Find(GetClientOf(row));
	if (client == nullptr) {
		return {};
	}
	// These rows are checked first: their file need not be the one that GetFile returns, and the
	// test below would then drop them.
	if (m_a4afRows.contains(row)) {
		return Source{client, SourceItemType::A4AF};
	}
	// A row for file 7 no longer stands once its client has moved to file 9; his new row has
	// another id.
	if (GetFile(*client) != GetFileOf(row) || !IsListed(*client)) {
		return {};
	}
	return Source{client, IsActive(*client) ? SourceItemType::AVAILABLE : SourceItemType::UNAVAILABLE};
}

bool CGenericClientListCtrl::IsSortedLive() const
{
	return CPreferences::AutoSortDownloads;
}

void CGenericClientListCtrl::FillMenu(wxMenu& menu)
{
	const std::optional<Source> source = FindMenuObject();
	if (!source) {
		return;
	}
	const CUpDownClient& client = *source->client;
	const bool isFriend = m_mirror.friendlist.FindByClient(client.id) != nullptr;
	menu.Append(IDM_SHOW_DETAILS, _("Show &Details"));
	menu.Append(IDM_ADD_FRIEND, isFriend ? _("Remove from friends") : _("Add to Friends"));
	wxMenuItem* slot = menu.AppendCheckItem(IDM_FRIEND_SLOT, _("Establish Friend Slot"));
	slot->Enable(isFriend);
	slot->Check(isFriend && client.hasFriendSlot);
	menu.Append(IDM_VIEW_FILES, _("View Files"))->Enable(false);            // no daemon fetches them
	menu.Append(IDM_CLIENT_SEND_MESSAGE, _("Send message"))->Enable(false); // no daemon carries them
	menu.Append(IDM_SWAP_SOURCE, _("Swap to this file"))->Enable(source->type == SourceItemType::A4AF);
}

void CGenericClientListCtrl::BindCommands()
{
	BindCommand(*this, wxEVT_MENU, IDM_SHOW_DETAILS, [this] { ShowDetails(GetMenuRow()); });
	BindCommand(*this, wxEVT_MENU, IDM_ADD_FRIEND, [this] { OnToggleFriends(); });
	BindCommand(*this, wxEVT_MENU, IDM_SWAP_SOURCE, [this] { OnSwapSource(); });
	Bind(
	    wxEVT_MENU, [this](wxCommandEvent& event) { OnFriendSlot(event.IsChecked()); }, IDM_FRIEND_SLOT);
	Bind(wxEVT_LISTBOX_DCLICK, [this](wxCommandEvent&) { ShowDetails(GetRows().GetCurrent()); });
	Bind(wxEVT_MIDDLE_DOWN, [this](wxMouseEvent&) { ShowDetails(GetRows().GetCurrent()); });
}

void CGenericClientListCtrl::ShowDetails(RowId row)
{
	// A double click or middle click passes the current row unchecked, so a row without a known
	// client opens nothing.
	if (m_mirror.clientlist.Find(GetClientOf(row)) != nullptr) {
		CClientDetailDialog(this, m_mirror, GetClientOf(row)).ShowModal();
	}
}

/// The menu says what becomes of the one that was clicked. The others become the same.
void CGenericClientListCtrl::OnToggleFriends()
{
	const uint32_t clicked = GetClientOf(GetMenuRow());
	if (m_mirror.clientlist.Find(clicked) == nullptr) {
		return; // he has gone while the menu was open, and nobody knows any more what it said
	}
	// Settled before the loop, because adding or removing friends there must not change the
	// direction halfway through the selection.
	const bool mustRemove = m_mirror.friendlist.FindByClient(clicked) != nullptr;
	ForEachSelected([&](const Source& source) {
		const CFriend* const entry = m_mirror.friendlist.FindByClient(source.client->id);
		if (mustRemove && entry != nullptr) {
			m_mirror.friendlist.RemoveFriend(*entry);
		} else if (!mustRemove && entry == nullptr) {
			m_mirror.friendlist.AddFriend(*source.client);
		}
	});
}

/// Only one friend can have it.
void CGenericClientListCtrl::OnFriendSlot(bool hasSlot)
{
	// Only the clicked row counts for the slot; the rest of the selection merely brings up the
	// message below.
	const CFriend* entry = m_mirror.friendlist.FindByClient(GetClientOf(GetMenuRow()));
	if (entry == nullptr) {
		return;
	}
	m_mirror.friendlist.SetFriendSlot(*entry, hasSlot);
	if (GetRows().GetSelectedCount() > 1) {
		wxMessageBox(_("You are not allowed to set more than one friendslot.\n Only one slot was assigned."),
		    _("Multiple selection"), wxOK | wxICON_ERROR, this);
	}
}

void CGenericClientListCtrl::OnSwapSource()
{
	// Each row names its own target, as its lower half is the file to swap to. Rows whose peer or
	// download has gone meanwhile are passed over.
	for (const RowId row : GetSelectedItems()) {
		const std::optional<Source> source = FindSource(row);
		const CPartFile* const file = m_mirror.knownfiles.FindDownload(GetFileOf(row));
		if (source && file != nullptr) {
			m_mirror.downloadqueue.SwapToAnotherFile(*source->client, *file);
		}
	}
}
