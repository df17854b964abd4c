/*
 * Lays out the page of shared files: their list above, and below it the peers with figures about
 * the selection. A new selection updates both the figures and the peers, a click on the radio box
 * only the peers, and news from the mirror the lists and, if files changed, the figures. The
 * controls are found by their ids, so MakeControls must run before everything else. Whenever a
 * figure changes its text or the page its size, MakeRoom decides anew which figures fit.
 */
#include "gui/shared/SharedFilesWnd.h"

#include <algorithm>

#include <wx/bmpbuttn.h>
#include <wx/gauge.h>
#include <wx/radiobox.h>
#include <wx/splitter.h>

#include "data/SizeText.h"
#include "gui/clients/SourceListCtrl.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/WindowSettings.h"
#include "gui/shared/SharedFilesCtrl.h"
#include "gui/shared/SharedIds.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/FoldingPane.h"
#include "gui/widgets/Pictures.h"
#include "libs/common/Format.h"

CSharedFilesWnd::CSharedFilesWnd(wxWindow* parent, CMirror& mirror) : CLazyPage(parent, mirror)
{
	MakeControls();
	auto& choice = *static_cast<wxRadioBox*>(FindWindow(IDW_SHOW_CLIENTS_FOR));
	// The stored mode may be out of range. With three choices 0 to 2 are taken; at -1 or 3 the box
	// keeps its first choice.
	if (WindowSettings::PeersShowMode >= 0 &&
	    WindowSettings::PeersShowMode < static_cast<int>(choice.GetCount())) {
		choice.SetSelection(WindowSettings::PeersShowMode);
	}
	// Needs the splitter and the button, so it can't be made before the controls.
	m_peersPane =
	    std::make_unique<CFoldingPane>(*static_cast<wxSplitterWindow*>(FindWindow(IDW_SHARED_SPLITTER)),
	        *static_cast<wxBitmapButton*>(FindWindow(IDW_TOGGLE_PEERS)), WindowSettings::SharedSplitter,
	        WindowSettings::ShowPeers);
	BindCommand(*this, wxEVT_LISTBOX, IDW_SHARED_LIST, [this] {
		SelectionUpdated();
		ShowPeers();
	});
	// The box is a child of this page, so the reference stays valid as long as the handler can be
	// called.
	BindCommand(*this, wxEVT_RADIOBOX, IDW_SHOW_CLIENTS_FOR, [this, &choice] {
		WindowSettings::PeersShowMode = choice.GetSelection();
		ShowPeers();
	});
	BindCommand(*this, wxEVT_BUTTON, IDW_RELOAD_SHARED, [this] { m_mirror.sharedfiles.Reload(); });
	AdaptToSize(*this, [this] { MakeRoom(); });
	AdaptToDesktop(*this, [this] { MakeRoom(); });
	m_sharedfilesctrl->SetItems(mirror.knownfiles.GetIds());
	// Setting the choice above sends no event, so the figures and the peers are filled once by
	// hand.
	SelectionUpdated();
	ShowPeers();
}

// Defined here, where CFoldingPane is a complete type: the unique_ptr has to delete it, and the
// header only declares its name.
CSharedFilesWnd::~CSharedFilesWnd() = default;

void CSharedFilesWnd::MakeControls()
{
	using namespace layout;
	const auto makeList = [this](wxWindow* parent) {
		// Keeps the pointer for this page and also returns the new window to the layout. The
		// constructor uses both lists right after MakeControls, so they must exist by then.
		return m_sharedfilesctrl = new CSharedFilesCtrl(parent, IDW_SHARED_LIST, m_mirror);
	};
	const auto makePeers = [this](wxWindow* parent) {
		return m_peerslistctrl = new CSharedFilePeersListCtrl(parent, IDW_PEERS_LIST, m_mirror);
	};
	const auto gauge = [](int id) { return Gauge(id).Tip(_("Percent of total files")).Grow(); };
	const auto label = [](const wxString& text, int id = wxID_ANY) {
		return Text(text, id).Tip(
		    _("Statistics and queued clients for selected file(s) : Session / All time"));
	};
	FillWidePart(this)({
	    Split(IDW_SHARED_SPLITTER,
	        Lines({
	            Side({Text(_("Shared files"), IDW_SHARED_LABEL).Named("sharedFilesLabel"), Gap(),
	                Radio(IDW_SHOW_CLIENTS_FOR, _("Show Clients for"),
	                    {_("All files"), _("Selected files"), _("Active uploads only")}, wxRA_SPECIFY_ROWS),
	                Gap(), Text(_("Reload:")),
	                Button(IDW_RELOAD_SHARED, GetPicture("reload:green", 22))
	                    .Tip(_("Reload your shared files"))}),
	            Own(makeList).Named("sharedFilesCt").Grow(),
	        }),
	        Lines({
	            Side({Button(IDW_TOGGLE_PEERS, GetPicture("down")).Tip(_("Shows or hides the list below")),
	                label(_("Session / All time:"), IDW_SHARED_CAPTION), label(_("Requested")),
	                Value(IDW_SHARED_REQUESTS, "N/A"), gauge(IDW_REQUESTS_BAR),
	                label(_("Active Uploads"), IDW_ACCEPTS_LABEL), Value(IDW_SHARED_ACCEPTS, "N/A"),
	                gauge(IDW_ACCEPTS_BAR), label(_("Transferred")), Value(IDW_SHARED_TRANSFERRED, "N/A"),
	                gauge(IDW_TRANSFERRED_BAR)}),
	            Own(makePeers).Named("sharedFilesSrcCt").Spoken(_("Clients")).Grow(),
	        }))
	        .Named("sharedsplitterWnd"),
	});
}

void CSharedFilesWnd::ShowChanges(const MirrorChanges& changes)
{
	// Peers may change while no file does, so their list gets the changes in any case.
	m_peerslistctrl->UpdateSources(changes);
	if (!changes.files.empty()) {
		m_sharedfilesctrl->UpdateItems(changes.files);
		// The counters of a selected file may be among the changes.
		SelectionUpdated();
	}
}

void CSharedFilesWnd::ShowPeers()
{
	// The numbers are the positions in the radio box of MakeControls: 0 for all files, 1 for the
	// selected and 2 for active uploads. They are also what PeersShowMode stores, so another order
	// there would change the meaning of stored settings.
	switch (static_cast<wxRadioBox*>(FindWindow(IDW_SHOW_CLIENTS_FOR))->GetSelection()) {
	case 1:
		m_peerslistctrl->SetEmptyText(_("People who want the selected files appear here."));
		m_peerslistctrl->ShowSources(m_sharedfilesctrl->GetSelectedItems());
		break;
	case 2:
		m_peerslistctrl->SetEmptyText(_("People who are getting your files appear here."));
		// This constant, like ALL_FILES below, stands where ids of files are expected and selects
		// a whole group of peers.
		m_peerslistctrl->ShowSources({CSharedFilePeersListCtrl::ACTIVE_UPLOADS});
		break;
	default:
		m_peerslistctrl->SetEmptyText(_("People who want your files appear here."));
		m_peerslistctrl->ShowSources({CSharedFilePeersListCtrl::ALL_FILES});
	}
}

/// How much of what peers wanted is about the selected files.
void CSharedFilesWnd::SelectionUpdated()
{
	layout::ShowText(
	    *this, IDW_SHARED_LABEL, CFormat(_("Shared Files (%i)")) % m_sharedfilesctrl->GetRows().GetCount());
	CKnownFilesRem::Totals now;
	CKnownFilesRem::Totals ever;
	const std::vector<RowId> selected = m_sharedfilesctrl->GetSelectedItems();
	for (const RowId row : selected) {
		// A selected file may have left the mirror already; it then adds nothing to the sums.
		if (const CKnownFile* file = m_mirror.knownfiles.Find(row)) {
			now.requests += file->requests;
			now.accepts += file->accepts;
			now.uploaded += file->uploaded;
			ever.requests += file->allTimeRequests;
			ever.accepts += file->allTimeAccepts;
			ever.uploaded += file->allTimeUploaded;
		}
	}
	// Without a selection the texts show dashes, and the totals are zero, which empties the bars.
	const auto textOf = [&](const wxString& text) { return selected.empty() ? wxString("- / -") : text; };
	const CKnownFilesRem::Totals totals =
	    selected.empty() ? CKnownFilesRem::Totals() : m_mirror.knownfiles.GetTotals();
	// The bars compare this session only; the all-time sums appear just in the texts.
	bool isNew = ShowShare(IDW_REQUESTS_BAR, IDW_SHARED_REQUESTS, now.requests, totals.requests,
	    textOf(CFormat("%d / %d") % now.requests % ever.requests));
	// Unlike ||, the operator |= evaluates its right side even when isNew is already true, so all
	// three figures are shown.
	isNew |= ShowShare(IDW_ACCEPTS_BAR, IDW_SHARED_ACCEPTS, now.accepts, totals.accepts,
	    textOf(CFormat("%d / %d") % now.accepts % ever.accepts));
	isNew |= ShowShare(IDW_TRANSFERRED_BAR, IDW_SHARED_TRANSFERRED, now.uploaded, totals.uploaded,
	    textOf(FormatByteCount(now.uploaded) + " / " + FormatByteCount(ever.uploaded)));
	if (isNew) {
		MakeRoom();
	}
}

bool CSharedFilesWnd::ShowShare(int barId, int textId, uint64_t now, uint64_t total, const wxString& text)
{
	// Nothing may have been requested yet, and the division must not run with a total of zero.
	const double share = total == 0 ? 0 : static_cast<double>(now) / static_cast<double>(total);
	// The fraction is cut off: 2 of 3 gives 66. A sum above the total, such as 15 of 12, is held
	// at 100.
	static_cast<wxGauge*>(FindWindow(barId))->SetValue(static_cast<int>(std::min(share, 1.0) * 100));
	return layout::ShowText(*this, textId, text);
}

/// On a small screen the figures matter most, and of these the accepted requests least. With all of them, and
/// what explains them, their row would be wider than the page, and the lists with it.
void CSharedFilesWnd::MakeRoom()
{
	wxWindow& pane = *FindWindow(IDW_TOGGLE_PEERS)->GetParent();
	// The groups are given up in this order.
	const std::vector<std::vector<int>> spare{
	    {IDW_SHARED_CAPTION, IDW_REQUESTS_BAR, IDW_ACCEPTS_BAR, IDW_TRANSFERRED_BAR},
	    {IDW_ACCEPTS_LABEL, IDW_SHARED_ACCEPTS},
	};
	const auto show = [&pane](const std::vector<int>& ids, bool isShown) {
		for (const int id : ids) {
			pane.FindWindow(id)->Show(isShown);
		}
	};
	// Everything is shown first, so that a page that has grown gets back what it had hidden.
	for (const std::vector<int>& ids : spare) {
		show(ids, true);
	}
	for (const std::vector<int>& ids : spare) {
		// Hidden windows don't count in the minimum, so each group is measured after the one
		// before it was settled. On a page 800 wide a row of 950 loses the first group; if 780
		// remain, the second stays.
		show(ids, pane.GetSizer()->CalcMin().x <= GetClientSize().x);
	}
	// The best size may be remembered from before the change, so it is dropped before the sizes
	// are worked out again.
	pane.InvalidateBestSize();
	FitScrolled(*FindWindow(IDW_SHARED_SPLITTER)->GetParent());
	pane.Layout();
}
