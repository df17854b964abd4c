/*
 * Lists the servers in the mirror, and turns menu entries, keys and double clicks into requests to
 * it. The list holds row ids and looks each server up when it needs it, because a server may
 * vanish at any time. Commands for a selection go through BindForEach, while connecting and
 * removing take ids and must cope with those that are no longer found. The connection's state
 * decides which name is bold, how the menu words its first entry, and which server can't be
 * removed.
 */
#include "gui/networks/ServerListCtrl.h"

#include <algorithm>

#include <wx/dc.h>
#include <wx/menu.h>
#include <wx/msgdlg.h>

#include "data/SizeText.h"
#include "gui/clients/Clipboard.h"
#include "gui/mirror/Mirror.h"
#include "gui/networks/NetworkIds.h"
#include "gui/widgets/BindCommand.h"
#include "libs/common/Format.h"
#include "libs/common/NaturalCompare.h"
#include "libs/common/StringFunctions.h"

namespace {

// The ping is in milliseconds, and 0 stands for unknown, which leaves the cell blank. 1234 is
// handed on as 1 second and 234 milliseconds.
wxString GetPingText(const CServer& server)
{
	return server.ping == 0 ? wxString()
	                        : FormatDuration(server.ping / 1000, static_cast<uint16_t>(server.ping % 1000));
}

// Makes the text for a column of numbers from the member that is named as the template's argument.
// Zero gives a blank cell.
template <auto Member>
wxString AsCount(const CServer& server)
{
	const uint32_t count = std::invoke(Member, server);
	return count == 0 ? wxString() : (CFormat("%u") % count).GetString();
}

wxString GetPriorityText(const CServer& server)
{
	switch (server.priority) {
	case CServer::NORMAL:
		return _("Normal");
	case CServer::HIGH:
		return _("High");
	case CServer::LOW:
		return _("Low");
	}
	return "---";
}

// Low gets -1, whatever number it has in the enumeration. The others keep theirs.
int GetPriorityRank(const CServer& server)
{
	return server.priority == CServer::LOW ? -1 : static_cast<int>(server.priority);
}

/// An unknown one is longer than any other.
uint32_t GetPingRank(const CServer& server)
{
	// Unsigned numbers wrap around: 0 becomes 4294967295 and sorts last, while 1 becomes 0 and all
	// others keep their order.
	return server.ping - 1;
}

} // namespace

// The lookup captures the parameter and not m_mirror, because the base class is built before the
// members are.
CServerListCtrl::CServerListCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror)
    : CObjectList(
          parent, id, "Server", GetColumns(), [&mirror](RowId row) { return mirror.serverlist.Find(row); }),
      m_mirror(mirror),
      m_emptyText(*this, mirror, _("No servers yet. The button above fetches a list of them."))
{
	TakeOlderLayout("N,A,P,D,p,U,F,r,f,S,V,t,u");
	BindCommands();
}

std::vector<CListColumn<CServer>> CServerListCtrl::GetColumns() const
{
	using S = CServer;
	// This needs the control itself, because the look of a name depends on the connection and not
	// on the server alone.
	const auto drawName = [this](CListCell& cell, const S& s) { DrawName(cell, s); };
	return {
	    {_("Server Name"), 150, "N", [](const S& s) { return s.name; }, By(&S::name), drawName},
	    {_("Address"), 140, "A", [](const S& s) { return s.dest.GetText(); }, By(&S::dest)},
	    {_("Description"), 150, "D", [](const S& s) { return s.description; }, By(&S::description),
	        [](CListCell& cell, const S& s) { cell.DrawText(s.description); }},
	    {_("Ping"), FormatDuration(58, 888), "p", GetPingText, By(GetPingRank)},
	    {_("Users"), wxString("8888888"), "U", AsCount<&S::users>, By(&S::users)},
	    {_("Files"), wxString("888888888"), "F", AsCount<&S::files>, By(&S::files)},
	    {_("Priority"), _("Normal"), "r", GetPriorityText, By(GetPriorityRank)},
	    {_("Failed"), wxString("888"), "f",
	        [](const S& s) { return wxString(CFormat("%u") % s.failedCount); }, By(&S::failedCount)},
	    {_("Static"), _("Yes"), "S", [](const S& s) { return s.isStatic ? _("Yes") : _("No"); },
	        [](const S& a, const S& b) { return CompareValues(b.isStatic, a.isStatic); }},
	    {_("Version"), wxString("88.88"), "V", [](const S& s) { return s.version; },
	        [](const S& a, const S& b) { return NaturalCompareNoCase(a.version, b.version); }},
	};
}

// The id alone isn't enough: it counts only while the connection stands.
bool CServerListCtrl::IsCurrent(const CServer& server) const
{
	const ConnectionState& state = m_mirror.serverconnect.GetState();
	return state.isED2KConnected && state.currentServer == server.id;
}

void CServerListCtrl::DrawName(CListCell& cell, const CServer& server) const
{
	// The font is put back at the end, or whatever is drawn next with the same context would be
	// bold too.
	const wxFont font = cell.dc.GetFont();
	if (IsCurrent(server)) {
		cell.dc.SetFont(font.Bold());
	}
	cell.DrawName(server.name);
	cell.dc.SetFont(font);
}

// Looks through the selection once, and then offers what suits it. With three servers of which one
// is static, both static entries are enabled and connecting is not. With nothing selected the menu
// stays empty.
void CServerListCtrl::FillMenu(wxMenu& menu)
{
	std::size_t count = 0;
	bool hasStatic = false;
	bool hasOther = false;
	bool hasCurrent = false;
	ForEachSelected([&](const CServer& server) {
		++count;
		(server.isStatic ? hasStatic : hasOther) = true;
		hasCurrent = hasCurrent || IsCurrent(server);
	});
	if (count == 0) {
		return;
	}
	const bool isOne = count == 1;
	auto* priorities = new wxMenu;
	priorities->Append(IDM_SERVER_PRIO_LOW, _("Low"));
	priorities->Append(IDM_SERVER_PRIO_NORMAL, _("Normal"));
	priorities->Append(IDM_SERVER_PRIO_HIGH, _("High"));

	menu.Append(IDM_SERVER_CONNECT, isOne && hasCurrent ? _("Reconnect to server") : _("Connect to server"))
	    ->Enable(isOne);
	menu.AppendSubMenu(priorities, _("Priority"));
	menu.AppendSeparator();
	menu.Append(IDM_SERVER_STATIC, isOne ? _("Mark server as static") : _("Mark servers as static"))
	    ->Enable(hasOther);
	menu.Append(
	        IDM_SERVER_NOT_STATIC, isOne ? _("Mark server as non-static") : _("Mark servers as non-static"))
	    ->Enable(hasStatic);
	menu.AppendSeparator();
	menu.Append(IDM_SERVER_REMOVE, isOne ? _("Remove server") : _("Remove servers"));
	menu.Append(IDM_SERVER_REMOVE_ALL, _("Remove all servers"));
	menu.AppendSeparator();
	menu.Append(
	    IDM_SERVER_COPY_LINKS, isOne ? _("Copy eD2k link to clipboard") : _("Copy eD2k links to clipboard"));
}

void CServerListCtrl::BindCommands()
{
	CServerListRem& servers = m_mirror.serverlist;
	// The handlers outlive this loop, so each keeps its own copy of the priority.
	for (const auto& [id, priority] : {std::pair{IDM_SERVER_PRIO_LOW, CServer::LOW},
	         {IDM_SERVER_PRIO_NORMAL, CServer::NORMAL}, {IDM_SERVER_PRIO_HIGH, CServer::HIGH}}) {
		BindForEach(id,
		    [&servers, wanted = priority](const CServer& server) { servers.SetServerPrio(server, wanted); });
	}
	for (const auto& [id, isStatic] : {std::pair{IDM_SERVER_STATIC, true}, {IDM_SERVER_NOT_STATIC, false}}) {
		BindForEach(id, [&servers, wanted = isStatic](const CServer& server) {
			// A mixed selection is allowed, so those that are already as wanted are left out and
			// cause no request.
			if (server.isStatic != wanted) {
				servers.SetStaticServer(server, wanted);
			}
		});
	}
	BindCommand(*this, wxEVT_MENU, IDM_SERVER_CONNECT, [this] { OnConnect(GetMenuRow()); });
	BindCommand(*this, wxEVT_MENU, IDM_SERVER_REMOVE, [this] { OnRemoveSelected(); });
	BindCommand(*this, wxEVT_MENU, IDM_SERVER_REMOVE_ALL,
	    [this] { OnRemove(GetRows().GetRows(), _("Are you sure that you wish to delete all servers?")); });
	BindCommand(*this, wxEVT_MENU, IDM_SERVER_COPY_LINKS, [this] { OnCopyLinks(); });
	Bind(wxEVT_LISTBOX_DCLICK, [this](wxCommandEvent&) { OnConnect(GetRows().GetCurrent()); });
	BindKeys(*this, {WXK_DELETE, WXK_NUMPAD_DELETE}, [this] { OnRemoveSelected(); });
}

// The row may have gone since the menu was opened, and then nothing happens. An existing
// connection is ended first, also when the same server was chosen: that is how one reconnects.
void CServerListCtrl::OnConnect(RowId row)
{
	const CServer* server = m_mirror.serverlist.Find(row);
	if (server == nullptr) {
		return;
	}
	if (m_mirror.serverconnect.GetState().isED2KConnected) {
		m_mirror.serverconnect.DisconnectED2K();
	}
	m_mirror.serverconnect.ConnectToServer(*server);
}

void CServerListCtrl::OnRemoveSelected()
{
	const std::vector<RowId> rows = GetSelectedItems();
	OnRemove(rows, rows.size() == 1 ? _("Are you sure that you wish to delete the selected server?")
	                                : _("Are you sure that you wish to delete the selected servers?"));
}

// Asks once for all rows together, and not at all when there are none. RemoveServer may still ask
// about single ones, so some can stay though the answer here was yes.
void CServerListCtrl::OnRemove(const std::vector<RowId>& rows, const wxString& question)
{
	const std::vector<RowId> wanted = rows; // the list changes while the question is open
	if (!wanted.empty() && wxMessageBox(question, _("Cancel"), wxYES_NO | wxICON_QUESTION, this) == wxYES) {
		std::ranges::for_each(wanted, [this](RowId row) { RemoveServer(row); });
	}
}

// Removes one server, unless it is gone already or is the one in use. A static one needs a consent
// of its own, and loses that mark before it is removed.
void CServerListCtrl::RemoveServer(RowId row)
{
	const CServer* server = m_mirror.serverlist.Find(row);
	if (server == nullptr) {
		return;
	}
	if (IsCurrent(*server)) {
		wxMessageBox(_("You are connected to a server you are trying to delete. Please disconnect first. The "
		               "server was NOT deleted."),
		    _("Info"), wxOK, this);
		return;
	}
	if (server->isStatic) {
		const wxString name = server->name.empty() ? _("(Unknown name)") : Shorten(server->name);
		if (wxMessageBox(CFormat(_("Are you sure you want to delete the static server %s")) % name,
		        _("Cancel"), wxYES_NO | wxICON_QUESTION, this) != wxYES) {
			return;
		}
		// News can arrive while the question is open, so the pointer from before may no longer be
		// valid. It is looked up again by its id.
		server = m_mirror.serverlist.Find(row);
		if (server == nullptr) {
			return;
		}
		m_mirror.serverlist.SetStaticServer(*server, false);
	}
	m_mirror.serverlist.RemoveServer(*server);
}

void CServerListCtrl::OnCopyLinks() const
{
	CopyTextToClipboard(DescribeSelected(
	    [](const CServer& server) { return "ed2k://|server|" + server.dest.GetText() + "/"; }));
}
