// The pages "General", "Interface", "Core Tweaks", "Events" and "Debugging".

#include <array>

#include <wx/checkbox.h>
#include <wx/checklst.h>
#include <wx/listbox.h>
#include <wx/radiobut.h>
#include <wx/stattext.h>
#include <wx/stdpaths.h>
#include <wx/taskbar.h>
#include <wx/translation.h>

#include "app/ProgramPaths.h"
#include "app/UserEvents.h"
#include "gui/layout/Layout.h"
#include "gui/layout/NoLabel.h"
#include "gui/settings/PageTools.h"
#include "gui/settings/Pages.h"
#include "gui/settings/Setting.h"
#include "gui/settings/SettingIds.h"
#include "gui/widgets/Colours.h"
#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/PageStack.h"
#include "libs/common/DirIterator.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "prefs/Preferences.h"
#include "prefs/PrefsTable.h"

using namespace layout;
using P = CPreferences;

namespace {

using Options = std::vector<CChoiceSetting::Option>;

// Gives "Deutsch [German]" for "de". A code that wxWidgets doesn't know is shown as it is, so that
// its entry in the list isn't blank.
wxString DescribeLanguage(const wxString& code)
{
	const wxLanguageInfo* language = wxLocale::FindLanguageInfo(code);
	return language == nullptr ? code : language->DescriptionNative + " [" + language->Description + "]";
}

/// Those with a catalogue, and the chosen one.
Options GetLanguages()
{
	Options languages{{"", _("System default")}};
	wxArrayString codes;
	// Null if no translations have been set up; the list then has the system default and, if there
	// is one, the chosen language.
	if (const wxTranslations* translations = wxTranslations::Get()) {
		codes = translations->GetAvailableTranslations("orvex");
	}
	// Without an entry of its own, a chosen language that has no catalogue couldn't be shown as
	// the current choice.
	if (!P::Language.empty() && codes.Index(P::Language) == wxNOT_FOUND) {
		codes.push_back(P::Language);
	}
	// Sorts by code, not by the name shown. It must follow the addition above, so that the chosen
	// language gets its place, too; the system default stays first, as it isn't among the codes.
	codes.Sort();
	for (const wxString& code : codes) {
		languages.push_back({code, DescribeLanguage(code)});
	}
	return languages;
}

// The stored value is a prefix and the file name, such as "User:dark.zip". The prefix tells the
// two directories apart even if both have a file of that name. GetRaw goes into the value and
// GetPrintable only into the text, so these two may differ for unusual names.
Options GetSkins()
{
	Options skins{{"", _("- default -")}};
	const auto add = [&](const wxString& directory, const wxString& prefix) {
		// Many users have no directory "skins", and wxWidgets would report that in a message box.
		const wxLogNull noMessageBoxes;
		CDirIterator files(CPath(JoinPaths(directory, "skins")));
		for (CPath file = files.GetFirstFile(wxDIR_FILES, "*.zip"); file.IsOk(); file = files.GetNextFile()) {
			skins.push_back({prefix + file.GetRaw(), prefix + file.GetPrintable()});
		}
	};
	add(GetConfigDir(), "User:");
	add(wxStandardPaths::Get().GetDataDir(), "System:");
	return skins;
}

/// A number that a check box and two options stand for: 0 nowhere, 1 after the name, 2 before it.
class CRatesOnTitleSetting : public CSettingBase {
public:
	CRatesOnTitleSetting() : CSettingBase(&P::ShowRatesOnTitle) {}
	[[nodiscard]] wxObject* Clone() const override { return new CRatesOnTitleSetting(*this); }

	// The number 0 gives an unticked box with "after" chosen, 1 a ticked box with "after", 2 a
	// ticked box with "before". One of the options is thus always chosen, also while the box is
	// off, and ticking it leads to a valid number.
	bool TransferToWindow() override
	{
		static_cast<wxCheckBox*>(GetWindow())->SetValue(P::ShowRatesOnTitle != 0);
		GetOption(P::ShowRatesOnTitle == BEFORE ? IDW_RATES_BEFORE : IDW_RATES_AFTER).SetValue(true);
		return true;
	}
	bool TransferFromWindow() override
	{
		const bool isShown = static_cast<wxCheckBox*>(GetWindow())->GetValue();
		// The box comes first: if it isn't ticked, the result is 0 whatever the options say. A
		// former 2 is then forgotten, and the page shows "after" when it is next filled.
		P::ShowRatesOnTitle = !isShown ? 0 : GetOption(IDW_RATES_BEFORE).GetValue() ? BEFORE : AFTER;
		return true;
	}

private:
	static constexpr uint8_t AFTER = 1;
	static constexpr uint8_t BEFORE = 2;

	// Looks among the children of the check box's parent, so both options must be on the same page
	// as the box and exist before values are transferred. The result of FindWindow is used
	// unchecked.
	[[nodiscard]] wxRadioButton& GetOption(wxWindowID id) const
	{
		return *static_cast<wxRadioButton*>(GetWindow()->GetParent()->FindWindow(id));
	}
};

/// Which categories of the log are switched on, in a list of all. On OK only those change that the user has
/// changed.
class CLogCategoriesSetting : public CSettingBase {
public:
	CLogCategoriesSetting() : CSettingBase(&LOG_CATEGORIES_SETTING) {}
	[[nodiscard]] wxObject* Clone() const override { return new CLogCategoriesSetting(*this); }

	bool TransferToWindow() override
	{
		for (unsigned i = 0; i < LOG_CATEGORY_COUNT; ++i) {
			// Remembered for TransferFromWindow. The row in the list is also the number of the
			// category, which holds because PreferencesDebug adds the names in that order.
			m_shown.at(i) = IsLogSwitchedOn(static_cast<LogCategory>(i));
			GetList().Check(i, m_shown.at(i));
		}
		return true;
	}
	bool TransferFromWindow() override
	{
		for (unsigned i = 0; i < LOG_CATEGORY_COUNT; ++i) {
			if (GetList().IsChecked(i) != m_shown.at(i)) {
				// The list differs from m_shown here, so the negation is what the list now says.
				// If a category was shown as off, was switched on elsewhere meanwhile and its row
				// wasn't touched, this line isn't reached and it stays on.
				SetLogEnabled(static_cast<LogCategory>(i), !m_shown.at(i));
			}
		}
		return true;
	}

private:
	[[nodiscard]] wxCheckListBox& GetList() const { return *static_cast<wxCheckListBox*>(GetWindow()); }

	std::array<bool, LOG_CATEGORY_COUNT> m_shown{};
};

/// @param markup as the toolkit reads it; its sizes follow that of the desktop's texts
CPiece Warning(wxWindowID id, const wxString& markup)
{
	return Own([=](wxWindow* parent) {
		auto* warning = new CNoLabel<wxStaticText>(parent, id, "");
		// Set apart from the constructor, which would show the tags as plain text.
		warning->SetLabelMarkup(markup);
		SetTextColour(*warning, *wxRED);
		return warning;
	});
}

/// What the commands of each event can be told.
wxString GetEventVariables(unsigned event)
{
	// Each part begins with a line break because it is appended to the heading in MakeEventPanel.
	// An event without a case of its own is described with %FILE alone, so a new event with other
	// variables needs a case here.
	const wxString file = "\n  %FILE - " + _("The full path to the file.");
	switch (event) {
	case CUserEvents::DownloadCompleted:
		return file + "\n  %NAME - " + _("The name of the file without path component.") + "\n  %HASH - " +
		       _("The eD2k hash of the file.") + "\n  %SIZE - " + _("The size of the file in bytes.") +
		       "\n  %DLACTIVETIME - " + _("Cumulative download activity time.");
	case CUserEvents::NewChatSession:
		return "\n  %SENDER - " + _("Message sender.");
	case CUserEvents::OutOfDiskSpace:
		return "\n  %PARTITION - " + _("Disk partition.");
	default:
		return file;
	}
}

/// The daemon runs its commands as whoever has started it, so remote controls can't choose them.
wxWindow* MakeEventPanel(wxWindow* parent, unsigned event)
{
	// Five ids in a row belong to an event: the panel, box and command for the core, box and
	// command for the GUI. Event 2 thus has IDW_EVENTS + 10 to IDW_EVENTS + 14. The ids after
	// IDW_EVENTS must be free for five times the number of events.
	const int id = IDW_EVENTS + 5 * static_cast<int>(event);
	const auto ifKnown = [&](CPiece piece) { // no daemon tells its remote controls of its disks
		return event == CUserEvents::OutOfDiskSpace
		           ? std::move(piece).Off().Tip(_("Only the daemon sees this."))
		           : std::move(piece);
	};
	auto* panel = new wxPanel(parent, id);
	FillInner(panel)({
	    Group(CFormat(_("Execute command on '%s' event")) %
	          wxGetTranslation(CUserEvents::GetDisplayName(event)))({
	        OnlyInFile(Check(id + 1, _("Enable command execution on core"))),
	        {Text(_("Core command:")).Indented(), OnlyInFile(Field(id + 2)).Grow()},
	        ifKnown(Check(id + 3, _("Enable command execution on GUI"))
	                    .Shows(CSetting(*CUserEvents::GetGUIEnableVar(event)))),
	        {Text(_("GUI command:")).Indented(),
	            ifKnown(Field(id + 4)
	                        .Shows(CSetting(*CUserEvents::GetGUICommandVar(event)))
	                        .OnlyWith(id + 3)
	                        .Grow())},
	        Text(_("The following variables will be replaced:") + GetEventVariables(event)),
	    }),
	});
	return panel;
}

} // namespace

void PreferencesGeneralTab(wxWindow* page, CMirror& /*mirror*/)
{
	// Without a tray the box is made without Shows, so the stored choice isn't touched by this
	// page and still holds on a desktop that has one. The caller may add OnlyWith in both cases.
	const auto trayOption = [](wxWindowID id, const wxString& text, bool& setting, const wxString& tip) {
		return wxTaskBarIcon::IsAvailable()
		           ? Check(id, text).Shows(CSetting(setting)).Tip(tip)
		           : Check(id, text).Off().Tip(_(
		                 "This desktop has no tray. Nobody would find a window again that has gone there."));
	};
	const wxString delayTip = _("The delay before showing tool-tips.");
	// GetLanguages is handed over as a function, not called here, so that CChoiceSetting can
	// collect the languages itself when it needs them.
	Fill(page)({
	    {Text(_("Nick")), Field(IDW_NICK)
	                          .Shows(CSetting(P::Nick))
	                          .Tip(_("This is the name that other users will see when connecting to you."))
	                          .Grow()},
	    {Text(_("Language:")), Choice(IDW_LANGUAGE)
	                               .Shows(CChoiceSetting(P::Language, GetLanguages))
	                               .Tip(_("This specifies the language used on controls."))
	                               .Grow()},
	    Check(IDW_NEW_VERSION_CHECK, _("Check for new version at startup"))
	        .Shows(CSetting(P::NewVersionCheck))
	        .Tip(_("Enabling this will make Orvex check for new version at startup")),
	    Check(IDW_PER_USER, _("Per user configuration"))
	        .Tip(_("Enabling this makes orvex create and use a subdirectory of your home directory for its "
	               "configuration files.")),
	    Check(IDW_START_MINIMIZED, _("Start minimized"))
	        .Shows(CSetting(P::StartupMinimized))
	        .Tip(_("Enabling this makes Orvex minimize itself upon start.")),
	    Check(IDW_CONFIRM_EXIT, _("Prompt on exit"))
	        .Shows(CSetting(P::ConfirmExit))
	        .Tip(_("Makes Orvex promt before exiting.")),
	    trayOption(IDW_TRAY_ICON, _("Enable Tray Icon"), P::EnableTrayIcon,
	        _("This Enables/Disables the system tray (or taskbar) icon.")),
	    trayOption(IDW_MIN_TO_TRAY, _("Minimize to Tray Icon"), P::MinToTray,
	        _("Enabling this will make Orvex minimize to the System Tray, rather than the taskbar."))
	        .OnlyWith(IDW_TRAY_ICON),
	    {Text(_("Tooltip Delay Time in secs")).Tip(delayTip),
	        Number(IDW_TOOLTIP_DELAY, 0, 30).Shows(CSetting(P::ToolTipDelay)).Tip(delayTip)},
	    Group(_("Browser Selection"))({
	        Side({Field(IDW_BROWSER)
	                  .Shows(CSetting(P::CustomBrowserString))
	                  .Tip(_("Enter your browser name here. Without one, web pages open in the browser of "
	                         "your desktop."))
	                  .Grow(),
	            Button(IDW_BROWSE_BROWSER, _("Browse"))}),
	        WithoutEffect(Check(IDW_OPEN_IN_TAB, _("Open in new tab if possible"))),
	    }),
	    Group(_("Video Player"))({
	        Side({Field(IDW_VIDEO_PLAYER).Shows(CSetting(P::VideoPlayer)).Grow(),
	            Button(IDW_BROWSE_VIDEO_PLAYER, _("Browse"))}),
	        Text(_("The following variables will be substituted:\n    %PARTFILE - full path to the file\n    "
	               "%PARTNAME - file name only"),
	            IDW_VIDEO_PLAYER_HELP),
	    }),
	});
	// Button first, then the field that receives the chosen program.
	BrowseForProgram(page, IDW_BROWSE_BROWSER, IDW_BROWSER, _("Select browser"));
	BrowseForProgram(page, IDW_BROWSE_VIDEO_PLAYER, IDW_VIDEO_PLAYER, _("Browse for videoplayer"));
}

void PreferencesGuiTweaksTab(wxWindow* page, CMirror& /*mirror*/)
{
	const auto option = [](wxWindowID id, const wxString& text, bool& setting) {
		return Check(id, text).Shows(CSetting(setting));
	};
	// The box for the rates carries the setting for all three controls, so the two options below
	// have no Shows. FirstOption begins their group and must stand directly before Option, else
	// they wouldn't exclude each other.
	Fill(page)({
	    {Text(_("Skin to use: ")), Choice(IDW_SKIN).Shows(CChoiceSetting(P::Skin, GetSkins)).Grow()},
	    option(IDW_FAST_LINKS_HANDLER, _("Show Fast eD2k Links Handler"), P::FastED2KLinksHandler),
	    option(IDW_INFO_ON_TABS, _("Show extended info on categories tabs"), P::ShowInfoOnCatTabs),
	    Check(IDW_VERSION_ON_TITLE, _("Show application version on title")).Off(),
	    Check(IDW_RATES_ON_TITLE, _("Show transfer rates on title")).Shows(CRatesOnTitleSetting()),
	    FirstOption(IDW_RATES_BEFORE, _("Before application name")).Indented().OnlyWith(IDW_RATES_ON_TITLE),
	    Option(IDW_RATES_AFTER, _("After application name")).Indented().OnlyWith(IDW_RATES_ON_TITLE),
	    option(IDW_SHOW_OVERHEAD, _("Show overhead bandwidth"), P::ShowOverhead),
	    option(IDW_VERTICAL_TOOLBAR, _("Vertical toolbar orientation"), P::VerticalToolbar),
	    Group(_("Download Queue Files"))({
	        option(IDW_SHOW_PERCENT, _("Show progress percentage"), P::ShowPercent),
	        Side({option(IDW_SHOW_PROGRESS_BAR, _("Show progressbar "), P::ShowProgressBar), Text(_("Flat")),
	            Slider(IDW_PROGRESS_DEPTH, 0, 5).Shows(CSetting(P::Depth3D)).Grow(), Text(_("Round"))}),
	        option(IDW_AUTO_SORT, _("Auto-sort files (high CPU)"), P::AutoSortDownloads)
	            .Tip(_("Orvex will sort the columns in your download list automatically")),
	    }),
	});
	// The box is off and has no setting that could tick it. The control must exist for this, hence
	// after Fill.
	SetTicked(page, IDW_VERSION_ON_TITLE);
}

// Four sliders have an empty text above them, which LetLabelFollow fills after the page is built.
// The preferences get the position of the slider; the factors below serve only the labels and must
// match what the users of these preferences reckon with.
void PreferencesCoreTweaksTab(wxWindow* page, CMirror& /*mirror*/)
{
	Fill(page)({
	    Warning(wxID_ANY, "<big><big><big><big>" + _("!!! WARNING !!!") + "</big></big></big></big>"),
	    Warning(IDW_CORE_WARNING,
	        _("Do not change these setting unless you know\nwhat you are doing, otherwise you can "
	          "easily\nmake "
	          "things worse for yourself.\n\nOrvex will run fine without adjusting any of\nthese settings.")),
	    Group(_("Advanced Settings"))({
	        {Text(_("Max new connections / 5 secs")),
	            Number(IDW_NEW_CONNECTIONS, 5, 500).Shows(CSetting(P::MaxConnectionsPerFiveSeconds))},
	        Text("", IDW_FILE_BUFFER_LABEL),
	        Slider(IDW_FILE_BUFFER, 1, 100).Shows(CSetting(P::FileBufferSizePref)),
	        Text("", IDW_QUEUE_SIZE_LABEL),
	        Slider(IDW_QUEUE_SIZE, 5, 100).Shows(CSetting(P::QueueSizePref)),
	        Text("", IDW_KEEP_ALIVE_LABEL),
	        Slider(IDW_KEEP_ALIVE, 0, 30).Shows(CSetting(P::ServerKeepAliveTimeout)),
	        Text("", IDW_KAD_CONTACTS_LABEL),
	        Slider(IDW_KAD_CONTACTS, 0, 100).Shows(CSetting(P::KeepKadContacts)),
	        Check(IDW_WRITE_MYSELF, _("Write self node to nodes.dat"))
	            .Shows(CSetting(P::WriteMyselfToNodesDat)),
	        WithoutEffect(Check(IDW_PREVENT_SLEEP, _("Disable computer's timed standby mode"))),
	    }),
	    {Text(_("Orvex I2P tunnels name in I2P router stats")),
	        Field(IDW_I2P_CLIENT_NAME)
	            .Shows(CSetting(P::I2PClientName))
	            .Tip(_("How this program will be called in I2P statistics (only useful when running an "
	                   "external I2P "
	                   "server with and web console"))
	            .Grow()},
	});
	LetLabelFollow(page, IDW_FILE_BUFFER_LABEL, IDW_FILE_BUFFER, [](int value) {
		// From 15000 bytes at position 1 to 1500000 at 100; position 10 is shown as 150000.
		const int bytes = value * 15000;
		return CFormat(wxPLURAL("File Buffer Size: %d byte", "File Buffer Size: %d bytes", bytes)) % bytes;
	});
	LetLabelFollow(page, IDW_QUEUE_SIZE_LABEL, IDW_QUEUE_SIZE, [](int value) {
		// Positions 5 to 100 stand for 500 to 10000 clients.
		const int clients = value * 100;
		return CFormat(wxPLURAL("Upload Queue Size: %d client", "Upload Queue Size: %d clients", clients)) %
		       clients;
	});
	LetLabelFollow(page, IDW_KAD_CONTACTS_LABEL, IDW_KAD_CONTACTS,
	    [](int contacts) { return CFormat(_("Minimum Kad contacts to keep, even dead: %d")) % contacts; });
	// The return type is written out so that the plain text and the formatted one both become a
	// wxString. Zero is handled first, because "0 minutes" would read like a constant refresh.
	LetLabelFollow(page, IDW_KEEP_ALIVE_LABEL, IDW_KEEP_ALIVE, [](int minutes) -> wxString {
		if (minutes == 0) {
			return _("Server connection refresh interval: Disabled");
		}
		return CFormat(wxPLURAL("Server connection refresh interval: %d minute",
		           "Server connection refresh interval: %d minutes", minutes)) %
		       minutes;
	});
}

// The list and the stack of panels are filled in the same order, that of the event numbers; the
// handler at the end depends on it.
void PreferencesEventsTab(wxWindow* page, CMirror& /*mirror*/)
{
	wxArrayString names;
	for (unsigned event = 0; event < CUserEvents::GetCount(); ++event) {
		names.push_back(wxGetTranslation(CUserEvents::GetDisplayName(event)));
	}
	const auto makeList = [&](wxWindow* parent) {
		auto* list = new wxListBox(parent, IDW_EVENT_LIST, wxDefaultPosition, wxDefaultSize, names);
		// The height depends on the font, so it is worked out in a function that AdaptToDesktop
		// can call again. Characters 16 pixels high and 4 events give (16 + 8) * 4 = 96 pixels.
		// The number of lines is copied, since names is gone by then.
		AdaptToDesktop(*list, [list, lines = static_cast<int>(names.size())] {
			list->SetMinSize(wxSize(-1, (list->GetCharHeight() + 8) * lines));
		});
		return list;
	};
	// Set while Fill runs, so pages can only be added after it.
	CPageStack* panels = nullptr;
	Fill(page)({
	    Group(_("Event types"))({Own(makeList)}),
	    Own([&](wxWindow* parent) { return panels = new CPageStack(parent); }).Grow(),
	});
	panels->AddPage(new wxPanel(panels), ""); // until one is chosen
	for (unsigned event = 0; event < CUserEvents::GetCount(); ++event) {
		panels->AddPage(MakeEventPanel(panels, event), "");
	}
	page->Bind(wxEVT_LISTBOX, [panels](wxCommandEvent& event) {
		// One more than the row, because page 0 is the empty panel: the first event has row 0 and
		// page 1. A selection of -1 would lead back to the empty panel.
		panels->SetSelection(static_cast<std::size_t>(event.GetSelection() + 1));
	});
}

void PreferencesDebug(wxWindow* page, CMirror& /*mirror*/)
{
	wxArrayString categories;
	// In the order of their numbers, and the list mustn't be sorted: CLogCategoriesSetting takes
	// the position of a row for the category.
	for (std::size_t i = 0; i < LOG_CATEGORY_COUNT; ++i) {
		categories.push_back(LogCategoryName(static_cast<LogCategory>(i)));
	}
	const auto makeList = [&](wxWindow* parent) {
		return new wxCheckListBox(parent, IDW_LOG_CATEGORIES, wxDefaultPosition, wxDefaultSize, categories);
	};
	Fill(page)({
	    Group(_("Disable/Enable"))({
	        Check(IDW_VERBOSE, _("Enable Verbose Debug-Logging.")).Shows(CSetting(P::VerboseDebug)),
	    }),
	    Group(_("Message Categories:"))({Own(makeList)
	                                         .Shows(CLogCategoriesSetting())
	                                         .Tip(_("For the logs of the daemon and of this window."))
	                                         .Grow()}),
	});
}
