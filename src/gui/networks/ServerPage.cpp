/*
 * Shows the known servers and offers ways to get more: a list from a URL, or a single server typed
 * by hand. Input goes to the mirror as a request, and the list isn't touched then. What comes of
 * it arrives later through ShowNews, which updates the rows, the count in the label and the
 * Disconnect button.
 */
#include "gui/networks/ServerPage.h"

#include <wx/textctrl.h>

#include "gui/clients/Clipboard.h"
#include "gui/clients/HasConnection.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/networks/NetworkIds.h"
#include "gui/networks/ServerListCtrl.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/Pictures.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

// The controls must exist before the rest: MakeControls sets m_serverlistview, and the last three
// calls fill or read what it has made.
CServerPage::CServerPage(wxWindow* parent, CMirror& mirror) : wxPanel(parent), m_mirror(mirror)
{
	MakeControls();
	BindCommand(*this, wxEVT_BUTTON, IDW_SERVER_ADD, [this] { OnAddServer(); });
	for (const int field : {IDW_SERVER_NAME, IDW_SERVER_DEST}) {
		BindCommand(*this, wxEVT_TEXT_ENTER, field, [this] { OnAddServer(); });
	}
	BindCommand(
	    *this, wxEVT_BUTTON, IDW_SERVER_DISCONNECT, [this] { m_mirror.serverconnect.DisconnectED2K(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_SERVER_MET_UPDATE, [this] { OnFetchServerList(); });
	BindCommand(*this, wxEVT_TEXT_ENTER, IDW_SERVER_MET_URL, [this] { OnFetchServerList(); });
	m_serverlistview->SetItems(mirror.serverlist.GetIds());
	ShowServerCount();
	AllowDisconnect();
}

void CServerPage::MakeControls()
{
	using namespace layout;
	// The layout calls this while it builds the page, and m_serverlistview is set on the way.
	const auto makeList = [this](wxWindow* window) {
		return m_serverlistview = new CServerListCtrl(window, IDW_SERVER_LIST, m_mirror);
	};
	FillWidePart(this)({
	    Side({Text(_("Servers"), IDW_SERVERS_LABEL).Named("serverListLabel"),
	        Button(IDW_SERVER_MET_UPDATE, GetPicture("play"))
	            .Tip(_("Click on this button to update the servers list from URL ...")),
	        Field(IDW_SERVER_MET_URL, CPreferences::Ed2kServersUrl, wxTE_PROCESS_ENTER)
	            .Tip(_(
	                "Enter the url to a server.met file here and press the button to the left to update the "
	                "list of known servers."))
	            .Grow()}),
	    Side({Text(_("Add server manually: Name")),
	        Field(IDW_SERVER_NAME, "", wxTE_PROCESS_ENTER)
	            .Tip(_("Enter the name of the new server here"))
	            .Grow(),
	        Text(_("I2P destination")),
	        Field(IDW_SERVER_DEST, "", wxTE_PROCESS_ENTER)
	            .Tip(_("Enter the destination of the server here."))
	            .Grow(),
	        Button(IDW_SERVER_ADD, _("Add"))
	            .Tip(_("Add manually a server (fill fields to the left before) ..."))}),
	    Own(makeList).Grow(),
	    Buttons({Button(IDW_SERVER_DISCONNECT, _("Disconnect"))}),
	});
}

void CServerPage::ShowNews(const MirrorChanges& changes)
{
	if (!changes.servers.empty()) {
		m_serverlistview->UpdateItems(changes.servers);
		ShowServerCount();
	}
	if (changes.connection) {
		// No server has changed, but the bold name depends on the connection, so the rows are
		// drawn anew.
		m_serverlistview->Refresh();
		AllowDisconnect();
	}
}

void CServerPage::ShowServerCount()
{
	layout::ShowText(
	    *this, IDW_SERVERS_LABEL, CFormat(_("Servers (%i)")) % m_serverlistview->GetRows().GetCount());
}

// The button also works while a connection is being made, so that one can give up the attempt.
void CServerPage::AllowDisconnect()
{
	const ConnectionState& state = m_mirror.serverconnect.GetState();
	FindWindow(IDW_SERVER_DISCONNECT)->Enable(state.isED2KConnected || state.isED2KConnecting);
}

// Checks from the cheapest test to the last: empty, wrong length, not decodable, no connection.
// The length has a test of its own because its message can tell that a part is missing. The fields
// are cleared only after the request has gone out, so whoever is refused can correct what was
// typed.
void CServerPage::OnAddServer()
{
	auto& name = *static_cast<wxTextCtrl*>(FindWindow(IDW_SERVER_NAME));
	auto& dest = *static_cast<wxTextCtrl*>(FindWindow(IDW_SERVER_DEST));
	const wxString text = JoinLines(dest.GetValue());
	if (text.empty()) {
		AddLogLine(_("Server not added: No IP or hostname specified."), LOG_CRITICAL);
		return;
	}
	if (text.length() != CI2PAddress::TEXT_SIZE) {
		AddLogLine(
		    CFormat(_("Server not added: an I2P destination has %u characters, and this has %u. Perhaps "
		              "it was copied in part.")) %
		        CI2PAddress::TEXT_SIZE % text.length(),
		    LOG_CRITICAL);
		return;
	}
	if (!CI2PAddress::FromDestinationText(text.utf8_string()).IsValid()) {
		AddLogLine(_("Server not added: this is no I2P destination."), LOG_CRITICAL);
		return;
	}
	if (!HasConnection(this, m_mirror)) {
		return;
	}
	// Trim takes blanks from the right by default, and with false from the left.
	m_mirror.serverlist.AddServer(text, name.GetValue().Trim().Trim(false));
	name.Clear();
	dest.Clear();
}

// The address is taken as it stands in the field, without any check here.
void CServerPage::OnFetchServerList()
{
	m_mirror.serverlist.UpdateServerMetFromURL(
	    static_cast<wxTextCtrl*>(FindWindow(IDW_SERVER_MET_URL))->GetValue());
}
