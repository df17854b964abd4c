/*
 * Shows the comments and ratings known for one download, in a list whose row ids are indexes into
 * m_comments. UpdateList looks the download up by its id, copies the entries that pass the user's
 * filter and gives the list new ids; the list gets at an entry through the lookup that the
 * constructor hands it. This happens once at the start and again on Refresh, so the dialog does
 * not follow changes by itself.
 */
#include "gui/clients/CommentDialogLst.h"

#include <algorithm>
#include <numeric>

#include "data/CodeTexts.h"
#include "gui/layout/Layout.h"
#include "gui/list/ObjectList.h"
#include "gui/mirror/Mirror.h"
#include "gui/widgets/BindCommand.h"
#include "libs/common/Format.h"

namespace {

std::vector<CListColumn<FileRatingEntry>> GetColumns()
{
	using E = FileRatingEntry;
	return {
	    {_("Username"), 130, "", [](const E& e) { return e.userName; }, By(&E::userName)},
	    {_("File Name"), 130, "", [](const E& e) { return e.fileName; }, By(&E::fileName)},
	    {_("Rating"), _("Invalid / Corrupt / Fake"), "", [](const E& e) { return GetRatingText(e.rating); },
	        By(&E::rating)},
	    {_("Comment"), 340, "", [](const E& e) { return e.comment; }, By(&E::comment),
	        [](CListCell& cell, const E& e) { cell.DrawText(e.comment); }},
	};
}

wxString GetCountText(std::size_t count)
{
	const auto number = static_cast<unsigned>(count);
	const wxString text = count == 0
	                          ? _("No comments")
	                          : (CFormat(wxPLURAL("%u comment", "%u comments", number)) % number).GetString();
	return "(" + text + ")";
}

} // namespace

CCommentDialogLst::CCommentDialogLst(wxWindow* parent, const CMirror& mirror, uint64_t download)
    : wxDialog(parent, wxID_ANY, _("File Comments"), wxDefaultPosition, wxDefaultSize,
          wxDEFAULT_DIALOG_STYLE | wxRESIZE_BORDER),
      m_mirror(mirror), m_download(download)
{
	using namespace layout;
	const auto makeList = [this](wxWindow* window) {
		// UpdateList empties m_comments before the list gets its new ids, so an old id can be out
		// of range for a while; it then yields nullptr.
		return m_list = new CCommentList(window, IDW_COMMENTLIST_LIST, "", GetColumns(),
		           [this](RowId row) { return row < m_comments.size() ? &m_comments[row] : nullptr; });
	};
	Fill(this)({
	    Own(makeList).Least(600, 270).Grow(),
	    Side({Value(IDW_COMMENTLIST_COUNT, GetCountText(0)).Grow(),
	        Button(IDW_COMMENTLIST_REFRESH, _("Refresh")),
	        Button(IDW_COMMENTLIST_CLOSE, _("Close")).Default()}),
	});
	SetEscapeId(IDW_COMMENTLIST_CLOSE);
	BindCommand(*this, wxEVT_BUTTON, IDW_COMMENTLIST_REFRESH, [this] { UpdateList(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_COMMENTLIST_CLOSE, [this] { EndDialog(wxID_CLOSE); });
	UpdateList();
	ShowAllColumns();
}

/// The comments themselves stand in the last one.
void CCommentDialogLst::ShowAllColumns()
{
	const std::vector<int>& widths = m_list->GetLayout().widths;
	// With columns of 800 pixels in all and a client width of 600, the dialog grows by 200, but
	// not beyond the display's client width.
	const int missing = std::accumulate(widths.begin(), widths.end(), 0) - m_list->GetClientSize().x;
	if (missing > 0) {
		SetSize(std::min(GetSize().x + missing, wxGetClientDisplayRect().width), wxDefaultCoord);
	}
}

void CCommentDialogLst::UpdateList()
{
	m_comments.clear();
	// A download that has gone leaves the list empty, and the count then says that there are no
	// comments.
	if (const CPartFile* file = m_mirror.knownfiles.FindDownload(m_download)) {
		std::ranges::copy_if(file->comments, std::back_inserter(m_comments),
		    [](const FileRatingEntry& entry) { return !CPreferences::IsCommentFiltered(entry.comment); });
	}
	std::vector<RowId> rows(m_comments.size());
	std::iota(rows.begin(), rows.end(), RowId{0});
	m_list->SetItems(rows);
	layout::ShowText(*this, IDW_COMMENTLIST_COUNT, GetCountText(rows.size()));
}
