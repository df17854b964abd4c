/*
 * Turns the state of Kad and its statistics into rows of label and value, and keeps a list of two
 * columns equal to them. DescribeKad builds the rows anew at each call, and ShowNews writes to the
 * list what differs. A change of the desktop's look empties the list and goes through ShowNews
 * too, which then fills and measures it like a new one.
 */
#include "gui/networks/KadInfo.h"

#include <utility>
#include <vector>

#include <wx/listctrl.h>

#include "data/SizeText.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/networks/NetworkIds.h"
#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/ScreenReader.h"
#include "libs/common/Format.h"

namespace {

using InfoRows = std::vector<std::pair<wxString, wxString>>; ///< what is told, and the value

// Gives one row when Kad isn't running, two when it runs unconnected, and nine when it is
// connected. ShowNews relies on these counts being different: it never rewrites a label, so an
// equal count must mean equal labels.
InfoRows DescribeKad(const ConnectionState& state, const StatisticsValues& values)
{
	if (!state.isKadRunning) {
		return {{_("Kademlia Status:"), _("Not running")}};
	}
	InfoRows rows{{_("Kademlia Status:"), _("Running")},
	    {_("Status:"), state.isKadConnected ? _("Connected") : _("Disconnected")}};
	if (state.isKadConnected) {
		const auto count = [](uint64_t value) -> wxString { return CFormat("%d") % value; };
		rows.insert(rows.end(),
		    {{_("Connection State:"), _("OK")}, {_("Indexed sources:"), count(values.kadIndexedSources)},
		        {_("Indexed keywords:"), count(values.kadIndexedKeywords)},
		        {_("Indexed notes:"), count(values.kadIndexedNotes)},
		        {_("Indexed load:"), count(values.kadIndexedLoad)},
		        {_("Average Users:"), FormatShortNumber(values.kadUsers)},
		        {_("Average Files:"), FormatShortNumber(values.kadFiles)}});
	}
	return rows;
}

} // namespace

// The list itself would keep a notebook tall.
CKadInfo::CKadInfo(wxWindow* parent, const CMirror& mirror) : wxPanel(parent), m_mirror(mirror)
{
	layout::FillPart(this)({layout::Own([this](wxWindow* window) {
		m_list = new wxListCtrl(
		    window, IDW_KAD_INFO, wxDefaultPosition, wxDefaultSize, wxLC_REPORT | wxLC_NO_HEADER);
		m_list->AppendColumn("");
		m_list->AppendColumn("");
		return m_list;
	}).Grow()});
	SpeakRows(*m_list);
	AdaptToDesktop(*m_list, [this] {
		m_list->DeleteAllItems(); // or the toolkit wouldn't measure them again
		ShowNews();
	});
}

void CKadInfo::ShowNews()
{
	const InfoRows rows = DescribeKad(m_mirror.serverconnect.GetState(), m_mirror.statistics.GetValues());
	const long count = m_list->GetItemCount();
	if (count != static_cast<long>(rows.size())) {
		m_list->DeleteAllItems();
	}
	long row = 0;
	for (const auto& [label, value] : rows) {
		if (row >= m_list->GetItemCount()) {
			m_list->InsertItem(row, label);
		}
		if (m_list->GetItemText(row, 1) != value) {
			m_list->SetItem(row, 1, value);
		}
		++row;
	}
	// This is still the count from before, so the widths are measured only when the number of rows
	// has changed.
	if (count != row) {
		m_list->SetColumnWidth(0, wxLIST_AUTOSIZE);
		m_list->SetColumnWidth(1, wxLIST_AUTOSIZE);
	}
}
