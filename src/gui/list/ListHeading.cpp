#include "gui/list/ListHeading.h"

#include <algorithm>

#include "gui/widgets/Pictures.h"

namespace {

constexpr int LEAST_WIDTH = 7; // else nobody finds the column again
constexpr int MARGINS = 4;     // above and below a title, together

/// Stands beside the toolkit's arrow when a column is sorted by its second order: two arrows.
wxBitmapBundle GetSecondArrow(bool isDescending)
{
	return DrawPicture(std::string("<svg viewBox='0 0 9 9'><path fill='#808588' d='") +
	                       (isDescending ? "M0 2h9L4.5 7z" : "M0 7h9L4.5 2z") + "'/></svg>",
	    9);
}

} // namespace

CListHeading::CListHeading(wxWindow* parent, const std::vector<wxString>& titles)
    : wxHeaderCtrl(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, 0)
{
	for (const wxString& title : titles) {
		m_columns.emplace_back(title, 0, wxALIGN_NOT, wxCOL_RESIZABLE | wxCOL_SORTABLE);
		m_columns.back().SetMinWidth(LEAST_WIDTH);
	}
	SetColumnCount(static_cast<unsigned>(m_columns.size()));
}

void CListHeading::SetWidthOf(std::size_t column, int width)
{
	m_columns[column].SetHidden(width <= 0);
	m_columns[column].SetWidth(std::max(0, width));
	Refresh(); // UpdateColumn complains about columns beyond the window
}

void CListHeading::ShowOrder(const std::vector<SortKey>& order)
{
	for (wxHeaderColumnSimple& column : m_columns) {
		column.UnsetAsSortKey();
		column.SetBitmap(wxBitmapBundle());
	}
	if (!order.empty()) {
		const SortKey& key = order.front();
		m_columns[key.column].SetSortOrder(!key.isDescending);
		m_columns[key.column].SetBitmap(key.isSecond ? GetSecondArrow(key.isDescending) : wxBitmapBundle());
	}
	Refresh();
}

const wxHeaderColumn& CListHeading::GetColumn(unsigned int column) const
{
	return m_columns[column];
}

/// The toolkit keeps to the height that the first font needed.
wxSize CListHeading::DoGetBestSize() const
{
	wxSize size = wxHeaderCtrl::DoGetBestSize();
	size.IncTo(wxSize(0, GetCharHeight() + MARGINS));
	return size;
}
