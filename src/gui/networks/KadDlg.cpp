/*
 * Builds the Kad page and passes what the user does there to the mirror. The constructor makes the
 * controls first, as the rest of it finds them by their ids. UpdateNodes fetches the nodes into
 * m_nodes, and the rows of the list are indexes into that vector, so the two must be replaced
 * together. OnConnectionChanged has to run when our own destination changes, since the copy button
 * depends on it.
 */
#include "gui/networks/KadDlg.h"

#include <numeric>

#include <wx/filedlg.h>
#include <wx/msgdlg.h>
#include <wx/textctrl.h>

#include "app/HttpMessage.h"
#include "gui/clients/Clipboard.h"
#include "gui/clients/HistoryGraph.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/networks/NetworkIds.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/Pictures.h"
#include "gui/widgets/ScrolledPage.h"

namespace {

using namespace std::chrono_literals;

// The shortest time between two requests for the nodes.
constexpr auto NODES_PERIOD = 30s;
constexpr int TYPING_PAUSE_MS = 500;

std::vector<CListColumn<CI2PAddress>> GetColumns()
{
	return {
	    {_("udp"), wxString("ffffffff"), "u", &CI2PAddress::GetHashCodeText,
	        By(&CI2PAddress::GetHashCodeText)},
	    {_("udp key"), 400, "U", [](const CI2PAddress& node) { return node.GetText(); },
	        By(&CI2PAddress::GetText)},
	};
}

/// Not valid when the text is none.
CI2PAddress ReadDestination(const wxString& text)
{
	// The lines are joined first, so that a key pasted with line breaks can be read.
	return CI2PAddress::FromDestinationText(JoinLines(text).utf8_string());
}

/// It scrolls in a window that is too small for it.
class CKadPage : public CScrolledPage {
public:
	explicit CKadPage(wxWindow* parent) : CScrolledPage(parent)
	{
		SetScrollRate(GetCharWidth(), GetCharHeight());
	}

private:
	/// The focus begins in the list, but who is new here needs what stands above it.
	bool ShouldScrollToChildOnFocus(wxWindow* child) override
	{
		// Inside the list the focus is on a child window of the CVarkListCtrl, so the parent is
		// what tells. For other controls the usual scrolling remains.
		return dynamic_cast<CVarkListCtrl*>(child->GetParent()) == nullptr &&
		       CScrolledPage::ShouldScrollToChildOnFocus(child);
	}
};

} // namespace

CKadDlg::CKadDlg(wxWindow* parent, CMirror& mirror) : wxPanel(parent), m_mirror(mirror)
{
	SetName("kadWnd");
	MakeControls();
	BindCommand(*this, wxEVT_BUTTON, IDW_KAD_BOOTSTRAP, [this] { OnBootstrapClicked(); });
	// Enter works even while the button is disabled, so OnBootstrapClicked has to check the text
	// itself.
	BindCommand(*this, wxEVT_TEXT_ENTER, IDW_KAD_DEST, [this] { OnBootstrapClicked(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_KAD_UPDATE, [this] { OnUpdateNodesClicked(); });
	BindCommand(*this, wxEVT_TEXT_ENTER, IDW_KAD_URL, [this] { OnUpdateNodesClicked(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_KAD_EXPORT, [this] { OnExportNodesClicked(); });
	// The destination is read at the click, so it is the current one and not that of the time when
	// the page was made.
	BindCommand(*this, wxEVT_BUTTON, IDW_KAD_COPY_DEST,
	    [this] { CopyTextToClipboard(m_mirror.serverconnect.GetState().udpDest.GetText()); });
	Bind(
	    wxEVT_TEXT,
	    [this](wxCommandEvent& event) {
		    FindWindow(IDW_KAD_BOOTSTRAP)->Enable(ReadDestination(event.GetString()).IsValid());
	    },
	    IDW_KAD_DEST);
	// The field begins empty, and no text event has come yet that would disable the button.
	FindWindow(IDW_KAD_BOOTSTRAP)->Disable();
	OnConnectionChanged();
	// The cursor may still be there when the program ends, and then the daemon is out of reach.
	BindCommand(*this, wxEVT_TEXT, IDW_KAD_URL, [this] { m_urlTimer.StartOnce(TYPING_PAUSE_MS); });
	// Each change of the text starts the timer anew, so the address is kept half a second after
	// the last one.
	Bind(wxEVT_TIMER, [this](wxTimerEvent&) { KeepUrl(); });
	// Bound to the field itself, as focus events don't travel up to the parent. Skip lets the
	// control do its own work when it loses the focus. KeepUrl runs at once here, without waiting
	// for the timer.
	FindWindow(IDW_KAD_URL)->Bind(wxEVT_KILL_FOCUS, [this](wxFocusEvent& event) {
		event.Skip();
		KeepUrl();
	});
}

/// The setting is the daemon's. What can't be an address doesn't take the place of the one that it has.
void CKadDlg::KeepUrl()
{
	const wxString url = static_cast<wxTextCtrl*>(FindWindow(IDW_KAD_URL))->GetValue();
	// The timer and the loss of focus may both come for the same text. The comparison keeps an
	// address that is already set from being sent again. The function has its own copy of the
	// text, so it doesn't depend on this call still running.
	if (url != CPreferences::KadNodesUrl && ParseHttpUrl(url.utf8_string())) {
		m_mirror.preferences.SendToRemote([url] { CPreferences::KadNodesUrl = url; });
	}
}

void CKadDlg::MakeControls()
{
	using namespace layout;
	const auto makeList = [this](wxWindow* parent) {
		// The list gets pointers into m_nodes, which hold only until the next answer replaces it.
		// A row of the former list may lie behind the end of a shorter new one, and then gets
		// null.
		m_nodesList = new CNodesList(parent, IDW_KAD_NODES, "KadNodes", GetColumns(),
		    [this](RowId row) { return row < m_nodes.size() ? &m_nodes[row] : nullptr; });
		// The codes "u" and "U" in it are those of the two columns in GetColumns. They differ only
		// in case.
		m_nodesList->TakeOlderLayout("n,v,u,t,l,s,k,d,U");
		return m_nodesList;
	};
	const auto makeGraph = [this](wxWindow* parent) {
		return new CHistoryGraph(parent, m_mirror, GraphKind::KadNodes);
	};
	wxWindow* page = nullptr;
	// The function sets page while this part is filled, so the next call already has the window
	// that it fills.
	FillPart(this)({Own([&](wxWindow* parent) { return page = new CKadPage(parent); }).Grow()});
	FillPart(page)({
	    Side({
	        Group(_("Bootstrap"))(
	            {
	                {Text(_("From URL:")),
	                    Field(IDW_KAD_URL, CPreferences::KadNodesUrl, wxTE_PROCESS_ENTER)
	                        .Tip(_("Enter the url to a nodes.dat file here and press the button to the right "
	                               "to update "
	                               "the list of known nodes."))
	                        .Grow(),
	                    Button(IDW_KAD_UPDATE, GetPicture("play"))
	                        .Tip(_("Click on this button to update the nodes list from URL ..."))},
	                {Text(_("From peer UDP destination:")),
	                    Field(IDW_KAD_DEST, "", wxTE_PROCESS_ENTER)
	                        .Tip(_("Paste here the UDP destination public key\nof some contact to bootstrap "
	                               "from."))
	                        .Grow(),
	                    Button(IDW_KAD_BOOTSTRAP, GetPicture("play")).Tip(_("Bootstrap from this peer"))},
	            })
	            .Grow(),
	        Group(_("Export"))({
	            {Text(_("Node list into text file")), Button(IDW_KAD_EXPORT, GetPicture("play"))},
	            {Text(_("My destination into clipboard")),
	                Button(IDW_KAD_COPY_DEST, GetPicture("play"))
	                    .Tip(_("Copy my destination public key into clipboard") + "\n" +
	                         _("Others paste it on this page. Friends need another one: "
	                           "\"Add a friend\" copies it."))},
	        }),
	    }),
	    SplitSideways(IDW_KAD_SPLITTER, Group(_("Nodes list"))({Own(makeList).Named("kadNodes").Grow()}),
	        Group(_("Nodes stats"))({Own(makeGraph).Grow()})),
	});
}

void CKadDlg::OnConnectionChanged()
{
	m_nodesAsked = {}; // the daemon knows others now, or none
	FindWindow(IDW_KAD_COPY_DEST)->Enable(m_mirror.serverconnect.GetState().udpDest.IsValid());
}

// Can be called often: after a request, a call 29 seconds later does nothing, and one after 30
// seconds asks again. The time is noted before the answer is there, so a slow answer doesn't cause
// a second request.
void CKadDlg::UpdateNodes()
{
	const auto now = std::chrono::steady_clock::now();
	if (now - m_nodesAsked < NODES_PERIOD) {
		return;
	}
	m_nodesAsked = now;
	m_mirror.kademlia.RequestNodes([this](const std::vector<CI2PAddress>& nodes) {
		// Read when the answer comes, as Kad may have started or stopped since the request.
		const ConnectionState& state = m_mirror.serverconnect.GetState();
		m_nodes = nodes;
		std::erase(m_nodes, state.udpDest); // the daemon begins with itself, for others who get the list
		// Numbered only after our own node is gone, or the last row would have no node. Three
		// nodes give the rows 0, 1 and 2.
		std::vector<RowId> rows(m_nodes.size());
		std::iota(rows.begin(), rows.end(), RowId{0});
		m_nodesList->SetEmptyText(
		    state.isKadRunning ? _("Nobody yet. Fetch a list above, or paste the destination of somebody.")
		                       : _("Nodes appear here while Kad is running."));
		m_nodesList->SetItems(rows);
	});
}

void CKadDlg::OnBootstrapClicked()
{
	const CI2PAddress dest = ReadDestination(static_cast<wxTextCtrl*>(FindWindow(IDW_KAD_DEST))->GetValue());
	// Validity is checked first, since our own destination may be unset too, and an unreadable
	// text could then pass for it.
	if (dest.IsValid() && dest == m_mirror.serverconnect.GetState().udpDest) {
		wxMessageBox(_("This is your own destination. Paste that of somebody else."), _("Warning"),
		    wxOK | wxICON_EXCLAMATION, this);
	} else if (dest.IsValid()) {
		m_mirror.kademlia.BootstrapKad(dest);
	} else {
		wxMessageBox(_("Invalid ip to bootstrap"), _("Warning"), wxOK | wxICON_EXCLAMATION, this);
	}
}

void CKadDlg::OnUpdateNodesClicked()
{
	const wxString url = static_cast<wxTextCtrl*>(FindWindow(IDW_KAD_URL))->GetValue();
	// Trim changes the string that it is called on, so it gets a copy, and url is passed on as it
	// was typed.
	const bool isEmpty = wxString(url).Trim().empty(); // nothing would be removed, and the log says why
	if (isEmpty ||
	    wxMessageBox(_("Are you sure you want to download a new nodes.dat file?\n") +
	                     _("Doing so will remove your current nodes and restart Kademlia connection."),
	        _("Continue?"), wxYES_NO | wxICON_EXCLAMATION, this) == wxYES) {
		m_mirror.kademlia.UpdateNodesFromURL(url);
	}
}

void CKadDlg::OnExportNodesClicked()
{
	// Checked before the file dialog, so that nobody picks a name for an export that can't take
	// place.
	if (!m_mirror.serverconnect.GetState().isKadRunning) {
		wxMessageBox(
		    _("Kademlia is not running.\n No known node !"), _("Export nodes destinations"), wxOK, this);
		return;
	}
	const wxString file = wxFileSelector(_("Select file to export to"), "", "", "",
	    wxFileSelectorDefaultWildcardStr, wxFD_SAVE | wxFD_OVERWRITE_PROMPT, this);
	// The name is empty when the user cancels the dialog. Whether an existing file may be replaced
	// has been asked there.
	if (!file.empty()) {
		m_mirror.kademlia.ExportKadNodes(CPath(file));
	}
}
