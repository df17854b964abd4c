#include "gui/settings/PrefsUnifiedDlg.h"

#include <algorithm>
#include <array>
#include <map>
#include <memory>

#include <wx/checkbox.h>
#include <wx/display.h>
#include <wx/listctrl.h>
#include <wx/msgdlg.h>
#include <wx/radiobox.h>
#include <wx/sizer.h>
#include <wx/spinctrl.h>
#include <wx/statbox.h>
#include <wx/stattext.h>
#include <wx/weakref.h>

#include "app/ProgramPaths.h"
#include "gui/clients/HasConnection.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/settings/Pages.h"
#include "gui/settings/Setting.h"
#include "gui/settings/SettingIds.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/PageStack.h"
#include "gui/widgets/Pictures.h"
#include "gui/widgets/ScreenReader.h"
#include "gui/widgets/ScrolledPage.h"
#include "libs/common/Log.h"

using P = CPreferences;

struct PrefsPage {
	const char* title;
	void (*builder)(wxWindow* page, CMirror& mirror); ///< entries that share it show the same page
	const char* picture;
};

namespace {

constexpr std::array<PrefsPage, 17> PAGES{{
    {wxTRANSLATE("General"), PreferencesGeneralTab, "gear"},
    {wxTRANSLATE("I2P Connection"), PreferencesI2PTab, "globe-off"},
    {wxTRANSLATE("Connection"), PreferencesConnectionTab, "globe-off"},
    {wxTRANSLATE("Directories"), PreferencesDirectoriesTab, "folder-shared"},
    {wxTRANSLATE("Servers"), PreferencesServerTab, "network"},
    {wxTRANSLATE("Files"), PreferencesFilesTab, "cabinet"},
    {wxTRANSLATE("Sources Dropping"), PreferencesSourcesDroppingTab, "people"},
    {wxTRANSLATE("Security"), PreferencesSecurityTab, "padlock"},
    {wxTRANSLATE("Interface"), PreferencesGuiTweaksTab, "palette"},
    {wxTRANSLATE("Statistics"), PreferencesStatisticsTab, "monitor"},
    {wxTRANSLATE("Filters"), PreferencesFilteringTab, "telephone"},
    {wxTRANSLATE("Remote Controls"), PreferencesRemoteControlsTab, "plug"},
    {wxTRANSLATE("Online Signature"), PreferencesOnlineSigTab, "signpost"},
    {wxTRANSLATE("Gui Tweaks"), PreferencesGuiTweaksTab, "palette"},
    {wxTRANSLATE("Core Tweaks"), PreferencesCoreTweaksTab, "arrows-off"},
    {wxTRANSLATE("Events"), PreferencesEventsTab, "bell:yellow"},
    {wxTRANSLATE("Debugging"), PreferencesDebug, "spider"},
}};

/// A change that needs a new start of the program, or of the daemon's network.
struct Notice {
	int id;
	const char* line;
};

constexpr std::array<Notice, 4> RESTART_NOTICES{{
    {IDW_PER_USER, wxTRANSLATE("- Nomad status changed.\n")},
    {IDW_EC_PORT, wxTRANSLATE("- External connect port changed.\n")},
    {IDW_EC_ADDRESS, wxTRANSLATE("- External connect interface changed.\n")},
    {IDW_LANGUAGE, wxTRANSLATE("- Language changed.\n")},
}};

constexpr std::array<Notice, 8> NETWORK_NOTICES{{
    {IDW_I2P_CLIENT_NAME, wxTRANSLATE("- I2P client name changed.\n")},
    {IDW_I2P_ADDRESS, wxTRANSLATE("- I2P server's client IP changed.\n")},
    {IDW_I2P_PROXY_PORT, wxTRANSLATE("- I2P http proxy's port changed.\n")},
    {IDW_I2P_SAM_PORT, wxTRANSLATE("- I2P SAM protocol TCP port changed.\n")},
    {IDW_I2P_IN_HOPS, wxTRANSLATE("- I2P inbound anonymity level(s) changed.\n")},
    {IDW_I2P_OUT_HOPS, wxTRANSLATE("- I2P outbound anonymity level(s) changed.\n")},
    {IDW_I2P_UDP_TUNNELS, wxTRANSLATE("- I2P number of udp tunnels changed.\n")},
    {IDW_I2P_TCP_TUNNELS, wxTRANSLATE("- I2P number of tcp tunnels changed.\n")},
}};

template <std::size_t N>
wxString GetLines(const std::array<Notice, N>& notices, const std::set<int>& changed)
{
	wxString lines;
	for (const Notice& notice : notices) {
		if (changed.contains(notice.id)) {
			lines += wxGetTranslation(notice.line);
		}
	}
	return lines;
}

/// Empty when nothing has to start anew.
wxString DescribeRestarts(const std::set<int>& changed)
{
	const wxString program = GetLines(RESTART_NOTICES, changed);
	wxString network = GetLines(NETWORK_NOTICES, changed);
	if (!network.empty()) {
		network = _("Network will be restarted to enable these changes:\n\n") + network;
	}
	if (program.empty()) {
		return network;
	}
	return _("Orvex must be restarted to enable these changes:\n\n") + program +
	       (network.empty() ? wxString() : "\n\n" + network) +
	       _("\n\nYou MUST restart orvex now.\nIf you do not restart now, don't complain if anything bad "
	         "happens.\n\n");
}

/// Makes settings fit each other. Returns what the user has to know of it.
/// @param changed the ids of the controls that he has changed
std::vector<wxString> Correct(const std::set<int>& changed)
{
	std::vector<wxString> messages;
	if (changed.contains(IDW_I2P_ADDRESS)) {
		P::I2PServerInternal = false; // it would be used in place of that address
	}
	if (changed.contains(IDW_KAD) && !P::ConnectToKad && !P::ConnectToED2K) {
		messages.push_back(
		    _("Both eD2k and Kad network are disabled.\nYou won't be able to connect until you "
		      "enable at least one of them."));
	}
	return messages;
}

/// The text by which the user knows a control: its own, or that of the label or frame before it.
wxString GetCaption(const wxWindow& control)
{
	if (const auto* checkBox = dynamic_cast<const wxCheckBox*>(&control)) {
		return checkBox->GetLabelText();
	}
	const auto* options = dynamic_cast<const wxRadioBox*>(&control);
	const wxString title = options == nullptr ? wxString() : options->GetLabel();
	for (const wxWindow* before = control.GetPrevSibling(); title.empty() && before != nullptr;
	     before = before->GetPrevSibling()) {
		const auto* label = dynamic_cast<const wxStaticText*>(before);
		if (label != nullptr && !label->GetLabelText().StartsWith("(")) { // else it explains something
			return label->GetLabelText();
		}
	}
	const auto* frame = dynamic_cast<const wxStaticBox*>(control.GetParent());
	return title.empty() && frame != nullptr ? frame->GetLabelText() : title;
}

} // namespace

PrefsUnifiedDlg::PrefsUnifiedDlg(wxWindow* parent, CMirror& mirror)
    : wxDialog(parent, wxID_ANY, _("Preferences"), wxDefaultPosition, wxDefaultSize,
          wxDEFAULT_DIALOG_STYLE | wxRESIZE_BORDER),
      m_mirror(mirror)
{
	using namespace layout;
	Fill(this)({
	    Side({Own([this](wxWindow* window) { return MakePageList(window); }),
	        Own([this](wxWindow* window) { return MakePages(window); }).Grow()}),
	    Buttons({Button(IDW_PREFERENCES_OK, _("OK"))
	                 .Tip(_("Click here to apply any changes made to the preferences."))
	                 .Default(),
	        Button(IDW_PREFERENCES_CANCEL, _("Cancel"))
	            .Tip(_("Reset any changes made to the preferences."))}),
	});
	SetLayoutAdaptationMode(wxDIALOG_ADAPTATION_MODE_DISABLED); // its pages scroll, and the list stays
	SetEscapeId(IDW_PREFERENCES_CANCEL);
	BindCommands();
	CentreOnParent();
}

wxWindow* PrefsUnifiedDlg::MakePageList(wxWindow* parent)
{
	m_pageList = new wxListCtrl(parent, IDW_PAGE_LIST, wxDefaultPosition, wxDefaultSize,
	    wxLC_REPORT | wxLC_NO_HEADER | wxLC_SINGLE_SEL | wxBORDER_NONE);
	wxVector<wxBitmapBundle> icons;
	for (const PrefsPage& page : PAGES) {
		icons.push_back(GetPicture(page.picture));
	}
	m_pageList->SetSmallImages(icons);
	SpeakRows(*m_pageList);
	m_pageList->AppendColumn("");
	for (int i = 0; i < static_cast<int>(PAGES.size()); ++i) {
		m_pageList->InsertItem(i, wxGetTranslation(PAGES.at(static_cast<std::size_t>(i)).title), i);
	}
	AdaptToDesktop(*m_pageList, [this] {
		constexpr int PICTURE_AND_MARGINS = 41;
		int widest = 0;
		for (const PrefsPage& page : PAGES) {
			widest = std::max(widest, m_pageList->GetTextExtent(wxGetTranslation(page.title)).x);
		}
		wxRect last;
		m_pageList->GetItemRect(m_pageList->GetItemCount() - 1, last);
		m_pageList->SetColumnWidth(0, widest + PICTURE_AND_MARGINS);
		m_pageList->SetMinSize({m_pageList->GetColumnWidth(0), last.GetBottom() + 5});
	});
	return m_pageList;
}

wxWindow* PrefsUnifiedDlg::MakePages(wxWindow* parent)
{
	m_pages = new CPageStack(parent);
	std::map<void (*)(wxWindow*, CMirror&), long> made;
	for (std::size_t i = 0; i < PAGES.size(); ++i) {
		const auto [number, isNew] =
		    made.try_emplace(PAGES.at(i).builder, static_cast<long>(m_pages->GetPageCount()));
		if (isNew) {
			m_pages->AddPage(MakePage(PAGES.at(i)), "");
		}
		m_pageList->SetItemData(static_cast<long>(i), number->second);
	}
	return m_pages;
}

/// It scrolls on a screen that is too small for it.
wxWindow* PrefsUnifiedDlg::MakePage(const PrefsPage& page)
{
	constexpr int SCROLL_STEP = 10;
	const wxSize aroundPages(220, 130);
	auto* window = new CScrolledPage(m_pages);
	page.builder(window, m_mirror);
	window->SetScrollRate(SCROLL_STEP, SCROLL_STEP);
	AdaptToDesktop(*window, [this, window, aroundPages] {
		wxSize size = window->GetSizer()->GetMinSize();
		size.DecTo(wxDisplay(GetParent()).GetClientArea().GetSize() - aroundPages);
		window->SetMinSize(size);
	});
	return window;
}

void PrefsUnifiedDlg::BindCommands()
{
	m_pageList->Bind(wxEVT_LIST_ITEM_SELECTED, [this](wxListEvent& event) {
		m_pages->SetSelection(static_cast<std::size_t>(m_pageList->GetItemData(event.GetIndex())));
	});
	m_pageList->SetItemState(0, wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
	m_pageList->Bind(wxEVT_LIST_KEY_DOWN, [this](wxListEvent& event) { // it keeps Enter from the dialog
		if (event.GetKeyCode() == WXK_RETURN || event.GetKeyCode() == WXK_NUMPAD_ENTER) {
			OnOk();
		} else {
			event.Skip();
		}
	});
	BindCommand(*this, wxEVT_BUTTON, IDW_PREFERENCES_OK, [this] { OnOk(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_PREFERENCES_CANCEL, [this] { OnCancel(); });
	const auto onLive = [this](wxCommandEvent& event) { OnLiveSetting(event.GetId()); };
	Bind(wxEVT_CHECKBOX, onLive, IDW_TRAY_ICON);
	Bind(wxEVT_CHECKBOX, onLive, IDW_VERTICAL_TOOLBAR);
	Bind(
	    wxEVT_SPINCTRL, [this](wxSpinEvent&) { OnLiveSetting(IDW_TOOLTIP_DELAY); }, IDW_TOOLTIP_DELAY);
	for (const int slider : {IDW_GRAPH_INTERVAL, IDW_GRAPH_SCALE}) {
		Bind(
		    wxEVT_SCROLL_CHANGED, [=, this](wxScrollEvent&) { OnLiveSetting(slider); }, slider);
	}
	FindWindow(IDW_PER_USER)->SetValidator(CSetting(m_isPerUser));
}

void PrefsUnifiedDlg::Open()
{
	if (IsShown()) {
		Raise();
		return;
	}
	if (!HasConnection(GetParent(), m_mirror)) {
		return;
	}
	const auto onLoaded = [self = wxWeakRef(this)] {
		if (self && !self->IsShown()) {
			self->ShowFilled();
		}
	};
	m_mirror.preferences.LoadRemote(onLoaded,
	    [](const wxString& reason) { AddLogLine(reason + " (" + _("Preferences") + ")", LOG_CRITICAL); });
}

void PrefsUnifiedDlg::ShowFilled()
{
	OfferConfigPlaces();
	Show();          // fills the controls
	SendSizeEvent(); // else GTK forgets to lay out pages that weren't looked at before
	Raise();
	CallAfter([this] { m_pageList->SetFocus(); });
}

/// Without settings in the other place the next start would be that of a stranger.
void PrefsUnifiedDlg::OfferConfigPlaces()
{
	m_isPerUser = !IsConfigDirBesideExecutable();
	wxWindow& perUser = *FindWindow(IDW_PER_USER);
	perUser.Enable(HasConfigBesideExecutable() && CPath(GetExecutableDir()).IsDir(CPath::writable));
	if (!perUser.IsThisEnabled()) {
		perUser.SetToolTip(_(
		    "Orvex keeps its files in your home directory. To have them beside its programs, on a stick for "
		    "example, end it, copy them there, and add an empty file with the name thisIsOrvexConfigDir."));
	}
}

void PrefsUnifiedDlg::OnOk()
{
	if (!HasConnection(this, m_mirror)) {
		return;
	}
	const auto consequences = std::make_shared<Consequences>();
	const wxWeakRef<PrefsUnifiedDlg> self(this);
	m_mirror.preferences.SendToRemote(
	    [=] {
		    if (self && self->IsShown()) { // else the user has pressed "Cancel" meanwhile, or "OK" twice
			    *consequences = self->TakeSettings();
		    }
	    },
	    [=](const std::vector<const void*>& notTaken) {
		    if (self) {
			    self->FollowUp(*consequences, notTaken);
		    }
	    });
}

void PrefsUnifiedDlg::OnCancel()
{
	bool hasChanged = false;
	ForEachSetting(*this, [&](const wxWindow&, CSettingBase& setting) {
		hasChanged = hasChanged || setting.HasChanged();
		setting.TakeBack();
	});
	if (hasChanged) {
		m_mirror.Tell({.settings = true});
	}
	Hide();
}

void PrefsUnifiedDlg::OnLiveSetting(int id)
{
	FindWindow(id)->GetValidator()->TransferFromWindow();
	m_mirror.Tell({.settings = true});
}

std::set<int> PrefsUnifiedDlg::TransferChanges()
{
	TransferDataFromWindow();
	std::set<int> changed;
	ForEachSetting(*this, [&](const wxWindow& control, const CSettingBase& setting) {
		if (setting.HasChanged()) {
			changed.insert(control.GetId());
		}
	});
	return changed;
}

PrefsUnifiedDlg::Consequences PrefsUnifiedDlg::TakeSettings()
{
	std::set<int> changed = TransferChanges();
	std::vector<wxString> messages = Correct(changed);
	if (changed.contains(IDW_PER_USER) &&
	    !(m_isPerUser ? RemoveConfigDirMarker() : CreateConfigDirMarker())) {
		changed.erase(IDW_PER_USER);
		messages.push_back(
		    _("The place of the configuration stays as it is: the folder of the program can't be changed."));
	}
	P::SavePreferences();
	Hide();
	m_mirror.Tell({.settings = true});
	return {.changed = std::move(changed), .messages = std::move(messages)};
}

void PrefsUnifiedDlg::FollowUp(Consequences consequences, const std::vector<const void*>& notTaken)
{
	std::set<int>& changed = consequences.changed;
	if (changed.contains(IDW_INCOMING) || changed.contains(IDW_TEMP) ||
	    changed.contains(IDW_SHARED_FOLDERS)) {
		m_mirror.sharedfiles.Reload();
	}
	if (!GetLines(NETWORK_NOTICES, changed).empty()) {
		m_mirror.serverconnect.Reconnect();
	}
	ForEachSetting(*this, [&](const wxWindow& control, const CSettingBase& setting) {
		if (std::ranges::find(notTaken, setting.GetSetting()) != notTaken.end()) {
			changed.erase(control.GetId());
		}
	});
	if (const wxString restarts = DescribeRestarts(changed); !restarts.empty()) {
		consequences.messages.push_back(restarts);
	}
	if (const wxString names = GetNames(notTaken); !names.empty()) {
		consequences.messages.push_back(
		    _("The daemon has not taken these settings as they were:\n\n") + names);
	}
	CallAfter([messages = std::move(consequences.messages), self = wxWeakRef(this)] {
		for (const wxString& message : messages) {
			if (self) { // the connection may end while a box is open, and the windows with it
				wxMessageBox(message, _("WARNING"), wxOK | wxICON_EXCLAMATION, self->GetParent());
			}
		}
	});
}

wxString PrefsUnifiedDlg::GetNames(const std::vector<const void*>& settings) const
{
	wxString names;
	ForEachSetting(*this, [&](const wxWindow& control, const CSettingBase& setting) {
		if (std::ranges::find(settings, setting.GetSetting()) != settings.end()) {
			names += "- " + GetCaption(control) + "\n";
		}
	});
	return names;
}
