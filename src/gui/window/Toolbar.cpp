#include "gui/window/Toolbar.h"

#include <algorithm>
#include <array>
#include <utility>

#include <wx/frame.h>
#include <wx/intl.h>
#include <wx/toolbar.h>

#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/GtkFunction.h"
#include "gui/widgets/Pictures.h"
#include "libs/common/Format.h"
#include "prefs/Preferences.h"

namespace {

constexpr int PICTURE_SIZE = 32;
constexpr std::size_t MAX_LABEL = 200; ///< where a space has no width

struct PageTool {
	int id;
	Page page;
	const char* label;
	const char* tip;
	const char* picture;
};

constexpr std::array PAGE_TOOLS{
    PageTool{
        IDT_NETWORKS, Page::Networks, wxTRANSLATE("Networks"), wxTRANSLATE("Networks Window"), "network"},
    PageTool{IDT_SEARCH, Page::Search, wxTRANSLATE("Searches"), wxTRANSLATE("Searches Window"), "search"},
    PageTool{IDT_TRANSFERS, Page::Transfers, wxTRANSLATE("Downloads"), wxTRANSLATE("Downloads Window"),
        "reload:orange"},
    PageTool{IDT_SHARED_FILES, Page::SharedFiles, wxTRANSLATE("Shared files"),
        wxTRANSLATE("Shared Files Window"), "cabinet"},
    PageTool{IDT_MESSAGES, Page::Messages, wxTRANSLATE("Messages"), wxTRANSLATE("Messages Window"), "figure"},
    PageTool{IDT_STATISTICS, Page::Statistics, wxTRANSLATE("Statistics"),
        wxTRANSLATE("Statistics Graph Window"), "clock"},
};

struct ActionLook {
	const char* label;
	const char* tip;
	const char* picture;
};

ActionLook LookOf(ConnectAction action)
{
	switch (action) {
	case ConnectAction::Disconnect:
		return {wxTRANSLATE("Disconnect"), wxTRANSLATE("Disconnect from the currently connected networks"),
		    "stop:red"};
	case ConnectAction::Cancel:
		return {wxTRANSLATE("Cancel"), wxTRANSLATE("Stop the current connection attempts"), "stop:grey"};
	default:
		return {wxTRANSLATE("Connect"), wxTRANSLATE("Connect to the currently enabled networks"), "connect"};
	}
}

/// As wide as the widest of its tool. Otherwise all others would move when it changes; and where they don't
/// all fit, the toolkit would leave its arrow for the rest in a wrong place.
wxString GetActionLabel(const wxWindow& toolbar, ConnectAction action)
{
	const auto widthOf = [&](const wxString& label) { return toolbar.GetTextExtent(label).x; };
	int widest = 0;
	for (const ConnectAction any :
	    {ConnectAction::Connect, ConnectAction::Cancel, ConnectAction::Disconnect}) {
		widest = std::max(widest, widthOf(wxGetTranslation(LookOf(any).label)));
	}
	const wxString hairSpace(wxUniChar(0x200A));
	wxString label = wxGetTranslation(LookOf(action).label);
	for (wxString wider = label; widthOf(wider) <= widest && wider.length() < MAX_LABEL;
	     wider = hairSpace + label + hairSpace) {
		label = wider;
	}
	return label;
}

wxString NameOfNetworks()
{
	if (CPreferences::ConnectToED2K && CPreferences::ConnectToKad) {
		return _("Networks");
	}
	if (CPreferences::ConnectToED2K) {
		return _("eD2k network");
	}
	return CPreferences::ConnectToKad ? _("Kad network") : _("No network");
}

} // namespace

CMainToolbar::CMainToolbar(wxFrame& frame) : m_frame(frame)
{
	AdaptToSize(frame, [this] { PlaceArrow(); });
}

/// The toolkit's arrow for tools without room appears wherever it was before, also above other tools: it gets
/// its place only when all is laid out once more.
void CMainToolbar::PlaceArrow() const
{
	static const auto getContent = FindGtkFunction<void* (*)(void*)>("gtk_bin_get_child");
	static const auto layOutAgain = FindGtkFunction<void (*)(void*)>("gtk_widget_queue_resize");
	if (m_toolbar != nullptr) {
		layOutAgain(getContent(m_toolbar->GetHandle()));
	}
}

void CMainToolbar::TakeSettings()
{
	if (m_isVertical != CPreferences::VerticalToolbar || m_skin != CPreferences::Skin) {
		Create();
	} else {
		ShowAll();
	}
}

/// Any change empties the menu of the tools that have no room, so that one has to be closed first.
void CMainToolbar::ShowAll()
{
	if (IsTakingClicks("gtk_menu_get_type")) {
		m_later.CallAfter(std::chrono::milliseconds(200));
		return;
	}
	ShowState();
}

void CMainToolbar::Create()
{
	m_isVertical = CPreferences::VerticalToolbar;
	m_skin = CPreferences::Skin;
	if (m_toolbar != nullptr) {
		m_frame.SetToolBar(nullptr);
		m_toolbar->Destroy();
	}
	m_toolbar = m_frame.CreateToolBar(
	    (m_isVertical ? wxTB_VERTICAL : wxTB_HORIZONTAL) | wxTB_TEXT | wxTB_FLAT, wxID_ANY, "toolbar");
	m_toolbar->SetToolBitmapSize(wxSize(PICTURE_SIZE, PICTURE_SIZE));
	Fill();
	ShowState();
	ShowPage(m_page);
}

void CMainToolbar::Fill()
{
	m_toolbar->AddTool(IDT_CONNECT, "", GetPicture(LookOf(m_action).picture, PICTURE_SIZE));
	m_toolbar->AddSeparator();
	for (std::size_t i = 0; i < PAGE_TOOLS.size(); ++i) {
		const PageTool& tool = PAGE_TOOLS.at(i);
		m_toolbar->AddCheckTool(tool.id, wxGetTranslation(tool.label), GetPicture(tool.picture, PICTURE_SIZE),
		    wxBitmapBundle(), CFormat("%s (Alt+%u)") % wxGetTranslation(tool.tip) % (i + 1));
	}
	m_toolbar->AddSeparator();
	m_toolbar->AddTool(IDT_PREFERENCES, _("Preferences"), GetPicture("tools", PICTURE_SIZE),
	    CFormat("%s (Ctrl+,)") % _("Preferences Settings Window"));
	m_toolbar->AddTool(
	    IDT_ABOUT, _("About"), GetPicture("help", PICTURE_SIZE), CFormat("%s (Shift+F1)") % _("About/Help"));
}

void CMainToolbar::ShowPage(Page page)
{
	m_page = page;
	for (const PageTool& tool : PAGE_TOOLS) {
		m_toolbar->ToggleTool(tool.id, tool.page == page);
	}
}

void CMainToolbar::ShowAction(ConnectAction action)
{
	if (std::exchange(m_action, action) != action) {
		ShowAll();
	}
}

void CMainToolbar::ShowState()
{
	const ActionLook look = LookOf(m_action);
	m_toolbar->FindById(IDT_CONNECT)->SetLabel(GetActionLabel(*m_toolbar, m_action));
	m_toolbar->SetToolShortHelp(IDT_CONNECT, CFormat("%s (Alt+0)") % wxGetTranslation(look.tip));
	m_toolbar->SetToolNormalBitmap(IDT_CONNECT, GetPicture(look.picture, PICTURE_SIZE));
	m_toolbar->FindById(IDT_NETWORKS)->SetLabel(NameOfNetworks());
	m_toolbar->Realize();
	const bool isAnyOn = CPreferences::ConnectToED2K || CPreferences::ConnectToKad;
	m_toolbar->EnableTool(IDT_NETWORKS, isAnyOn);
	m_toolbar->EnableTool(IDT_CONNECT, isAnyOn);
}

std::optional<Page> CMainToolbar::FindPage(int tool)
{
	for (const PageTool& entry : PAGE_TOOLS) {
		if (entry.id == tool) {
			return entry.page;
		}
	}
	return std::nullopt;
}

wxString CMainToolbar::GetLabel(Page page) const
{
	const auto tool = std::ranges::find(PAGE_TOOLS, page, &PageTool::page);
	return tool == PAGE_TOOLS.end() ? wxString() : m_toolbar->FindById(tool->id)->GetLabel();
}

std::vector<wxAcceleratorEntry> CMainToolbar::GetKeys()
{
	std::vector<wxAcceleratorEntry> keys{{wxACCEL_ALT, '0', IDT_CONNECT},
	    {wxACCEL_CTRL, ',', IDT_PREFERENCES}, {wxACCEL_SHIFT, WXK_F1, IDT_ABOUT}};
	for (std::size_t i = 0; i < PAGE_TOOLS.size(); ++i) {
		keys.emplace_back(wxACCEL_ALT, '1' + static_cast<int>(i), PAGE_TOOLS.at(i).id);
	}
	return keys;
}
