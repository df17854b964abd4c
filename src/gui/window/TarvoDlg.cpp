/*
 * Builds the main window and connects it with the mirror of the daemon. The window holds a book of
 * pages, a bar for links and the status row, with a toolbar and a tray icon beside them. Changes
 * come in through ReceiveNotification, which passes them on to the row, the toolbar, the tray and
 * the title; what the user commands goes the other way, to the mirror's objects. The window
 * doesn't end the program itself: closing leads to hiding, to minimising or to the exit callback.
 */
#include "gui/window/TarvoDlg.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include <wx/button.h>
#include <wx/dialog.h>
#include <wx/msgdlg.h>
#include <wx/simplebook.h>
#include <wx/stattext.h>
#include <wx/textctrl.h>
#include <wx/toolbar.h>
#include <wx/treectrl.h>

#include "app/ProgramNames.h"
#include "app/UserEvents.h"
#include "app/Version.h"
#include "gui/clients/Browser.h"
#include "gui/clients/HasConnection.h"
#include "gui/layout/Layout.h"
#include "gui/list/VarkListCtrl.h"
#include "gui/messages/ChatWnd.h"
#include "gui/mirror/Mirror.h"
#include "gui/networks/ServerWnd.h"
#include "gui/search/SearchDlg.h"
#include "gui/search/SearchIds.h"
#include "gui/settings/PrefsUnifiedDlg.h"
#include "gui/shared/SharedFilesWnd.h"
#include "gui/statistics/StatisticsDlg.h"
#include "gui/transfers/TransferWnd.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/GtkFunction.h"
#include "gui/widgets/Pictures.h"
#include "gui/widgets/ScreenReader.h"
#include "gui/widgets/Skin.h"
#include "gui/widgets/ToolTipDelay.h"
#include "gui/window/BringToFront.h"
#include "gui/window/StatusRow.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/common/SeparatorTokenizer.h"
#include "prefs/Preferences.h"

namespace {

constexpr int LEAST_HEIGHT = 23; ///< in lines of text: lists and tabs need some room
/// Links at once. The user sees one or two, and a web site may have copied thousands for him.
constexpr std::size_t MAX_UNASKED = 100;

/// The first list or tree that can be seen; null when there is none.
wxWindow* FindList(const wxWindow& window)
{
	// Depth first, in the order of the children. It doesn't go into a hidden child, so the lists
	// on a tab that isn't shown are passed over.
	for (wxWindow* child : window.GetChildren()) {
		if (dynamic_cast<CVarkListCtrl*>(child) != nullptr || dynamic_cast<wxTreeCtrl*>(child) != nullptr) {
			return child;
		}
		if (wxWindow* list = child->IsShown() ? FindList(*child) : nullptr) {
			return list;
		}
	}
	return nullptr;
}

/// The links in a text, however they stand there: in a table, in a sentence, in the source of a page. The
/// daemon takes one at a time. Lines without any stay whole, as it says what is wrong with them.
std::vector<wxString> FindLinks(const wxString& text)
{
	std::vector<wxString> links;
	for (CSeparatorTokenizer lines(text, '\n'); lines.HasMore();) {
		wxString line = lines.GetNextTrimmed();
		for (const char* start : {"ed2k://|", "ed2k://%7C", "magnet:?"}) {
			line.Replace(start, wxString("\n") + start);
		}
		CSeparatorTokenizer pieces(line, '\n');
		// The text was split at line breaks already, so one in here shows that a link was found.
		// Without it the whole line is the only piece.
		if (line.Contains("\n")) {
			pieces.GetNextToken(); // what stands before the first one
		}
		while (pieces.HasMore()) {
			if (const wxString link = pieces.GetNextTrimmed(); !link.empty()) {
				links.push_back(link);
			}
		}
	}
	return links;
}

bool HasOpenDialog()
{
	for (wxWindow* window : wxTopLevelWindows) {
		if (window->IsShown() && dynamic_cast<wxDialog*>(window) != nullptr) {
			return true;
		}
	}
	return IsTakingClicks("gtk_dialog_get_type");
}

/// The user's own, for a download that has ended.
void RunCommandFor(const CPartFile& file)
{
	// For a complete file the place is the folder: "/in" and "a.iso" give "/in/a.iso". Otherwise
	// the place is passed on as the full name.
	const bool isComplete = file.status == PartFileStatus::Complete;
	CUserEvents::ProcessEvent(isComplete ? CUserEvents::DownloadCompleted : CUserEvents::ErrorOnCompletion,
	    {.fullName = CPath(isComplete ? JoinPaths(file.place, file.name) : file.place),
	        .name = CPath(file.name),
	        .hash = file.hash,
	        .size = file.size,
	        .activeSeconds = file.activeTime});
}

/// The toolkit's FindFocus doesn't know the buttons of toolbars.
bool HasFocusInside(const wxTopLevelWindow& window)
{
	// Looked up once, at the first call. GTK gives null when no widget of the window has the
	// focus.
	static const auto getFocus = FindGtkFunction<void* (*)(void*)>("gtk_window_get_focus");
	return getFocus(window.GetHandle()) != nullptr;
}

} // namespace

CtarvoDlg::CtarvoDlg(CMirror& mirror, const std::optional<wxString>& geometry, std::function<void()> onExit)
    : wxFrame(nullptr, wxID_ANY, _("Orvex remote control") + " " + PROGRAM_VERSION, wxDefaultPosition,
          wxSize(800, 600), wxDEFAULT_FRAME_STYLE, "Orvex"),
      m_mirror(mirror), m_onExit(std::move(onExit)),
      m_tray(mirror, {.isShown = [this] { return IsShown() && !IsIconized(); },
                         .showOrHide = [this] { ShowOrHide(); },
                         .connectOrNot = [this] { OnConnectButton(); },
                         .exit = [this] { Exit(); }})
{
	SetIcons(GetWindowIcons());
	UseSkin(CPreferences::Skin);
	SetToolTipDelay(std::chrono::seconds(CPreferences::ToolTipDelay));
	MakePages();
	m_toolbar.Create();
	BindCommands();
	// Needs the pages and the toolbar, which gives the page its label.
	SetActiveDialog(Page::Transfers);
	ShowConnectionState();
	// Kept in letters rather than pixels, so that it follows the font: 640 pixels at 8 for a
	// letter are 80, which become 800 when a letter takes 10.
	m_leastWidth = static_cast<double>(GetSizer()->CalcMin().x) / GetCharWidth();
	SetLeastSize();
	m_place.Show(geometry, [this] { m_statusRow.MakeRoom(); });
	m_tray.CreateOrRemove();
	// After the tray was set up, since Hide asks whether there is an icon and minimises the window
	// when there is none.
	if (CPreferences::StartupMinimized) {
		Hide();
	}
	// Last, so that a notification finds all parts in place.
	m_mirror.AddObserver(this);
}

CtarvoDlg::~CtarvoDlg()
{
	// The base class would do this only after the members here are gone, and a late event would
	// reach a handler that uses them.
	DestroyChildren(); // they still send events to this one
}

void CtarvoDlg::MakePages()
{
	using namespace layout;
	const auto makeBook = [this](wxWindow* parent) {
		m_pages = new wxSimplebook(parent);
		// In the order of their numbers.
		m_transferWnd = new CTransferWnd(m_pages, m_mirror);
		m_serverWnd = new CServerWnd(m_pages, m_mirror);
		for (wxWindow* page : std::initializer_list<wxWindow*>{m_transferWnd, m_serverWnd,
		         new CSearchDlg(m_pages, m_mirror), new CSharedFilesWnd(m_pages, m_mirror),
		         new CChatWnd(m_pages, m_mirror), new CStatisticsDlg(m_pages, m_mirror)}) {
			// The position in the book is the number of the page: SetActiveDialog and
			// GetActivePage cast between it and Page. A new page must have the same place in both.
			m_pages->AddPage(page, wxString());
		}
		return m_pages;
	};
	FillPart(this)({
	    Own(makeBook).Grow(),
	    Pane(IDW_FAST_LINKS_BAR)({
	        {Text(_("eD2k Link: ")),
	            Field(IDW_FAST_LINKS, "", wxTE_MULTILINE | wxTE_PROCESS_ENTER | wxTE_DONTWRAP)
	                .Named("FastEd2kLinks")
	                .Grow(),
	            Button(IDW_COMMIT_LINKS, _("Commit"))
	                .Tip(_("Click here to add the eD2k link in the text control to your download queue."))},
	    }),
	    CStatusRow::GetPiece(),
	});
	// Only now, because the row finds its controls in the window by their IDs.
	m_statusRow.SetWindow(*this);
	AdaptToDesktop(*this, [this] {
		const int lineHeight = FindWindow(IDW_COMMIT_LINKS)->GetBestSize().y;
		FindWindow(IDW_FAST_LINKS)->SetMinSize(wxSize(wxDefaultCoord, lineHeight)); // though it takes several
		if (IsShown()) { // before, it has no place that this could change
			SetLeastSize();
		}
	});
}

void CtarvoDlg::BindCommands()
{
	// To wxWidgets this is the same event as wxEVT_MENU, so the keys of the tools arrive here,
	// too. So may commands that aren't for the toolbar, which the handler must skip.
	Bind(wxEVT_TOOL, &CtarvoDlg::OnToolBarButton, this);
	BindCommand(*this, wxEVT_MENU, wxID_EXIT, [this] { Exit(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_COMMIT_LINKS, [this] { OnCommitFastLinks(); });
	BindCommand(*this, wxEVT_TEXT_ENTER, IDW_FAST_LINKS, [this] { OnCommitFastLinks(); });
	Bind(wxEVT_CLOSE_WINDOW, &CtarvoDlg::OnClose, this);
	Bind(wxEVT_IDLE, [this](wxIdleEvent& event) {
		event.Skip();
		if (IsActive() && !HasFocusInside(*this)) {
			FocusPage(); // what had it is disabled or gone, and keys would do nothing
		}
	});
	Bind(wxEVT_ICONIZE, &CtarvoDlg::OnIconizeEvent, this);
	BindCommand(*this, wxEVT_MENU, wxID_HELP, [] { LaunchUrl(PROJECT_HELP); });
	// Keys come as menu commands with the ID given here, so each ID needs a handler: the tools
	// have theirs in OnToolBarButton, the two added ones above.
	std::vector<wxAcceleratorEntry> keys = CMainToolbar::GetKeys();
	keys.emplace_back(wxACCEL_CTRL, 'Q', wxID_EXIT);
	keys.emplace_back(wxACCEL_NORMAL, WXK_F1, wxID_HELP);
	SetAcceleratorTable(wxAcceleratorTable(static_cast<int>(keys.size()), keys.data()));
}

void CtarvoDlg::SetActiveDialog(Page page)
{
	// Before the rest: the current page, the focus and the bar for links all depend on this
	// selection.
	m_pages->SetSelection(static_cast<size_t>(page));
	TellScreenReader(*m_pages->GetCurrentPage(), m_toolbar.GetLabel(page));
	FocusPage();
	m_toolbar.ShowPage(page);
	ShowED2KLinksHandler();
}

Page CtarvoDlg::GetActivePage() const
{
	return static_cast<Page>(m_pages->GetSelection());
}

void CtarvoDlg::FocusPage()
{
	wxWindow* start = m_pages->GetCurrentPage();
	if (GetActivePage() == Page::Search) {
		start = start->FindWindow(IDW_SEARCH_NAME); // all others begin with what there is
	} else if (wxWindow* list = FindList(*start)) {
		start = list;
	}
	// A page without a list takes the focus itself.
	start->SetFocus();
}

void CtarvoDlg::ReceiveNotification(CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes)
{
	// The three kinds of change can come together, and each test stands alone. A changed server
	// counts because its name is part of the text.
	if (changes.connection || changes.daemon || changes.servers.size() > 0) {
		ShowConnectionState();
	}
	if (changes.statistics || changes.daemon) {
		ShowTransferRate();
	}
	if (changes.settings) {
		OnSettingsChanged();
	}
	for (const uint64_t id : changes.endedDownloads) {
		// The mirror may no longer know the download; then no command is run.
		if (const CPartFile* const file = m_mirror.knownfiles.FindDownload(id)) {
			RunCommandFor(*file);
		}
	}
	// From the end, as the row has room for one event: of "!a", "b" and "!c" it shows "c". The
	// mark itself is cut off.
	const auto alarm = std::ranges::find_if(
	    changes.log.rbegin(), changes.log.rend(), [](const wxString& line) { return line.StartsWith("!"); });
	if (alarm != changes.log.rend()) {
		m_statusRow.ShowEvent(alarm->Mid(1));
	}
}

void CtarvoDlg::AddLogLine(const wxString& line)
{
	// The log gets the line with its mark, the row only a marked line and without the mark.
	m_serverWnd->AddLogLines({line});
	if (line.StartsWith("!")) {
		m_statusRow.ShowEvent(line.Mid(1));
	}
}

void CtarvoDlg::ShowConnectionState()
{
	// Asked once for both, so that the row and the connect tool can't contradict each other.
	const NetworkDisplay display = DescribeNetworks(m_mirror);
	m_statusRow.ShowNetworks(display);
	m_toolbar.ShowAction(display.action);
}

void CtarvoDlg::SetOwnTitle(const wxString& title)
{
	if (!title.empty()) {
		// This adds to the title and doesn't replace it, so a second call would append a second
		// name. ShowTransferRate builds on the result.
		m_usualTitle += " - " + title;
		SetTitle(m_usualTitle);
	}
}

void CtarvoDlg::ShowTransferRate()
{
	m_statusRow.ShowStatistics();
	m_tray.Update();
	const wxString rates =
	    m_mirror.IsConnected() ? DescribeRates(m_mirror.statistics.GetValues()) : _("Not connected");
	// 0 leaves the rates out, 1 puts them behind the title, and any other value puts them before
	// it, where a narrow task bar still shows them.
	switch (CPreferences::ShowRatesOnTitle) {
	case 0:
		SetTitle(m_usualTitle);
		break;
	case 1:
		SetTitle(m_usualTitle + " -- " + rates);
		break;
	default:
		SetTitle(rates + " -- " + m_usualTitle);
		break;
	}
}

void CtarvoDlg::OnToolBarButton(wxCommandEvent& event)
{
	const wxToolBarToolBase* tool = GetToolBar()->FindById(event.GetId());
	if (tool != nullptr && !tool->IsEnabled()) {
		return; // its key works nevertheless
	}
	if (const std::optional<Page> page = CMainToolbar::FindPage(event.GetId())) {
		const bool isAgain = GetActivePage() == Page::Search && *page == Page::Search;
		// With the bar not wanted everywhere, pressing Search on the search page turns it off, and
		// once more turns it on. Coming from another page always turns it on.
		m_hasSearchLinks = !isAgain || CPreferences::FastED2KLinksHandler || !m_hasSearchLinks;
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
	// Cancel and Disconnect both lead to the same call. The state is read anew here, not taken
	// from what the tool shows.
	if (DescribeNetworks(m_mirror).action == ConnectAction::Connect) {
		m_mirror.serverconnect.Connect();
	} else {
		m_mirror.serverconnect.Disconnect();
	}
}

void CtarvoDlg::OnPreferencesTool()
{
	// Made when first needed and then kept; as a child of this window it goes with it.
	if (m_prefsDialog == nullptr) {
		m_prefsDialog = new PrefsUnifiedDlg(this, m_mirror);
	}
	m_prefsDialog->Open();
}

void CtarvoDlg::OnAboutTool()
{
	const wxString about =
	    _("Orvex shares files among people who meet only inside I2P.\nIt speaks the protocol of Pelda.") +
	    "\n\n" + _("Web site:") + " " + PROJECT_HOMEPAGE + "\n" + _("Questions and answers:") + " " +
	    PROJECT_HELP + "\n\n" +
	    _("Part of it is based on Kademlia: peer-to-peer routing based on the XOR metric.");
	wxMessageBox(" " + _("orvex remote control ") + PROGRAM_VERSION + " \n\n" + about, _("Message"),
	    wxOK | wxICON_INFORMATION, this);
}

void CtarvoDlg::OnCommitFastLinks()
{
	// Before the field is read: without a connection the links stay there for a later try.
	if (!HasConnection(this, m_mirror)) {
		return;
	}
	auto& field = *static_cast<wxTextCtrl*>(FindWindow(IDW_FAST_LINKS));
	const std::vector<wxString> links = FindLinks(field.GetValue());
	// 100 links go without a question, 101 don't. No is the default, so a hasty Enter doesn't
	// start them all.
	if (links.size() > MAX_UNASKED &&
	    wxMessageBox(CFormat(_("These are %u links. Do you want to download all of them?")) % links.size(),
	        _("WARNING"), wxYES_NO | wxNO_DEFAULT | wxICON_QUESTION, this) != wxYES) {
		return;
	}
	for (const wxString& link : links) {
		m_mirror.downloadqueue.AddLink(link, m_transferWnd->GetCategory());
	}
	// Reached only when the links were handed over; after a No they are still there to be edited.
	field.Clear();
}

/// Those who don't want it everywhere have it where they search, until they press that tool again.
void CtarvoDlg::ShowED2KLinksHandler()
{
	FindWindow(IDW_FAST_LINKS_BAR)
	    ->Show(CPreferences::FastED2KLinksHandler || (GetActivePage() == Page::Search && m_hasSearchLinks));
	// Showing or hiding the bar doesn't move its neighbours; this gives its room to the pages or
	// takes it back.
	Layout();
}

void CtarvoDlg::OnSettingsChanged()
{
	UseSkin(CPreferences::Skin);
	SetToolTipDelay(std::chrono::seconds(CPreferences::ToolTipDelay));
	Refresh();
	m_toolbar.TakeSettings();
	ShowED2KLinksHandler();
	// The texts depend on which networks the user wants, so they can change though the connection
	// hasn't.
	ShowConnectionState();
	// Must come before the test below, which asks whether the icon is there under the new
	// settings.
	m_tray.CreateOrRemove();
	if (!m_tray.IsThere() && !IsShown()) {
		ShowAgain(); // nothing else would bring it back
	}
}

void CtarvoDlg::OnClose(wxCloseEvent& event)
{
	if (!event.CanVeto()) { // the user logs out
		// No question and no hiding here, as this close can't be refused.
		m_onExit();
		return;
	}
	// The toolkit must not destroy the window on its own; whether the program ends is decided
	// below.
	event.Veto();
	if (CPreferences::HideOnClose) {
		Hide();
	} else {
		Exit();
	}
}

void CtarvoDlg::Exit()
{
	if (m_isAskingForExit) { // the tray's menu works meanwhile
		ShowAgain();
		return;
	}
	// The message box handles events while it waits, so Exit can be called again before it
	// returns. This keeps a second question from opening.
	m_isAskingForExit = true;
	const bool isSure = !CPreferences::ConfirmExit ||
	                    wxMessageBox(CFormat(_("Do you really want to exit %s?")) % GUI_NAMES.appName,
	                        _("Exit confirmation"), wxYES_NO, this) == wxYES;
	m_isAskingForExit = false;
	if (isSure) {
		m_onExit();
	}
}

/// Only where it can come back. An open dialog would stay alone on the screen; it is minimised with its
/// window.
bool CtarvoDlg::CanHide() const
{
	return m_tray.IsThere() && !HasOpenDialog();
}

void CtarvoDlg::Hide()
{
	if (CanHide()) {
		// Not the toolkit's Hide, whose name this method takes: that call would come back here
		// without end.
		Show(false);
	} else {
		Iconize();
	}
}

void CtarvoDlg::ShowOrHide()
{
	// A minimised window counts as hidden, just as in what the tray was told in the constructor.
	if (IsShown() && !IsIconized()) {
		Hide();
	} else {
		ShowAgain();
	}
}

void CtarvoDlg::ShowAgain()
{
	BringToFront(*this);
}

void CtarvoDlg::OnIconizeEvent(wxIconizeEvent& event)
{
	// The window is minimised already; where it can come back from the tray, it also leaves the
	// task bar.
	if (event.IsIconized() && CPreferences::MinToTray && CanHide()) {
		Show(false);
	}
	// Does nothing while the window is minimised, but on its return makes up for the layouts left
	// out meanwhile.
	Layout();
	event.Skip();
}

bool CtarvoDlg::Layout()
{
	return !IsIconized() && wxFrame::Layout();
}

void CtarvoDlg::SetLeastSize()
{
	wxSize least(
	    static_cast<int>(std::lround(m_leastWidth * GetCharWidth())), LEAST_HEIGHT * GetCharHeight());
	// On a small screen the window would otherwise demand more than there is.
	least.DecTo(GetMostContent(*this));
	// The row sets the limit, not this method, because its own texts may need more width than the
	// rest. It must have its window by now.
	m_statusRow.SetLeastSize(least);
}
