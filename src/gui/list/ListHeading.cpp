#include "gui/list/ListHeading.h"

#include <algorithm>

namespace {

constexpr int LEAST_WIDTH = 7; // else nobody finds the column again

} // namespace

CListHeading::CListHeading(wxWindow* parent, const std::vector<wxString>& titles)
    : wxHeaderCtrl(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, 0)
{
	for (const wxString& title : titles) {
		m_columns.emplace_back(title, 0, wxALIGN_NOT, wxCOL_RESIZABLE | wxCOL_SORTABLE);
		m_columns.back().SetMinWidth(FromDIP(LEAST_WIDTH));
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
	}
	if (!order.empty()) {
		m_columns[order.front().column].SetSortOrder(!order.front().isDescending);
	}
	Refresh();
}

const wxHeaderColumn& CListHeading::GetColumn(unsigned int column) const
{
	return m_columns[column];
}
