#include "gui/networks/ServerWnd.h"

#include <algorithm>

#include <wx/listctrl.h>
#include <wx/notebook.h>
#include <wx/splitter.h>
#include <wx/textctrl.h>

#include "gui/clients/HasConnection.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/WindowSettings.h"
#include "gui/networks/KadDlg.h"
#include "gui/networks/KadInfo.h"
#include "gui/networks/LogView.h"
#include "gui/networks/NetworkIds.h"
#include "gui/networks/ServerListCtrl.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/Pictures.h"
#include "gui/widgets/ScreenReader.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr int LEAST_LINES = 7;     ///< height of each half: the tabs and some lines of the log
const wxSize FIRST_SIZE(400, 200); ///< of a page, until its notebook has one: scrollbars need some room

/// Those that are there and wanted stay as they are: the one that is open remains so.
void ShowTabs(wxNotebook& notebook, const std::vector<std::pair<wxWindow*, wxString>>& pages)
{
	for (std::size_t i = notebook.GetPageCount(); i-- > 0;) {
		wxWindow* page = notebook.GetPage(i);
		if (std::ranges::find(pages, page, [](const auto& wanted) { return wanted.first; }) == pages.end()) {
			notebook.RemovePage(i);
			page->Hide();
		}
	}
	for (std::size_t i = 0; i < pages.size(); ++i) {
		const auto& [page, title] = pages[i];
		if (i == notebook.GetPageCount() || notebook.GetPage(i) != page) {
			page->Show(); // GTK hides the tab of a hidden page
			page->Disable(); // else the toolkit gives it the focus, whatever the user is doing
			notebook.InsertPage(i, page, title);
			page->Enable();
		}
	}
}

} // namespace

CServerWnd::CServerWnd(wxWindow* parent, CMirror& mirror) : wxPanel(parent), m_mirror(mirror)
{
	using namespace layout;
	FillPart(this)({
	    Split(IDW_SERVER_SPLITTER, Notebook(IDW_NETWORK_NOTEBOOK, {}), Notebook(IDW_INFO_NOTEBOOK, {}))
	        .Named("SrvSplitterWnd"),
	});
	auto* networks = FindWindow(IDW_NETWORK_NOTEBOOK);
	m_serverPage = MakeServerPage(networks);
	m_kadPage = new CKadDlg(networks, mirror);
	m_kadPage->SetSize(FIRST_SIZE);

	auto* logPage = new wxPanel(FindWindow(IDW_INFO_NOTEBOOK), wxID_ANY, wxDefaultPosition, FIRST_SIZE);
	FillPart(logPage)({
	    Side({Own([this](wxWindow* window) { return m_log = new CLogView(window, IDW_LOG_TEXT); }).Grow(),
	        Button(IDW_LOG_RESET, _("Reset")).Tip(_("Click this button to reset the log.")),
	        Text("")}), // keeps the button from the edge
	});
	TellScreenReader(*m_log, _("Orvex Log"));
	// A list itself would keep the notebook tall.
	m_kadInfoPage = new wxPanel(FindWindow(IDW_INFO_NOTEBOOK), wxID_ANY, wxDefaultPosition, FIRST_SIZE);
	FillPart(m_kadInfoPage)({Own([](wxWindow* window) {
		auto* list = new wxListCtrl(
		    window, IDW_KAD_INFO, wxDefaultPosition, wxDefaultSize, wxLC_REPORT | wxLC_NO_HEADER);
		SpeakRows(*list);
		return list;
	}).Grow()});

	BindCommand(*this, wxEVT_BUTTON, IDW_SERVER_ADD, [this] { OnAddServer(); });
	for (const int field : {IDW_SERVER_NAME, IDW_SERVER_DEST}) {
		BindCommand(*this, wxEVT_TEXT_ENTER, field, [this] { OnAddServer(); });
	}
	BindCommand(
	    *this, wxEVT_BUTTON, IDW_SERVER_DISCONNECT, [this] { m_mirror.serverconnect.DisconnectED2K(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_SERVER_MET_UPDATE, [this] { OnFetchServerList(); });
	BindCommand(*this, wxEVT_TEXT_ENTER, IDW_SERVER_MET_URL, [this] { OnFetchServerList(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_LOG_RESET, [this] {
		m_log->Clear();
		m_mirror.ResetLog();
	});
	PlaceSash();
	m_serverlistview->SetItems(mirror.serverlist.GetIds());
	ShowServerCount();
	AllowDisconnect();
	for (wxWindow* page : std::initializer_list<wxWindow*>{m_serverPage, m_kadPage, m_kadInfoPage}) {
		page->Hide(); // until it has a tab
	}
	ArrangeNetworks();
	auto* kadInfo = static_cast<wxListCtrl*>(m_kadInfoPage->FindWindow(IDW_KAD_INFO));
	AdaptToDesktop(*kadInfo, [this, kadInfo] {
		kadInfo->DeleteAllItems(); // or the toolkit wouldn't measure them again
		UpdateKadInfo();
	});
	mirror.AddObserver(this);
}

/// Where it was. A window gets its size in steps, so each one puts it there again until the user moves it.
void CServerWnd::PlaceSash()
{
	auto* splitter = static_cast<wxSplitterWindow*>(FindWindow(IDW_SERVER_SPLITTER));
	const int least = LEAST_LINES * splitter->GetCharHeight();
	splitter->SetMinimumPaneSize(least);
	// Old versions have stored the least for whoever had never looked at this page.
	if (WindowSettings::ServerSplitter <= least) {
		WindowSettings::ServerSplitter = WindowSettings::FIRST_SPLITTER;
	}
	splitter->SetSashGravity(0); // the splitter itself leaves it there
	const auto isMoved = std::make_shared<bool>(false);
	splitter->Bind(wxEVT_SPLITTER_SASH_POS_CHANGING, [isMoved, least](wxSplitterEvent& event) {
		event.Skip();
		*isMoved = true;
		WindowSettings::ServerSplitter = std::max(event.GetSashPosition(), least + 1);
	});
	splitter->Bind(wxEVT_SIZE, [splitter, isMoved](wxSizeEvent& event) {
		event.Skip();
		const int lowest = event.GetSize().y - splitter->GetMinimumPaneSize() - splitter->GetSashSize();
		if (!*isMoved && lowest > 0) {
			splitter->SetSashPosition(std::min(WindowSettings::ServerSplitter, lowest), false);
		}
	});
}

wxWindow* CServerWnd::MakeServerPage(wxWindow* parent)
{
	using namespace layout;
	auto* page = new wxPanel(parent, wxID_ANY, wxDefaultPosition, FIRST_SIZE);
	const auto makeList = [this](wxWindow* window) {
		return m_serverlistview = new CServerListCtrl(window, IDW_SERVER_LIST, m_mirror);
	};
	FillWidePart(page)({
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
	        Text(_("I2P destination")), Field(IDW_SERVER_DEST, "", wxTE_PROCESS_ENTER).Grow(),
	        Button(IDW_SERVER_ADD, _("Add"))
	            .Tip(_("Add manually a server (fill fields to the left before) ..."))}),
	    Own(makeList).Grow(),
	    Buttons({Button(IDW_SERVER_DISCONNECT, _("Disconnect"))}),
	});
	return page;
}

void CServerWnd::ArrangeNetworks()
{
	std::vector<std::pair<wxWindow*, wxString>> networks;
	std::vector<std::pair<wxWindow*, wxString>> infos{{m_log->GetParent(), _("Orvex Log")}};
	if (CPreferences::ConnectToED2K) {
		networks.emplace_back(m_serverPage, _("ED2K"));
	}
	if (CPreferences::ConnectToKad) {
		networks.emplace_back(m_kadPage, _("Kad"));
		infos.emplace_back(m_kadInfoPage, _("Kad Info"));
	}
	ShowTabs(*static_cast<wxNotebook*>(FindWindow(IDW_NETWORK_NOTEBOOK)), networks);
	ShowTabs(*static_cast<wxNotebook*>(FindWindow(IDW_INFO_NOTEBOOK)), infos);
}

void CServerWnd::ReceiveNotification(CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes)
{
	if (!changes.log.empty()) {
		AddLogLines(changes.log);
	}
	if (!changes.servers.empty()) {
		m_serverlistview->UpdateItems(changes.servers);
		ShowServerCount();
	}
	if (changes.settings) {
		ArrangeNetworks();
	}
	if (changes.connection) {
		m_serverlistview->Refresh();
		AllowDisconnect();
		m_kadPage->OnConnectionChanged();
	}
	if (changes.connection || changes.statistics) {
		UpdateKadInfo();
		if (m_kadPage->IsShownOnScreen()) {
			m_kadPage->UpdateNodes();
		}
	}
}

void CServerWnd::AddLogLines(const std::vector<wxString>& lines)
{
	m_log->AddLines(lines);
}

void CServerWnd::ShowServerCount()
{
	layout::ShowText(
	    *this, IDW_SERVERS_LABEL, CFormat(_("Servers (%i)")) % m_serverlistview->GetRows().GetCount());
}

void CServerWnd::AllowDisconnect()
{
	const ConnectionState& state = m_mirror.serverconnect.GetState();
	FindWindow(IDW_SERVER_DISCONNECT)->Enable(state.isED2KConnected || state.isED2KConnecting);
}

void CServerWnd::UpdateKadInfo()
{
	auto& list = *static_cast<wxListCtrl*>(m_kadInfoPage->FindWindow(IDW_KAD_INFO));
	const InfoRows rows = DescribeKad(m_mirror.serverconnect.GetState(), m_mirror.statistics.GetValues());
	if (list.GetColumnCount() == 0) {
		list.AppendColumn("");
		list.AppendColumn("");
	}
	const long count = list.GetItemCount();
	if (count != static_cast<long>(rows.size())) {
		list.DeleteAllItems();
	}
	long row = 0;
	for (const auto& [label, value] : rows) {
		if (row >= list.GetItemCount()) {
			list.InsertItem(row, label);
		}
		if (list.GetItemText(row, 1) != value) {
			list.SetItem(row, 1, value);
		}
		++row;
	}
	if (count != row) {
		list.SetColumnWidth(0, wxLIST_AUTOSIZE);
		list.SetColumnWidth(1, wxLIST_AUTOSIZE);
	}
}

void CServerWnd::OnAddServer()
{
	auto& name = *static_cast<wxTextCtrl*>(FindWindow(IDW_SERVER_NAME));
	auto& dest = *static_cast<wxTextCtrl*>(FindWindow(IDW_SERVER_DEST));
	const wxString text = dest.GetValue().Trim().Trim(false);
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
	m_mirror.serverlist.AddServer(text, name.GetValue().Trim().Trim(false));
	name.Clear();
	dest.Clear();
}

void CServerWnd::OnFetchServerList()
{
	m_mirror.serverlist.UpdateServerMetFromURL(
	    static_cast<wxTextCtrl*>(FindWindow(IDW_SERVER_MET_URL))->GetValue());
}
