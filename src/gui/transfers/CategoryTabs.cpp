/*
 * Keeps a row of tabs in step with the download categories and runs the menu of the selected one.
 * The number of a tab is the number of its category, and tab 0 shows downloads of all categories.
 * m_categories holds the titles as of the last UpdateTabs, from which FindCategory works out where
 * the selected category stands now. UpdateTabs ends in UpdateCatTabTitles, which is enough by
 * itself when only downloads or the filter have changed. A right click arrives through the
 * notebook's parent, and the chosen command comes back to OnMenuCommand.
 */
#include "gui/transfers/CategoryTabs.h"

#include <algorithm>
#include <iterator>

#include <wx/menu.h>
#include <wx/msgdlg.h>
#include <wx/window.h>

#include "gui/clients/CategoryMenu.h"
#include "gui/clients/ShowRefusal.h"
#include "gui/mirror/Mirror.h"
#include "gui/transfers/CatDialog.h"
#include "gui/transfers/DownloadMenu.h"
#include "gui/transfers/TransferIds.h"
#include "gui/widgets/VarkNotebook.h"
#include "libs/common/Format.h"

namespace {

constexpr std::size_t MOST_CATEGORIES = 99;

struct Counts {
	unsigned total = 0;
	unsigned active = 0; ///< with a source that sends
};

/// Of the downloads that each tab shows, in one pass.
std::vector<Counts> CountDownloads(const CMirror& mirror)
{
	std::vector<Counts> counts(mirror.preferences.GetCatCount());
	for (const CPartFile& file : mirror.knownfiles.GetDownloads()) {
		const auto countIn = [&](unsigned tab) {
			// A download may carry a category number for which there is no slot; the first test
			// keeps the index within the vector.
			if (tab < counts.size() && file.IsShownInCategory(tab, CPreferences::AllcatType)) {
				++counts[tab].total;
				counts[tab].active += file.transferringSourceCount > 0 ? 1 : 0;
			}
		};
		// A download of category 2 that is receiving adds one to total and active of both tab 0
		// and tab 2, as far as the filter shows it there. One without a category is counted for
		// tab 0 only.
		countIn(0);
		if (file.category != 0) {
			countIn(file.category);
		}
	}
	return counts;
}

wxMenu* MakeFilterMenu()
{
	auto* menu = new wxMenu;
	menu->Append(IDM_VIEW_FILTER, _("All")); // a tab calls these two by a small letter
	menu->Append(IDM_VIEW_FILTER + 1, _("All others"));
	// This is the order in the menu, with -1 for a separator. The filter number is added to
	// IDM_VIEW_FILTER, and OnMenuCommand subtracts it again.
	for (const int filter : {-1, 2, 3, 4, 5, 6, 7, 8, 15, -1, 9, 10, 11, 12, 13, 14}) {
		if (filter < 0) {
			menu->AppendSeparator();
		} else {
			menu->Append(
			    IDM_VIEW_FILTER + filter, GetCategoryFilterName(static_cast<AllCategoryFilter>(filter)));
		}
	}
	return menu;
}

} // namespace

CCategoryTabs::CCategoryTabs(CVarkNotebook& notebook, CMirror& mirror, std::function<void()> onChange)
    : m_notebook(notebook), m_mirror(mirror), m_onChange(std::move(onChange))
{
	m_notebook.SetPopupHandler(m_notebook.GetParent()); // the notebook selects the tab first
	m_notebook.GetParent()->Bind(wxEVT_RIGHT_DOWN, &CCategoryTabs::OnTabRightDown, this);
	m_notebook.Bind(wxEVT_MENU, &CCategoryTabs::OnMenuCommand, this);
	UpdateTabs();
	// Bound after UpdateTabs, so that adding the first pages can't call m_onChange while this
	// object is still being constructed.
	m_notebook.Bind(wxEVT_NOTEBOOK_PAGE_CHANGED, [this](wxBookCtrlEvent&) { m_onChange(); });
}

unsigned CCategoryTabs::GetCategory() const
{
	// Without any page the selection is -1, which becomes 0.
	return static_cast<unsigned>(std::max(0, m_notebook.GetSelection()));
}

unsigned CCategoryTabs::FindCategory() const
{
	const unsigned category = GetCategory();
	if (category == 0 || category >= m_categories.size()) {
		return 0;
	}
	const CPreferences& preferences = m_mirror.preferences;
	const auto found = static_cast<unsigned>(preferences.FindCategory(category, m_categories[category]));
	// When the title is gone but the number of categories is the same, it counts as renamed and
	// keeps its number. With five remembered titles and tab 3 not found, the result is 3 if there
	// are still five categories, and 0 if there are four.
	const bool isRenamed = found == 0 && preferences.GetCatCount() == m_categories.size();
	return isRenamed ? category : found;
}

/// The user goes on looking at the same category, whatever its number is now.
void CCategoryTabs::UpdateTabs()
{
	// Has to come before m_categories is cleared, since FindCategory compares the remembered
	// titles with the present categories.
	const unsigned shown = FindCategory();
	const std::size_t count = m_mirror.preferences.GetCatCount();
	m_categories.clear();
	for (std::size_t i = 0; i < count; ++i) {
		m_categories.push_back(m_mirror.preferences.GetCategory(i).title);
	}
	// Pages are added and removed at the end only. It doesn't matter which one goes, because they
	// are empty and get their titles anew below.
	while (m_notebook.GetPageCount() > count) {
		m_notebook.DeletePage(m_notebook.GetPageCount() - 1);
	}
	while (m_notebook.GetPageCount() < count) {
		auto* page = new wxWindow(&m_notebook, wxID_ANY);
		page->SetCanFocus(false); // it is empty: the list below shows the category
		m_notebook.AddPage(page, " ");
	}
	// ChangeSelection sends no page event, unlike SetSelection, so m_onChange isn't called from
	// here.
	if (shown != GetCategory()) {
		m_notebook.ChangeSelection(shown);
	}
	UpdateCatTabTitles();
}

void CCategoryTabs::UpdateCatTabTitles()
{
	const std::vector<Counts> counts =
	    CPreferences::ShowInfoOnCatTabs ? CountDownloads(m_mirror) : std::vector<Counts>();
	for (std::size_t i = 0; i < m_notebook.GetPageCount(); ++i) {
		wxString title = i == 0 ? GetCategoryFilterName(CPreferences::AllcatType)
		                        : GetCategoryLabel(m_mirror.preferences, i);
		// Without the preference the vector is empty, and no title gets numbers.
		if (i < counts.size()) {
			title += CFormat(" (%u/%u)") % counts[i].active % counts[i].total;
		}
		// An update that changes no title leaves the tabs untouched.
		if (m_notebook.GetPageText(i) != title) {
			m_notebook.SetPageText(i, title);
		}
	}
}

void CCategoryTabs::OnTabRightDown(wxMouseEvent& event)
{
	// The handler sits on the parent, so clicks from elsewhere come here too; they are passed on.
	if (event.GetEventObject() != &m_notebook) {
		event.Skip();
		return;
	}
	wxMenu menu;
	FillMenu(menu);
	const wxWindow& parent = *m_notebook.GetParent();
	// The position is relative to the parent, but PopupMenu wants it relative to the notebook,
	// hence the way over screen coordinates.
	m_notebook.PopupMenu(&menu, m_notebook.ScreenToClient(parent.ClientToScreen(event.GetPosition())));
}

void CCategoryTabs::FillMenu(wxMenu& menu)
{
	if (GetCategory() == 0) {
		menu.AppendSubMenu(MakeFilterMenu(), _("Select view filter"));
	}
	menu.Append(IDM_CAT_ADD, _("Add category"));
	if (GetCategory() != 0) {
		menu.Append(IDM_CAT_EDIT, _("Edit category"));
		menu.Append(IDM_CAT_REMOVE, _("Remove category"));
	}
	menu.AppendSeparator();
	AppendStateCommands(menu, GetDownloads());
}

std::vector<const CPartFile*> CCategoryTabs::GetDownloads() const
{
	std::vector<const CPartFile*> shown;
	// The pointers lead into the mirror, so they are for use at once. Whoever waits for the user
	// in between has to keep ids instead, as OnCategoryStatusCommand does.
	for (const CPartFile& file : m_mirror.knownfiles.GetDownloads()) {
		if (file.IsShownInCategory(GetCategory(), CPreferences::AllcatType)) {
			shown.push_back(&file);
		}
	}
	return shown;
}

void CCategoryTabs::OnMenuCommand(wxCommandEvent& event)
{
	switch (event.GetId()) {
	case IDM_CAT_ADD:
		OnAddCategory();
		break;
	case IDM_CAT_EDIT:
		CCatDialog(&m_notebook, m_mirror, FindCategory()).ShowModal();
		break;
	case IDM_CAT_REMOVE:
		OnRemoveCategory();
		break;
	case IDM_CANCEL:
		OnCategoryStatusCommand(EC_OP_PARTFILE_DELETE);
		break;
	case IDM_STOP:
		OnCategoryStatusCommand(EC_OP_PARTFILE_STOP);
		break;
	case IDM_PAUSE:
		OnCategoryStatusCommand(EC_OP_PARTFILE_PAUSE);
		break;
	case IDM_RESUME:
		OnCategoryStatusCommand(EC_OP_PARTFILE_RESUME);
		break;
	default:
		// Any other id is taken for a filter: IDM_VIEW_FILTER + 9 gives 9.
		OnViewFilterCommand(event.GetId() - IDM_VIEW_FILTER);
		break;
	}
}

void CCategoryTabs::OnViewFilterCommand(int filter)
{
	CPreferences::AllcatType = static_cast<AllCategoryFilter>(filter);
	CPreferences::SavePreferences();
	// The filter names tab 0 and decides which downloads are counted, so the titles change with
	// it.
	UpdateCatTabTitles();
	m_onChange();
}

void CCategoryTabs::OnAddCategory()
{
	// The count includes entry 0, which stands for all downloads.
	if (m_mirror.preferences.GetCatCount() >= MOST_CATEGORIES) {
		wxMessageBox(_("Only 99 categories are supported."), _("Too many categories!"),
		    wxOK | wxICON_EXCLAMATION, &m_notebook);
		return;
	}
	CCatDialog(&m_notebook, m_mirror).ShowModal();
}

void CCategoryTabs::OnRemoveCategory()
{
	// Has to be found before the selection moves to tab 0, because FindCategory starts from the
	// selected tab.
	const unsigned category = FindCategory();
	if (m_mirror.preferences.GetCatCount() <= 2) { // the last one: there is nothing to choose among any more
		CPreferences::AllcatType = AllCategoryFilter{};
	}
	// SetSelection does send the page event, so the owner hears through m_onChange that tab 0 is
	// shown now.
	m_notebook.SetSelection(0);
	m_mirror.preferences.RemoveCat(category, ShowRefusalIn(m_notebook));
}

void CCategoryTabs::OnCategoryStatusCommand(ECOpCode command)
{
	const bool isCancelling = command == EC_OP_PARTFILE_DELETE;
	const unsigned category = GetCategory(); // while a question is open, others may change the categories
	const wxString title = m_categories[category];
	std::vector<uint64_t> wanted;
	// Keeps ids, as a download may vanish from the mirror while the question is open.
	std::ranges::transform(GetDownloads(), std::back_inserter(wanted), &CPartFile::id);
	if (isCancelling &&
	    wxMessageBox(_("Are you sure you wish to cancel and delete all files in this category?"),
	        _("Confirmation Required"), wxYES_NO | wxICON_EXCLAMATION, &m_notebook) != wxYES) {
		return;
	}
	for (const uint64_t id : wanted) {
		const CPartFile* file = m_mirror.knownfiles.FindDownload(id);
		// The state is tested after the answer, since a download may have been completed
		// meanwhile. Cancelling has a test of its own; the other commands need an unfinished file.
		if (file == nullptr || !(isCancelling ? file->IsCancellable() : file->IsUnfinished())) {
			continue;
		}
		if (category == 0) {
			m_mirror.downloadqueue.SendFileCommand(*file, command);
		} else {
			// Number and title are those from before the question, so they name the category that
			// the user meant.
			m_mirror.downloadqueue.SendFileCommand(*file, command, category, title);
		}
	}
}
