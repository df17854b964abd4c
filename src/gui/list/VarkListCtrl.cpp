#include "gui/list/VarkListCtrl.h"

#include <algorithm>

#include <wx/sizer.h>

#include "gui/list/ListBody.h"
#include "gui/list/ListHeading.h"

namespace {

std::vector<wxString> GetTitles(const std::vector<CVarkListCtrl::Column>& columns)
{
	std::vector<wxString> titles;
	for (const auto& column : columns) {
		titles.push_back(column.title);
	}
	return titles;
}

/// Given for the standard font; no column begins narrower than its title.
int FirstWidth(const wxWindow& list, const wxString& title, int given)
{
	return std::max(given * list.GetCharWidth() / 6, list.GetTextExtent(title).x) + list.FromDIP(16);
}

} // namespace

CVarkListCtrl::CVarkListCtrl(wxWindow* parent, wxWindowID id, wxString name, std::vector<Column> columns)
    : wxPanel(parent, id, wxDefaultPosition, wxDefaultSize, wxTAB_TRAVERSAL | wxBORDER_THEME),
      m_name(std::move(name)), m_columns(std::move(columns)),
      m_heading(new CListHeading(this, GetTitles(m_columns))), m_body(new CListBody(*this))
{
	auto* sizer = new wxBoxSizer(wxVERTICAL);
	sizer->Add(m_heading, wxSizerFlags().Expand());
	sizer->Add(m_body, wxSizerFlags(1).Expand());
	SetSizer(sizer);

	for (const Column& column : m_columns) {
		m_layout.widths.push_back(FirstWidth(*this, column.title, column.width));
	}
	ShowLayout();

	const auto resize = [this](wxHeaderCtrlEvent& event) {
		m_layout.widths[static_cast<std::size_t>(event.GetColumn())] = event.GetWidth();
		ShowLayout();
	};
	m_heading->Bind(wxEVT_HEADER_RESIZING, resize);
	m_heading->Bind(wxEVT_HEADER_END_RESIZE, resize);
	m_heading->Bind(wxEVT_HEADER_CLICK, [this](wxHeaderCtrlEvent& event) {
		const auto column = static_cast<std::size_t>(event.GetColumn());
		SetSorting(OrderAfterClick(m_layout.order, column, m_columns[column].hasSecondOrder).front());
	});
}

CVarkListCtrl::~CVarkListCtrl() = default;

void CVarkListCtrl::SelectItems(const std::vector<RowId>& rows)
{
	if (!rows.empty()) {
		m_rows.SetCurrent(rows.front());
		m_body->ScrollTo(rows.front());
	}
	ChangeSelection([&] { return m_rows.Select(rows); });
}

void CVarkListCtrl::SetSorting(const SortKey& key)
{
	m_layout.order = OrderBy(m_layout.order, key);
	ShowLayout();
	SortList();
}

void CVarkListCtrl::SetLayout(const ListLayout& layout)
{
	m_layout = layout;
	ShowLayout();
	SortList();
}

void CVarkListCtrl::SetRows(std::vector<RowId> rows)
{
	ChangeSelection([&] { return m_rows.SetRows(std::move(rows)); });
	m_body->OnRowsChanged();
}

const std::vector<SortKey>& CVarkListCtrl::GetOrder() const
{
	static const std::vector<SortKey> byFirstColumn(1);
	return m_layout.order.empty() ? byFirstColumn : m_layout.order;
}

void CVarkListCtrl::ChangeSelection(const std::function<bool()>& change)
{
	const bool hasChanged = change();
	m_body->Refresh();
	if (hasChanged) {
		SendListEvent(wxEVT_LISTBOX);
	}
}

void CVarkListCtrl::ShowLayout()
{
	for (std::size_t i = 0; i < m_columns.size(); ++i) {
		m_heading->SetWidthOf(i, m_layout.widths[i]);
	}
	m_heading->ShowOrder(m_layout.order);
	m_body->OnRowsChanged();
}

void CVarkListCtrl::SendListEvent(wxEventType type)
{
	wxCommandEvent event(type, GetId());
	event.SetEventObject(this);
	ProcessWindowEvent(event);
}
