/*
 * Runs searches and shows the results of each in a tab of its own. The form says what is wanted,
 * StartNewSearch sends it to the daemon under a new number, and a tab is made only once the daemon
 * has accepted it. From then on that number links the tab, its entry in m_searches and the news
 * that ReceiveNotification hands out. Progress belongs to the current search alone, and the
 * buttons are worked out anew from form, progress and shown list whenever one of them may have
 * changed.
 */
#include "gui/search/SearchDlg.h"

#include <wx/checkbox.h>
#include <wx/gauge.h>
#include <wx/msgdlg.h>
#include <wx/spinctrl.h>
#include <wx/textctrl.h>

#include "gui/clients/Browser.h"
#include "gui/clients/CategoryMenu.h"
#include "gui/clients/HasConnection.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/search/SearchIds.h"
#include "gui/search/SearchListCtrl.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/Pictures.h"
#include "gui/widgets/VarkNotebook.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/StringFunctions.h"

namespace {

using namespace std::chrono_literals;

/// Servers don't like those who ask more often.
constexpr auto LEAST_PAUSE = 2s;
constexpr int PROGRESS_PERIOD = 100; ///< in milliseconds
// Limits the number in the size fields, before its unit is applied.
constexpr int MOST_UNITS = 4096;
constexpr int MOST_SOURCES = 1000;

} // namespace

// With 12 results shown and 3 hidden the title ends in "(12/15)": the second number is the total,
// not the hidden ones. With none hidden it is just "(12)". A leading "!" marks a search.
wxString GetTabTitle(const wxString& text, bool isMarked, std::size_t shownCount, std::size_t hiddenCount)
{
	return (isMarked ? "!" : "") + Shorten(OneLine(text)) + " " +
	       (hiddenCount == 0 ? CFormat("(%u)") % shownCount
	                         : CFormat("(%u/%u)") % shownCount % (shownCount + hiddenCount));
}

// A hash is exactly 32 hexadecimal digits, in either case. Something shorter such as "deadbeef"
// remains a name that can be searched for.
bool IsLinkOrHash(const wxString& text)
{
	constexpr std::size_t HASH_LENGTH = 32;
	const wxString lower = text.Lower();
	return lower.StartsWith("ed2k://") || lower.StartsWith("magnet:") ||
	       (text.length() == HASH_LENGTH &&
	           text.find_first_not_of("0123456789abcdefABCDEF") == wxString::npos);
}

// Kad comes first because it doesn't depend on a server. For the other kinds a missing server
// explains more than the words do, so it is told before any hint about them.
wxString GetAdvice(SearchPlace type, const ConnectionState& state)
{
	if (type == KadSearch) {
		return state.isKadConnected
		           ? _("Nothing was found. Kad finds whole words only, of three letters or more.")
		           : _("Nothing was found, because Kad isn't connected yet. Search again when it is.");
	}
	if (!state.isED2KConnected) {
		return _("Nothing was found, because no server is connected. Search again when one is.");
	}
	return type == LocalSearch
	           ? _("Nothing was found. Fewer words may help, or a global search on all servers.")
	           : _("Nothing was found. Fewer words may help, or a search in Kad.");
}

// The order matters: the controls must exist before m_results is looked up, and the settings and
// commands need both. It observes the mirror last, so that news finds a finished page.
CSearchDlg::CSearchDlg(wxWindow* parent, CMirror& mirror) : wxPanel(parent), m_mirror(mirror)
{
	MakeControls();
	m_results = static_cast<CVarkNotebook*>(FindWindow(IDW_SEARCH_RESULTS));
	m_results->SetPictures({GetPicture("close"), GetPicture("close-hot")});
	TakeSettings();
	m_form.Reset();
	BindCommands();
	UpdateButtons();
	mirror.AddObserver(this);
}

void CSearchDlg::MakeControls()
{
	using namespace layout;
	const std::vector<wxString> units{_("Bytes"), _("KB"), _("MB"), _("GB")};
	FillWidePart(this)({
	    Group(_("Search"))({
	        Side({Text(_("Name:")), Field(IDW_SEARCH_NAME, "", wxTE_PROCESS_ENTER).Grow(), Text(_("Type")),
	            Choice(IDW_SEARCH_TYPE, {_("Global")}), Check(IDW_SEARCH_EXTENDED, _("Extended Parameters")),
	            Check(IDW_SEARCH_FILTERING, _("Filtering"))}),
	        Pane(IDW_SEARCH_EXTENDED_PANE)({
	            {Text(_("File Type")),
	                Choice(IDW_SEARCH_FILE_TYPE, {_("Any"), _("Archives"), _("Audio"), _("CD-Images"),
	                                                 _("Pictures"), _("Programs"), _("Texts"), _("Videos")}),
	                Text(_("Extension")), Field(IDW_SEARCH_EXTENSION, "", wxTE_PROCESS_ENTER), Gap()},
	            {Text(_("Min Size")),
	                Side({Number(IDW_SEARCH_MIN_SIZE, 0, MOST_UNITS), Choice(IDW_SEARCH_MIN_UNIT, units)}),
	                Text(_("Max Size")),
	                Side({Number(IDW_SEARCH_MAX_SIZE, 0, MOST_UNITS), Choice(IDW_SEARCH_MAX_UNIT, units)}),
	                Gap()},
	            {Text(_("Availability")), Number(IDW_SEARCH_AVAILABILITY, 0, MOST_SOURCES),
	                Text(_("Category")), Choice(IDW_SEARCH_CATEGORY), Gap()},
	        }),
	        Pane(IDW_SEARCH_FILTER_PANE)({
	            Side({Text(_("Filter:")), Field(IDW_SEARCH_FILTER, "", wxTE_PROCESS_ENTER).Grow(),
	                Button(IDW_SEARCH_FILTER_APPLY, _("Filter Results")),
	                Check(IDW_SEARCH_FILTER_INVERT, _("Invert Result")),
	                Check(IDW_SEARCH_FILTER_KNOWN, _("Hide Known Files"))}),
	        }),
	        Side({Button(IDW_SEARCH_START, _("Start")),
	            Button(IDW_SEARCH_MORE, _("More"))
	                .Off()
	                .Tip(_("Searches for more results on eD2k. Not supported for Kad yet.")),
	            Button(IDW_SEARCH_STOP, _("Stop")), Button(IDW_SEARCH_DOWNLOAD, _("Download")),
	            Button(IDW_SEARCH_RESET, _("Reset Fields")), Button(IDW_SEARCH_CLEAR, _("Clear"))}),
	    }),
	    Group(_("Results"))({
	        Own([](wxWindow* parent) { return new CVarkNotebook(parent, IDW_SEARCH_RESULTS); }).Grow(),
	        Gauge(IDW_SEARCH_PROGRESS).Grow(),
	    }),
	});
	// Both boxes begin without a tick, so their panes begin hidden. BindCommands keeps the two in
	// step from there.
	FindWindow(IDW_SEARCH_EXTENDED_PANE)->Hide();
	FindWindow(IDW_SEARCH_FILTER_PANE)->Hide();
}

void CSearchDlg::BindCommands()
{
	BindCommand(*this, wxEVT_BUTTON, IDW_SEARCH_START, [this] { OnBnClickedStart(); });
	BindCommand(*this, wxEVT_TEXT_ENTER, IDW_SEARCH_NAME, [this] { OnBnClickedStart(); });
	BindCommand(*this, wxEVT_TEXT_ENTER, IDW_SEARCH_EXTENSION, [this] { OnBnClickedStart(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_SEARCH_STOP, [this] { m_mirror.searchlist.StopSearch(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_SEARCH_DOWNLOAD, [this] { OnBnClickedDownload(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_SEARCH_RESET, [this] {
		m_form.Reset();
		UpdateButtons();
	});
	BindCommand(*this, wxEVT_BUTTON, IDW_SEARCH_CLEAR, [this] { OnBnClickedClear(); });
	for (const auto& [box, pane] : {std::pair{IDW_SEARCH_EXTENDED, IDW_SEARCH_EXTENDED_PANE},
	         {IDW_SEARCH_FILTERING, IDW_SEARCH_FILTER_PANE}}) {
		BindCommand(*this, wxEVT_CHECKBOX, box, [this, checkBox = box, shown = pane] {
			// The handler works with its own copies of the ids, because it outlives the loop.
			// Layout is needed afterwards, since a pane that comes or goes changes the room for
			// the others.
			FindWindow(shown)->Show(static_cast<wxCheckBox*>(FindWindow(checkBox))->GetValue());
			Layout();
			OnFilterChanged();
			UpdateButtons();
		});
	}
	BindCommand(*this, wxEVT_BUTTON, IDW_SEARCH_FILTER_APPLY, [this] { OnFilterChanged(); });
	BindCommand(*this, wxEVT_TEXT_ENTER, IDW_SEARCH_FILTER, [this] { OnFilterChanged(); });
	BindCommand(*this, wxEVT_CHECKBOX, IDW_SEARCH_FILTER_INVERT, [this] { OnFilterChanged(); });
	BindCommand(*this, wxEVT_CHECKBOX, IDW_SEARCH_FILTER_KNOWN, [this] { OnFilterChanged(); });
	// Such events rise from a control to its parents, so one handler here serves the fields, the
	// choices and the result lists.
	for (const auto& event : {wxEVT_TEXT, wxEVT_CHOICE, wxEVT_LISTBOX}) {
		Bind(event, [this](wxCommandEvent&) { UpdateButtons(); });
	}
	m_progressTimer.Bind(wxEVT_TIMER, [this](wxTimerEvent&) {
		// The timer goes on while the page is hidden, but the gauge is left alone then.
		if (IsShownOnScreen()) {
			static_cast<wxGauge*>(FindWindow(IDW_SEARCH_PROGRESS))->Pulse();
		}
	});
	// Has an event class of its own, and so can't join the loop above.
	Bind(wxEVT_SPINCTRL, [this](wxSpinEvent&) { UpdateButtons(); });
	FindWindow(IDW_SEARCH_NAME)->Bind(wxEVT_KEY_DOWN, &CSearchDlg::OnKeyInName, this);
	FindWindow(IDW_SEARCH_TYPE)->Bind(wxEVT_CHOICE, [this](wxCommandEvent& event) {
		m_form.KeepType();
		// Without this the event would end here, and the handler for choices above wouldn't update
		// the buttons.
		event.Skip();
	});
	m_results->Bind(wxEVT_NOTEBOOK_PAGE_CHANGED, [this](wxBookCtrlEvent&) { UpdateButtons(); });
	m_results->Bind(EVT_NOTEBOOK_TAB_CLOSING,
	    [this](wxBookCtrlEvent& event) { OnSearchClosing(static_cast<std::size_t>(event.GetSelection())); });
}

/// It would take many tabs from the name to what was found.
void CSearchDlg::OnKeyInName(wxKeyEvent& event)
{
	// Any other key goes on to the field, and so does this one as long as there is no tab.
	CSearchListCtrl* list = event.GetKeyCode() == WXK_DOWN ? GetShownList() : nullptr;
	if (list == nullptr) {
		event.Skip();
		return;
	}
	list->SetFocus();
	// A selection that is there already is kept. Otherwise the current row is selected, so that
	// the keys have something to work on.
	if (list->GetRows().GetSelectedCount() == 0) {
		list->SelectItems({list->GetRows().GetCurrent()});
	}
}

void CSearchDlg::TakeSettings()
{
	m_form.FixSearchTypes();
	m_form.FollowConnection(m_mirror.serverconnect.GetState());
	std::vector<wxString> categories{_("Main")};
	// Category 0 is the one called "Main" above, so the loop begins with 1.
	for (std::size_t i = 1; i < m_mirror.preferences.GetCatCount(); ++i) {
		categories.push_back(GetCategoryLabel(m_mirror.preferences, i));
	}
	m_form.UpdateCatChoice(categories);
}

// Settings and connection come first, since they concern the form and all tabs. A search number of
// 0 means that there is no news of a search. Results go to the tab with the same number, and are
// ignored when that tab has been closed.
void CSearchDlg::ReceiveNotification(CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes)
{
	if (changes.settings || changes.categories) {
		TakeSettings();
	}
	if (changes.connection) {
		m_form.FollowConnection(m_mirror.serverconnect.GetState());
		UpdateButtons();
		UpdateTabs();
	}
	if (changes.search == 0) {
		return;
	}
	if (changes.searchProgress) {
		ShowProgress();
	}
	for (std::size_t tab = 0; tab < m_results->GetPageCount(); ++tab) {
		if (GetSearchList(tab)->GetSearchId() == changes.search) {
			GetSearchList(tab)->UpdateResults(changes.results);
			// Comes after the results are in, because the title counts them.
			UpdateTab(tab);
		}
	}
}

void CSearchDlg::ShowProgress()
{
	const CSearchListRem::Progress progress = m_mirror.searchlist.GetProgress();
	// At 0 percent there is nothing to measure yet, so the gauge moves to and fro instead. The
	// first real value or the end of the search stops the timer and sets the gauge.
	if (progress.isRunning && progress.percent == 0) {
		m_progressTimer.Start(PROGRESS_PERIOD);
	} else {
		m_progressTimer.Stop();
		static_cast<wxGauge*>(FindWindow(IDW_SEARCH_PROGRESS))->SetValue(static_cast<int>(progress.percent));
	}
	// The end changes more than the numbers: the mark in the title goes, and the advice for an
	// empty list is chosen.
	if (!progress.isRunning) {
		UpdateTabs();
	}
	// True only at the step from running to ended. Later calls find m_isRunning false already and
	// log nothing.
	if (std::exchange(m_isRunning, progress.isRunning) && !progress.isRunning) {
		AddLogLine(_("The search has ended."), LOG_CRITICAL); // else the foot still says that it has begun
	}
	UpdateButtons();
}

// While a search runs, Start is enabled only if the form asks for something else than the last one
// did. After a local search, the same words in Kad count as new. A search without an entry,
// because it was refused or its tab was closed, also makes the form count as new.
void CSearchDlg::UpdateButtons()
{
	const bool isRunning = m_mirror.searchlist.GetProgress().isRunning;
	const CSearchListCtrl* list = GetShownList();
	const auto last = m_searches.find(m_lastSearch);
	const bool isNew = last == m_searches.end() || m_form.GetType() != last->second.type ||
	                   m_form.GetParams() != last->second.params;
	FindWindow(IDW_SEARCH_START)->Enable(!m_form.GetText().empty() && (!isRunning || isNew));
	FindWindow(IDW_SEARCH_STOP)->Enable(isRunning);
	FindWindow(IDW_SEARCH_DOWNLOAD)->Enable(list != nullptr && list->GetRows().GetSelectedCount() > 0);
	FindWindow(IDW_SEARCH_RESET)->Enable(m_form.IsChanged());
	FindWindow(IDW_SEARCH_CLEAR)->Enable(m_results->GetPageCount() > 0);
}

// The order of the tests matters. Without a type the text goes to a web search, which needs no
// daemon, so that comes before the test for a connection. Links and hashes are turned away before
// anything is sent.
void CSearchDlg::OnBnClickedStart()
{
	if (!FindWindow(IDW_SEARCH_START)->IsEnabled()) {
		return; // Enter has the same effect as the button
	}
	const wxString text = m_form.GetText();
	const std::optional<SearchPlace> type = m_form.GetType();
	if (!type) {
		LaunchUrl(GenWebSearchUrl(text));
		return;
	}
	if (IsLinkOrHash(text)) {
		wxMessageBox(
		    _("This is no name, but stands for one file. Put its link into \"eD2k Link:\" at the foot of the "
		      "window, and the file is downloaded."),
		    _("Search warning"), wxOK | wxICON_INFORMATION, this);
		return;
	}
	if (!HasConnection(this, m_mirror)) {
		return;
	}
	const auto now = std::chrono::steady_clock::now();
	// Kad is exempt from the pause but begins a new one: a server search one second after a Kad
	// search isn't started either.
	if (*type == KadSearch || now - m_lastStart > LEAST_PAUSE) {
		m_lastStart = now;
		StartNewSearch(*type, text);
		FindWindow(IDW_SEARCH_START)->Disable(); // until the daemon answers: a double click is one search
	}
}

// Called for the Start button, and by the result lists with words of their own. In both cases the
// other conditions come from the form as it is now.
void CSearchDlg::StartNewSearch(SearchPlace type, const wxString& text)
{
	CSearchParams params = m_form.GetParams();
	params.text = text;
	// Kept as the form has it, before the maximum may be dropped. With a minimum of 100 and a
	// maximum of 50, the daemon gets 0 as maximum but the entry keeps 50. Otherwise UpdateButtons
	// would take the unchanged form for a new search.
	const CSearchParams wanted = params;
	if (params.maxSize != 0 && params.maxSize < params.minSize) {
		wxMessageBox(_("Min size must be smaller than max size. Max size ignored."), _("Search warning"),
		    wxOK | wxICON_INFORMATION, this);
		params.maxSize = 0;
	}
	const uint32_t search = ++m_lastSearch;
	// The answer comes through this callback, and an empty refusal means that the search was
	// accepted. It holds copies, because the form may have changed by then.
	m_mirror.searchlist.StartNewSearch(search, type, params, [=, this](const wxString& refusal) {
		if (refusal.empty()) {
			CreateResultTab(search, type, wanted);
		} else { // all other pages hear of the answer first
			CallAfter([=, this] {
				ShowProgress();
				wxMessageBox(refusal, _("Search warning"), wxOK | wxICON_INFORMATION, this);
			});
		}
	});
}

void CSearchDlg::CreateResultTab(uint32_t search, SearchPlace type, const CSearchParams& params)
{
	// Must be read before AddPage, which selects the new tab and makes it the shown one.
	const CSearchListCtrl* shown = GetShownList();
	auto* list = new CSearchListCtrl(m_results, m_mirror, search,
	    {.getCategory = [this] { return m_form.GetCategory(); },
	        .searchFor = [this](const wxString& words) { StartNewSearch(LocalSearch, words); },
	        .shareLayout = [this](const CSearchListCtrl& changed) { ShareLayout(changed); }});
	if (shown != nullptr) {
		list->SetLayout(shown->GetLayout());
	}
	// The entry must be there before AddPage: selecting the tab leads to UpdateButtons, which
	// looks it up.
	m_searches[search] = {.params = params, .type = type};
	AddLogLine(
	    _("The search has begun."), LOG_CRITICAL); // else the foot still says why an earlier one has not
	list->Disable(); // else the toolkit gives it the focus, while the user may be typing the next name
	m_results->AddPage(list, " ", true, 0);
	list->Enable();
	// The filter comes before UpdateTabs, so that the title tells the right numbers of shown and
	// hidden results.
	list->SetFilter(m_form.GetFilter());
	UpdateTabs(); // the daemon has ended the search before
	ShowProgress();
}

// Gives all tabs the same columns when the user changes one of them. A list without a tab passes
// nothing on, or its first layout would replace that of the open ones.
void CSearchDlg::ShareLayout(const CSearchListCtrl& changed)
{
	if (m_results->FindPage(&changed) == wxNOT_FOUND) {
		return; // it is still being made
	}
	for (std::size_t tab = 0; tab < m_results->GetPageCount(); ++tab) {
		GetSearchList(tab)->SetLayout(changed.GetLayout());
	}
}

void CSearchDlg::UpdateTabs()
{
	for (std::size_t tab = 0; tab < m_results->GetPageCount(); ++tab) {
		UpdateTab(tab);
	}
}

// Brings the title and the text for an empty list up to date. It relies on an entry in m_searches,
// and would create a blank one if there were none.
void CSearchDlg::UpdateTab(std::size_t tab)
{
	CSearchListCtrl& list = *GetSearchList(tab);
	Search& search = m_searches[list.GetSearchId()];
	const CSearchListRem& searches = m_mirror.searchlist;
	const bool isCurrent = searches.GetCurrentSearch() == list.GetSearchId();
	const bool isRunning = isCurrent && searches.GetProgress().isRunning;
	const bool isKadRunning = isRunning && search.type == KadSearch;
	const std::size_t hiddenCount = list.GetHiddenCount();
	const wxString title =
	    GetTabTitle(search.params.text, isKadRunning, list.GetRows().GetCount(), hiddenCount);
	if (m_results->GetPageText(tab) != title) {
		m_results->SetPageText(tab, title);
	}
	const ConnectionState& state = m_mirror.serverconnect.GetState();
	// The advice is chosen once, when the search is first seen to have ended, and then stays, even
	// if the connection changes later. So a search that ended by itself keeps its advice when
	// another follows, and only one that was still running is told to have been cut off.
	if (!isRunning && search.advice.empty()) {
		search.advice = isCurrent
		                    ? GetAdvice(search.type, state)
		                    : _("This search was cut off before it had found anything. Start it again.");
	}
	// What hides results is told first, as then something was found. While a search runs, the
	// advice is still empty and so is the text.
	if (hiddenCount > 0) {
		list.SetEmptyText(_("The filter hides all that was found."));
	} else if (isKadRunning && !state.isKadConnected) {
		list.SetEmptyText(_("Kad isn't connected yet, and finds nothing before."));
	} else {
		list.SetEmptyText(search.advice);
	}
}

// A filter that isn't valid changes nothing: all lists keep the one before. A valid one goes to
// every tab, and the titles follow because their counts may differ.
void CSearchDlg::OnFilterChanged()
{
	const CSearchFilter filter = m_form.GetFilter();
	if (!filter.IsValid()) {
		AddLogLine(_("This filter is no valid regular expression."), LOG_CRITICAL);
		return;
	}
	for (std::size_t tab = 0; tab < m_results->GetPageCount(); ++tab) {
		GetSearchList(tab)->SetFilter(filter);
	}
	UpdateTabs();
}

// The tab is still there at this point. ShowProgress has to wait until it is gone, or UpdateTab
// would find it and create the erased entry anew.
void CSearchDlg::OnSearchClosing(std::size_t tab)
{
	const uint32_t search = GetSearchList(tab)->GetSearchId();
	m_searches.erase(search);
	m_mirror.searchlist.RemoveResults(search);
	CallAfter([this] { ShowProgress(); }); // perhaps that one was running
}

void CSearchDlg::OnBnClickedDownload()
{
	if (CSearchListCtrl* list = GetShownList()) {
		list->DownloadSelected(m_form.GetCategory());
	}
}

void CSearchDlg::OnBnClickedClear()
{
	m_results->DeleteAllPages();
	// Without a tab, Clear and Download are switched off.
	UpdateButtons();
}

// The cast holds because CreateResultTab, which adds the pages, puts in nothing but such lists.
CSearchListCtrl* CSearchDlg::GetSearchList(std::size_t tab) const
{
	return static_cast<CSearchListCtrl*>(m_results->GetPage(tab));
}

// Null when there is no tab, so callers must check.
CSearchListCtrl* CSearchDlg::GetShownList() const
{
	return static_cast<CSearchListCtrl*>(m_results->GetCurrentPage());
}
