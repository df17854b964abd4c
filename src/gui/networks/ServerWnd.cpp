#include "gui/networks/ServerWnd.h"

#include <algorithm>
#include <utility>

#include <wx/notebook.h>
#include <wx/splitter.h>
#include <wx/textctrl.h>

#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/WindowSettings.h"
#include "gui/networks/KadDlg.h"
#include "gui/networks/KadInfo.h"
#include "gui/networks/LogView.h"
#include "gui/networks/NetworkIds.h"
#include "gui/networks/ServerPage.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/ScreenReader.h"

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
			page->Show();    // GTK hides the tab of a hidden page
			page->Disable(); // else the toolkit gives it the focus, whatever the user is doing
			notebook.InsertPage(i, page, title);
			page->Enable();
		}
	}
}

/// Whoever clicks a tab begins with what there is. The toolkit would begin in the first field and mark its
/// text: others would lose their mark, and the next key would replace the text.
void BeginInLists(wxNotebook& notebook)
{
	notebook.Bind(wxEVT_NOTEBOOK_PAGE_CHANGING, [&notebook](wxBookCtrlEvent& event) {
		event.Skip();
		if (!notebook.IsShownOnScreen() ||
		    notebook.HasFocus()) { // who goes from tab to tab by keys stays there
			return;
		}
		wxWindow* page = notebook.GetPage(static_cast<std::size_t>(event.GetSelection()));
		page->Disable();
		notebook.CallAfter([&notebook, page] {
			page->Enable();
			for (const int list : {IDW_SERVER_LIST, IDW_KAD_NODES}) {
				if (wxWindow* start = notebook.HasFocus() ? page->FindWindow(list) : nullptr) {
					start->SetFocus();
				}
			}
		});
	});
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
	m_serverPage = new CServerPage(networks, mirror);
	m_serverPage->SetSize(FIRST_SIZE);
	m_kadPage = new CKadDlg(networks, mirror);
	m_kadPage->SetSize(FIRST_SIZE);

	auto* logPage = new wxPanel(FindWindow(IDW_INFO_NOTEBOOK), wxID_ANY, wxDefaultPosition, FIRST_SIZE);
	FillPart(logPage)({
	    Side({Own([this](wxWindow* window) { return m_log = new CLogView(window, IDW_LOG_TEXT); }).Grow(),
	        Button(IDW_LOG_RESET, _("Reset")).Tip(_("Click this button to reset the log.")),
	        Text("")}), // keeps the button from the edge
	});
	TellScreenReader(*m_log, _("Orvex Log"));
	m_kadInfo = new CKadInfo(FindWindow(IDW_INFO_NOTEBOOK), mirror);
	m_kadInfo->SetSize(FIRST_SIZE);

	BindCommand(*this, wxEVT_BUTTON, IDW_LOG_RESET, [this] {
		m_log->Clear();
		m_mirror.ResetLog();
	});
	PlaceSash();
	BeginInLists(*static_cast<wxNotebook*>(networks));
	for (wxWindow* page : std::initializer_list<wxWindow*>{m_serverPage, m_kadPage, m_kadInfo}) {
		page->Hide(); // until it has a tab
	}
	ArrangeNetworks();
	ShowAddresses();
	mirror.AddObserver(this);
}

/// Where it was, each time that the window gets another size: a new one does so in steps, and a small one
/// pushes the sash away.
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
	splitter->Bind(wxEVT_SPLITTER_SASH_POS_CHANGING, [least](wxSplitterEvent& event) {
		event.Skip();
		WindowSettings::ServerSplitter = std::max(event.GetSashPosition(), least + 1);
	});
	splitter->Bind(wxEVT_SIZE, [splitter](wxSizeEvent& event) {
		event.Skip();
		const int lowest = event.GetSize().y - splitter->GetMinimumPaneSize() - splitter->GetSashSize();
		if (lowest > 0) {
			splitter->SetSashPosition(std::min(WindowSettings::ServerSplitter, lowest), false);
		}
	});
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
		infos.emplace_back(m_kadInfo, _("Kad Info"));
	}
	ShowTabs(*static_cast<wxNotebook*>(FindWindow(IDW_NETWORK_NOTEBOOK)), networks);
	ShowTabs(*static_cast<wxNotebook*>(FindWindow(IDW_INFO_NOTEBOOK)), infos);
}

/// Another window may have changed them, or the daemon is another one. What the user has typed stays.
void CServerWnd::ShowAddresses()
{
	for (const auto& [id, address] : {std::pair{IDW_KAD_URL, CPreferences::KadNodesUrl},
	         {IDW_SERVER_MET_URL, CPreferences::Ed2kServersUrl}}) {
		auto& field = *static_cast<wxTextCtrl*>(FindWindow(id));
		const wxString before = std::exchange(m_addresses[id], address);
		if (address != before && field.GetValue() == before) {
			field.ChangeValue(address);
		}
	}
}

void CServerWnd::ReceiveNotification(CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes)
{
	if (!changes.log.empty()) {
		AddLogLines(changes.log);
	}
	m_serverPage->ShowNews(changes);
	if (changes.settings) {
		ArrangeNetworks();
		ShowAddresses();
	}
	if (changes.connection) {
		m_kadPage->OnConnectionChanged();
	}
	if (changes.connection || changes.statistics) {
		m_kadInfo->ShowNews();
		if (m_kadPage->IsShownOnScreen()) {
			m_kadPage->UpdateNodes();
		}
	}
}

void CServerWnd::AddLogLines(const std::vector<wxString>& lines)
{
	m_log->AddLines(lines);
}
