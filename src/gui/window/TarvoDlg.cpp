#include "gui/window/TarvoDlg.h"

#include <utility>

#include <wx/display.h>
#include <wx/msgdlg.h>
#include <wx/simplebook.h>
#include <wx/textctrl.h>

#include "app/Version.h"
#include "gui/layout/Layout.h"
#include "gui/messages/ChatWnd.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/WindowSettings.h"
#include "gui/networks/ServerWnd.h"
#include "gui/search/SearchDlg.h"
#include "gui/settings/PrefsUnifiedDlg.h"
#include "gui/shared/SharedFilesWnd.h"
#include "gui/statistics/StatisticsDlg.h"
#include "gui/transfers/TransferWnd.h"
#include "gui/widgets/Pictures.h"
#include "gui/window/StatusRow.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace {

/// The window is open all day: it shows itself in each size that a desktop wants.
wxIconBundle MakeIcons()
{
	wxIconBundle icons;
	for (const int size : {16, 32, 48, 128}) {
		wxIcon icon;
		icon.CopyFromBitmap(GetPicture("emblem", size).GetBitmap(wxSize(size, size)));
		icons.AddIcon(icon);
	}
	return icons;
}

wxString FrameTitle()
{
	return _("Orvex remote control") + " " + PROGRAM_VERSION;
}

} // namespace

CtarvoDlg::CtarvoDlg(CMirror& mirror, const std::optional<wxString>& geometry, std::function<void()> onExit)
    : wxFrame(
          nullptr, wxID_ANY, FrameTitle(), wxDefaultPosition, wxDefaultSize, wxDEFAULT_FRAME_STYLE, "Orvex"),
      m_mirror(mirror), m_onExit(std::move(onExit))
{
	SetIcons(MakeIcons());
	MakePages();
	m_toolbar.Create();
	BindCommands();
	ShowED2KLinksHandler(CPreferences::FastED2KLinksHandler);
	SetActiveDialog(Page::Transfers);
	ShowConnectionState();
	PutInPlace(geometry);
	m_mirror.AddObserver(this);
}

CtarvoDlg::~CtarvoDlg() = default;

void CtarvoDlg::MakePages()
{
	using namespace layout;
	const auto makeBook = [this](wxWindow* parent) {
		m_pages = new wxSimplebook(parent);
		// In the order of their numbers.
		m_serverWnd = new CServerWnd(m_pages, m_mirror);
		for (wxWindow* page : std::initializer_list<wxWindow*>{new CTransferWnd(m_pages, m_mirror),
		         m_serverWnd, new CSearchDlg(m_pages, m_mirror), new CSharedFilesWnd(m_pages, m_mirror),
		         new CChatWnd(m_pages, m_mirror), new CStatisticsDlg(m_pages, m_mirror)}) {
			m_pages->AddPage(page, wxString());
		}
		return m_pages;
	};
	const auto makeStatusRow = [this](wxWindow* parent) {
		return m_statusRow = new CStatusRow(parent, m_mirror);
	};
	Fill(this)({
	    Own(makeBook).Grow(),
	    Pane(IDW_FAST_LINKS_BAR)({
	        {Text(_("eD2k Link: ")),
	            Field(IDW_FAST_LINKS, "", wxTE_MULTILINE).Named("FastEd2kLinks").Least(-1, 20).Grow(),
	            Button(IDW_COMMIT_LINKS, _("Commit"))
	                .Tip(_("Click here to add the eD2k link in the text control to your download queue."))},
	    }),
	    Own(makeStatusRow),
	});
}

void CtarvoDlg::BindCommands()
{
	Bind(wxEVT_TOOL, &CtarvoDlg::OnToolBarButton, this);
	Bind(
	    wxEVT_MENU, [this](wxCommandEvent&) { Exit(); }, wxID_EXIT);
	Bind(
	    wxEVT_BUTTON, [this](wxCommandEvent&) { OnCommitFastLinks(); }, IDW_COMMIT_LINKS);
	Bind(wxEVT_CLOSE_WINDOW, &CtarvoDlg::OnClose, this);
	const auto remember = [this](wxEvent& event) {
		RememberPlace();
		event.Skip();
	};
	Bind(wxEVT_SIZE, remember);
	Bind(wxEVT_MOVE, remember);
	wxAcceleratorEntry keys[] = {{wxACCEL_CTRL, 'Q', wxID_EXIT}};
	SetAcceleratorTable(wxAcceleratorTable(std::size(keys), keys));
}

void CtarvoDlg::SetActiveDialog(Page page)
{
	m_page = page;
	m_pages->SetSelection(static_cast<size_t>(page));
	m_pages->GetCurrentPage()->SetFocus();
	m_toolbar.ShowPage(page);
}

void CtarvoDlg::ReceiveNotification(CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes)
{
	if (changes.connection || changes.servers.size() > 0) {
		ShowConnectionState();
	}
	if (changes.statistics) {
		ShowTransferRate();
	}
	if (changes.settings) {
		m_toolbar.ShowNetworks();
		ShowConnectionState();
	}
	for (const wxString& line : changes.log) {
		AddLogLine(line);
	}
}

void CtarvoDlg::AddLogLine(const wxString& line)
{
	if (line.StartsWith("!")) {
		m_statusRow->ShowEvent(line.Mid(1));
	}
}

void CtarvoDlg::ShowConnectionState()
{
	const ConnectionState& state = m_mirror.serverconnect.GetState();
	const CServer* server = m_mirror.serverlist.Find(state.currentServer);
	const NetworkDisplay display = DescribeNetworks(state, server == nullptr ? wxString() : server->name);
	m_statusRow->ShowNetworks(display);
	if (std::exchange(m_action, display.action) != display.action) {
		m_toolbar.ShowAction(display.action);
	}
}

void CtarvoDlg::ShowTransferRate()
{
	m_statusRow->ShowStatistics();
	const wxString rates = DescribeRates(m_mirror.statistics.GetValues());
	switch (CPreferences::ShowRatesOnTitle) {
	case 0:
		break;
	case 1:
		SetTitle(FrameTitle() + " -- " + rates);
		break;
	default:
		SetTitle(rates + " -- " + FrameTitle());
		break;
	}
}

void CtarvoDlg::OnToolBarButton(wxCommandEvent& event)
{
	if (const std::optional<Page> page = CMainToolbar::FindPage(event.GetId())) {
		SetActiveDialog(*page);
	} else if (event.GetId() == IDT_CONNECT) {
		OnConnectButton();
	} else if (event.GetId() == IDT_PREFERENCES) {
		OnPreferencesTool();
	} else if (event.GetId() == IDT_ABOUT) {
		OnAboutTool();
	} else {
		event.Skip();
	}
}

void CtarvoDlg::OnConnectButton()
{
	if (m_action == ConnectAction::Connect) {
		m_mirror.serverconnect.Connect();
	} else {
		m_mirror.serverconnect.Disconnect();
	}
}

void CtarvoDlg::OnPreferencesTool()
{
	if (m_prefsDialog == nullptr) {
		m_prefsDialog = new PrefsUnifiedDlg(this, m_mirror);
	}
	m_prefsDialog->Show();
	m_prefsDialog->Raise();
}

void CtarvoDlg::OnAboutTool()
{
	wxMessageBox(" " + _("orvex remote control ") + PROGRAM_VERSION + " \n\n" + wxString(PROJECT_HOMEPAGE),
	    _("Message"), wxOK | wxICON_INFORMATION, this);
}

void CtarvoDlg::OnCommitFastLinks()
{
	auto& field = *static_cast<wxTextCtrl*>(FindWindow(IDW_FAST_LINKS));
	for (const wxString& line : wxSplit(field.GetValue(), '\n', '\0')) {
		if (const wxString link = wxString(line).Trim().Trim(false); !link.empty()) {
			m_mirror.downloadqueue.AddLink(link);
		}
	}
	field.Clear();
}

void CtarvoDlg::ShowED2KLinksHandler(bool show)
{
	FindWindow(IDW_FAST_LINKS_BAR)->Show(show);
	Layout();
}

void CtarvoDlg::OnClose(wxCloseEvent& event)
{
	event.Veto();
	Exit();
}

void CtarvoDlg::Exit()
{
	RememberPlace();
	SaveWindowPlace(m_place);
	CPreferences::SavePreferences();
	m_onExit();
}

void CtarvoDlg::ShowAgain()
{
	Iconize(false);
	Show();
	Raise();
}

void CtarvoDlg::PutInPlace(const std::optional<wxString>& geometry)
{
	m_place = geometry ? ParseGeometry(*geometry, wxDisplay().GetClientArea()) : LoadWindowPlace();
	const WindowPlace wanted = m_place;
	SetMinClientSize(GetBestSize());
	if (wanted.size.IsFullySpecified()) {
		SetSize(wanted.size);
	}
	const bool isOnScreen = wxDisplay::GetFromPoint(wanted.position) != wxNOT_FOUND;
	if (isOnScreen) {
		Move(wanted.position);
	}
	Maximize(wanted.isMaximized);
	Show();
	if (isOnScreen && !wanted.isMaximized) {
		Move(wanted.position); // some desktops take it only now
	}
}

void CtarvoDlg::RememberPlace()
{
	if (!IsShown() || IsIconized()) {
		return;
	}
	m_place.isMaximized = IsMaximized();
	if (!m_place.isMaximized) {
		m_place.position = GetPosition();
		m_place.size = GetSize();
	}
}
