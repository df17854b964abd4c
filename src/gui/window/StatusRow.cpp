#include "gui/window/StatusRow.h"

#include <utility>

#include <wx/dcclient.h>
#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>
#include <wx/statbmp.h>
#include <wx/stattext.h>

#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/Pictures.h"
#include "gui/widgets/ScreenReader.h"
#include "gui/window/Geometry.h"
#include "gui/window/StatusTexts.h"

namespace {

enum { EVENT = wxID_HIGHEST + 1, USERS, TRANSFERS, RATES, NETWORK_PICTURE, NETWORKS };

constexpr int EDGES = 20; ///< on both sides of the row

/// A text that is cut when the window is narrow.
wxWindow* MakeEventLabel(wxWindow* parent)
{
	constexpr int LEAST_LENGTH = 18; ///< in letters
	return new wxStaticText(parent, EVENT, _("Loading ..."), wxDefaultPosition,
	    wxSize(LEAST_LENGTH * parent->GetCharWidth(), wxDefaultCoord),
	    wxST_NO_AUTORESIZE | wxST_ELLIPSIZE_END);
}

} // namespace

layout::CPiece CStatusRow::GetPiece()
{
	using namespace layout;
	// In a pane, else the toolkit makes its last text the label of each dialog that opens.
	return Pane(wxID_ANY)({Side({
	    Button(IDW_STATUS_POPUP, GetPicture("info", 15)).Tip(_("Pop-up status text")),
	    Own(MakeEventLabel)
	        .Named("infoLabel")
	        .Widen()
	        .Tip(_("Events are displayed here. For a complete list of events, refer to the log in the "
	               "Servers-tab.")),
	    Side({
	        Separator(),
	        Picture(GetPicture("figure:green"))
	            .Tip(_("Number of users on the server you are connected to ...")),
	        Text("Users: 0", USERS)
	            .Named("userLabel")
	            .Tip(
	                _("Users connected to the current server and an estimate of the total number of users.")),
	    }),
	    Side({
	        Separator(),
	        Picture(GetPicture("arrows-idle"), TRANSFERS).Named("transferImg"),
	        Text(_("Up: 0.0 | Down: 0.0"), RATES)
	            .Named("speedLabel")
	            .Tip(_(
	                "Current average upload and download rates. If enabled the numbers in the braces signify "
	                "the overhead from client communication.")),
	    }),
	    Side({
	        Separator(),
	        Picture(GetPicture("globe"), NETWORK_PICTURE)
	            .Named("connImage")
	            .Tip(
	                _("Displays the connected status and active transfers. Red arrows signifies that you are "
	                  "currently not connected, yellow arrows signify that you have low ID (firewalled) and "
	                  "green arrows signify that you have high ID (The optimal connection type).")),
	        Text(_("Not Connected ..."), NETWORKS).Named("connLabel").Tip(_("Currently connected server.")),
	    }),
	})});
}

wxSizer& CStatusRow::GetPlaceOf(wxWindowID id) const
{
	return *Get<wxWindow>(id).GetContainingSizer();
}

void CStatusRow::SetWindow(wxTopLevelWindow& window)
{
	m_window = &window;
	BindCommand(window, wxEVT_BUTTON, IDW_STATUS_POPUP, [this] { ShowWholeEvent(); });
	AdaptToSize(window, [this] { MakeRoom(); }); // also when its frame or toolbar has another
	Get<wxStaticText>(EVENT).Bind(wxEVT_SIZE, [this](wxSizeEvent& event) {
		event.Skip();
		FitEvent();
	});
}

void CStatusRow::ShowWholeEvent() const
{
	if (!m_event.empty()) {
		wxMessageBox(m_event, _("Status text"), wxOK | wxICON_INFORMATION, m_window);
	}
}

void CStatusRow::ShowStatistics()
{
	const StatisticsValues& values = m_mirror.statistics.GetValues();
	const bool isLive = m_mirror.IsConnected();
	SetText(USERS, isLive ? DescribeUsers(values) : wxString());
	SetText(RATES, isLive ? DescribeTranslatedRates(values) : _("Not connected"));
	if (m_event.empty()) {
		ShowEvent(_("Ready")); // a quiet daemon has nothing to tell
	}
	const std::string picture = isLive ? GetTransferPicture(values) : "arrows-idle";
	if (std::exchange(m_transferPicture, picture) != picture) {
		Get<wxStaticBitmap>(TRANSFERS).SetBitmap(GetPicture(picture));
	}
}

/// Some letters are as wide as a word: with a name of these, a server would widen the user's window.
void CStatusRow::ShowNetworks(const NetworkDisplay& display)
{
	constexpr int MOST_LETTERS = 70; // of usual width
	auto& label = Get<wxStaticText>(NETWORKS);
	SetText(NETWORKS, wxControl::Ellipsize(display.text, wxClientDC(&label), wxELLIPSIZE_MIDDLE,
	                      MOST_LETTERS * label.GetCharWidth(), wxELLIPSIZE_FLAGS_NONE));
	if (std::exchange(m_networkPicture, display.picture) != display.picture) {
		Get<wxStaticBitmap>(NETWORK_PICTURE).SetBitmap(GetPicture(display.picture));
	}
}

void CStatusRow::ShowEvent(const wxString& text)
{
	m_event = text;
	Get<wxStaticText>(EVENT).SetToolTip(FitIntoBox(text));
	FitEvent();
	AnnounceNews(Get<wxStaticText>(EVENT), LeaveOutTime(text).Trim());
}

/// A narrow row has no room for the time: what has happened matters more.
void CStatusRow::FitEvent()
{
	auto& label = Get<wxStaticText>(EVENT);
	wxString line = m_event.BeforeFirst('\n');
	if (label.GetTextExtent(line).x > label.GetSize().x) {
		line = LeaveOutTime(line);
	}
	if (!m_event.empty() && label.GetLabelText() != line) {
		label.SetLabelText(line);
	}
}

void CStatusRow::SetText(wxWindowID id, const wxString& text)
{
	auto& label = Get<wxStaticText>(id);
	if (label.GetLabelText() != text) {
		label.SetLabelText(text);
		MakeRoom();
	}
}

void CStatusRow::SetLeastSize(const wxSize& least)
{
	m_least = least;
	m_window->SetMinClientSize(least);
	MakeRoom();
}

void CStatusRow::MakeRoom()
{
	if (m_window->GetClientSize().x == 0) {
		return; // a minimised window has no size, and would come back too wide
	}
	// A least size that changes while the desktop brings a new window to its size would become that size.
	m_isWindowReady = m_isWindowReady || m_window->IsActive();
	if (m_isWindowReady) {
		HideWhatDoesNotFit(GetMostContent(*m_window).x);
		SetLeastWidth();
	}
	HideWhatDoesNotFit(m_window->GetClientSize().x); // some desktops give a window less than it needs
	GetPlaceOf(EVENT).Layout();
}

void CStatusRow::SetLeastWidth()
{
	// Its pages don't count: the toolkit takes the width that their frames have for the least one.
	wxSize least = m_least;
	least.IncTo(wxSize(GetPlaceOf(EVENT).CalcMin().x + EDGES, 0));
	least.DecTo(GetMostContent(*m_window));
	if (m_window->GetMinClientSize() != least) {
		m_window->SetMinClientSize(least); // this widens a narrower window, too
	}
}

/// In a small place the last event and the networks matter most.
void CStatusRow::HideWhatDoesNotFit(int width)
{
	const int room = width - EDGES;
	wxSizer& row = GetPlaceOf(EVENT);
	wxSizer& users = GetPlaceOf(USERS);
	wxSizer& rates = GetPlaceOf(RATES);
	users.ShowItems(true);
	rates.ShowItems(true);
	users.ShowItems(row.CalcMin().x <= room);
	rates.ShowItems(row.CalcMin().x <= room);
}
