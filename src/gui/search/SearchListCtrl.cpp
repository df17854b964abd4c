/*
 * Shows the results of one search as a list in which a file can be opened to show its other names
 * below it. Rows hold only ids; FindResult looks each one up in the mirror and may return null, so
 * callers check it. m_expanded and m_filter together decide in IsShown which rows appear, and
 * after a change to either the rows must be updated, as ShowNames and SetFilter do. Menu, double
 * click and keys end in ShowNames, in DownloadSelected or in the commands that the owner has
 * passed in.
 */
#include "gui/search/SearchListCtrl.h"

#include <algorithm>
#include <set>

#include <wx/dc.h>
#include <wx/menu.h>

#include "data/SizeText.h"
#include "gui/clients/Browser.h"
#include "gui/clients/CategoryMenu.h"
#include "gui/clients/Clipboard.h"
#include "gui/mirror/Mirror.h"
#include "gui/search/SearchIds.h"
#include "gui/widgets/BindCommand.h"
#include "libs/common/Format.h"

namespace {

wxString GetStatusText(const CSearchFile& result)
{
	switch (result.status) {
	case FoundFileState::Known:
		return _("Downloaded");
	case FoundFileState::Downloading:
	case FoundFileState::DownloadingCanceled:
		return _("Queued");
	case FoundFileState::Canceled:
		return _("Canceled");
	default:
		return _("New");
	}
}

} // namespace

wxString GetSourcesText(const CSearchFile& result)
{
	// Twelve sources, three of them complete, give "12 (3)"; without complete ones it is just
	// "12".
	wxString text = CFormat("%d") % result.sourceCount;
	if (result.completeSourceCount != 0) {
		text += CFormat(" (%d)") % result.completeSourceCount;
	}
	return text;
}

CSearchListCtrl::CSearchListCtrl(wxWindow* parent, CMirror& mirror, uint32_t search, Commands commands)
    : CObjectList(
          parent, IDW_RESULT_LIST, "Search", GetColumns(), [this](RowId row) { return FindResult(row); }),
      m_mirror(mirror), m_search(search), m_commands(std::move(commands))
{
	TakeOlderLayout("N,Z,u,Y,I,S");
	BindCommands();
}

std::vector<CListColumn<CSearchFile>> CSearchListCtrl::GetColumns() const
{
	using F = CSearchFile;
	// Columns with a drawing function of their own still give their text; the name needs one for
	// the marks of the tree. Status is ordered by its translated text, so the order depends on the
	// language, and both queued states count as equal.
	const auto drawName = [this](CListCell& cell, const F& f) { DrawName(cell, f); };
	return {
	    {_("File Name"), 500, "N", [](const F& f) { return f.name; }, By(&F::name), drawName},
	    {_("Size"), GetUsualByteCount(), "Z", [](const F& f) { return FormatByteCount(f.size); },
	        By(&F::size)},
	    {_("Sources"), wxString("8888 (888)"), "u", GetSourcesText, By(&F::sourceCount), nullptr,
	        By(&F::completeSourceCount)},
	    {_("Type"), _("CD-Images"), "Y", &F::GetTypeText, By(&F::GetTypeRank)},
	    {_("FileID"), wxString('8', 34), "I", [](const F& f) { return f.hash.Encode(); },
	        By(&F::GetHashStart)},
	    {_("Status"), _("Downloaded"), "S", GetStatusText, By(GetStatusText)},
	};
}

const CSearchFile* CSearchListCtrl::FindResult(RowId row) const
{
	return m_mirror.searchlist.Find(m_search, row);
}

/// A file stays for the sake of a name that is shown below it.
bool CSearchListCtrl::IsShown(const CSearchFile& result) const
{
	// A name needs its file to be open and has to pass the filter itself. Whenever it is shown,
	// the test below keeps its file too, so no name stands without its parent.
	if (result.parent != 0) {
		return m_expanded.contains(result.parent) && m_filter.Matches(result);
	}
	// A closed file is judged by its own name alone. With the filter "live", an open "song" that
	// has "song live" below it stays, and goes once it is closed.
	return m_filter.Matches(result) ||
	       (m_expanded.contains(result.id) && std::ranges::any_of(result.children, [this](uint32_t id) {
		       const CSearchFile* child = FindResult(id);
		       return child != nullptr && m_filter.Matches(*child);
	       }));
}

RowId CSearchListCtrl::GetParentRow(const CSearchFile& result) const
{
	return result.parent == 0 ? NO_ROW : RowId{result.parent};
}

/// The more sources a new file has, the bluer it is.
wxColour CSearchListCtrl::GetTextColour(const CSearchFile& result) const
{
	switch (result.status) {
	case FoundFileState::Known:
		return {0, 255, 0};
	case FoundFileState::Downloading:
	case FoundFileState::DownloadingCanceled:
		return {255, 0, 0};
	case FoundFileState::Canceled:
		return {255, 0, 255};
	default:
		// Limited before the cast: 10 sources give 50 and 51 give 255, but 52 would give 260,
		// which wraps to 4 and looks almost black.
		return {0, 0, static_cast<unsigned char>(std::min(255U, 5 * result.sourceCount))};
	}
}

/// Told by the rows: to ask the filter again takes long, and strangers may answer with thousands of long
/// names.
std::size_t CSearchListCtrl::GetHiddenCount() const
{
	const auto isFile = [](const CSearchFile& result) { return result.parent == 0; };
	const auto isFileRow = [&](RowId row) {
		const CSearchFile* result = FindResult(row);
		return result != nullptr && isFile(*result);
	};
	// Both counts leave out the names below files. Ten files of which seven have a row make three
	// hidden, however many names are open.
	const auto all = std::ranges::count_if(m_mirror.searchlist.GetSearchResults(m_search).GetAll(), isFile);
	return static_cast<std::size_t>(all - std::ranges::count_if(GetRows().GetRows(), isFileRow));
}

void CSearchListCtrl::SetFilter(const CSearchFilter& filter)
{
	m_filter = filter;
	// All ids are handed over, not just those that match, since rows hidden by the old filter may
	// pass the new one.
	SetItems(m_mirror.searchlist.GetSearchResults(m_search).GetIds());
}

void CSearchListCtrl::UpdateResults(const std::vector<uint64_t>& results)
{
	// A copy, because adding to the vector while the loop runs over it would invalidate its
	// iterators. A name that was in the results itself may then be listed twice.
	std::vector<uint64_t> touched = results;
	for (const uint64_t id : results) { // the place of a name depends on its file
		if (const CSearchFile* result = FindResult(id)) {
			touched.insert(touched.end(), result->children.begin(), result->children.end());
		}
	}
	UpdateItems(touched);
}

void CSearchListCtrl::DrawName(CListCell& cell, const CSearchFile& result) const
{
	constexpr int MARK = 11;
	constexpr int BRANCH = 15;
	const int middle = cell.room.y + cell.room.height / 2;
	// Pen and brush take the text colour, so that the marks follow the status of the row.
	cell.dc.SetPen(cell.dc.GetTextForeground());
	if (!result.children.empty()) {
		// A ring marks an open file, a filled disc a closed one. The circle is 6 wide and MARK
		// leaves a gap before the name.
		if (m_expanded.contains(result.id)) {
			cell.dc.SetBrush(*wxTRANSPARENT_BRUSH);
		} else {
			cell.dc.SetBrush(cell.dc.GetTextForeground());
		}
		cell.dc.DrawCircle(cell.room.x + 3, middle, 3);
		cell.Skip(MARK);
	} else if (result.parent != 0) {
		// Down from the top edge to the middle, then right: a corner that ties the name to the row
		// above.
		cell.dc.DrawLine(cell.room.x + 3, cell.room.y, cell.room.x + 3, middle);
		cell.dc.DrawLine(cell.room.x + 3, middle, cell.room.x + MARK, middle);
		cell.Skip(BRANCH);
	}
	cell.DrawName(result.name);
}

wxString CSearchListCtrl::GetBranchState(RowId row) const
{
	const CSearchFile* result = FindResult(row);
	if (result == nullptr || result->children.empty()) {
		// Also for the names below a file, as they have no children: they can't be opened.
		return {};
	}
	return m_expanded.contains(result->id) ? _("expanded") : _("collapsed");
}

void CSearchListCtrl::FillMenu(wxMenu& menu)
{
	const std::size_t selected = GetSelectedItems().size();
	if (selected == 0) {
		return;
	}
	menu.Append(IDM_RESULT_DOWNLOAD, _("Download"));
	// With a single category there is nothing to choose, so the entry is greyed out.
	menu.Append(IDM_RESULT_CATEGORIES, _("Download in category"),
	        MakeCategoryMenu(m_mirror.preferences, IDM_RESULT_CATEGORY, _("Main")))
	    ->Enable(m_mirror.preferences.GetCatCount() > 1);
	menu.AppendSeparator();
	if (!CPreferences::StatsServerName.empty()) {
		// The server's name comes from the settings; an "&" in it would otherwise be taken for the
		// mark of a shortcut key.
		menu.Append(IDM_RESULT_STATS,
		    CFormat(_("Get %s for this file")) % wxControl::EscapeMnemonics(CPreferences::StatsServerName));
		menu.AppendSeparator();
	}
	menu.Append(IDM_RESULT_RELATED, _("Search related files (eD2k, local server)"));
	menu.AppendSeparator();
	menu.Append(IDM_RESULT_COPY_LINK, _("Copy eD2k link to clipboard"))->Enable(selected == 1);
}

void CSearchListCtrl::BindCommands()
{
	BindForOne(IDM_RESULT_STATS,
	    [](const CSearchFile& result) { LaunchUrl(CPreferences::StatsServerURL + result.hash.Encode()); });
	BindForOne(IDM_RESULT_RELATED,
	    [this](const CSearchFile& result) { m_commands.searchFor("related::" + result.hash.Encode()); });
	BindForOne(IDM_RESULT_COPY_LINK,
	    [](const CSearchFile& result) { CopyTextToClipboard(CreateED2kLink(result.GetLinked())); });
	// The category is asked for when the command runs, so it is the one set at that moment; the
	// category menu passes its own instead.
	BindCommand(
	    *this, wxEVT_MENU, IDM_RESULT_DOWNLOAD, [this] { DownloadSelected(m_commands.getCategory()); });
	BindCategoryMenu(*this, m_mirror.preferences, IDM_RESULT_CATEGORY,
	    [this](unsigned category) { DownloadSelected(category); });
	Bind(wxEVT_LISTBOX_DCLICK, [this](wxCommandEvent&) { OnActivated(); });
	Bind(wxEVT_CHAR, &CSearchListCtrl::OnCharKey, this);
}

void CSearchListCtrl::OnActivated()
{
	const CSearchFile* result = FindResult(GetRows().GetCurrent());
	// A file with several names opens or closes here instead of being downloaded. Otherwise the
	// whole selection is downloaded, not only the current row.
	if (result == nullptr || result->children.empty()) {
		DownloadSelected(m_commands.getCategory());
		return;
	}
	ShowNames(*result, !m_expanded.contains(result->id));
}

/// As in trees.
void CSearchListCtrl::OnCharKey(wxKeyEvent& event)
{
	const int key = event.GetKeyCode();
	const CSearchFile* result = FindResult(GetRows().GetCurrent());
	if (result == nullptr || (key != WXK_LEFT && key != WXK_RIGHT)) {
		event.Skip();
		return;
	}
	const bool isOpening = key == WXK_RIGHT;
	// Only when the key changes something: Right on a closed file opens it, Left on an open one
	// closes it. Left on a name goes to its file, and whatever is left over is passed on to the
	// usual handling.
	if (!result->children.empty() && m_expanded.contains(result->id) != isOpening) {
		ShowNames(*result, isOpening);
	} else if (!isOpening && result->parent != 0) {
		SelectItems({result->parent});
	} else {
		event.Skip();
	}
}

void CSearchListCtrl::ShowNames(const CSearchFile& result, bool isShown)
{
	if (isShown) {
		m_expanded.insert(result.id);
	} else {
		m_expanded.erase(result.id);
	}
	// m_expanded must be changed first, as IsShown reads it when the rows are updated.
	// UpdateResults adds the children, whose rows come or go with this.
	UpdateResults({result.id});
	ShowBranch(isShown ? result.children.size() : 0);
}

void CSearchListCtrl::DownloadSelected(unsigned category)
{
	std::set<CMD4Hash> files; // one may be selected under several names
	for (const RowId row : GetSelectedItems()) {
		const CSearchFile* result = FindResult(row);
		// The insertion fails for a hash that is already there. A file selected together with two
		// of its names is thus added once, from the first of these rows.
		if (result != nullptr && files.insert(result->hash).second) {
			m_mirror.downloadqueue.AddSearchResult(m_search, *result, category);
		}
	}
}
