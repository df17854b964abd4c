/*
 * Lays out the page with the downloads above and the sources of the selected ones below, and keeps
 * both current. The category tabs decide which downloads are listed, and the selection among these
 * decides whose sources appear. Changes in the mirror arrive in ShowChanges, which passes them on
 * to the tabs and lists. The counts are read from the rows of the lists, so they have to be shown
 * after the lists have been updated.
 */
#include "gui/transfers/TransferWnd.h"

#include <wx/bmpbuttn.h>
#include <wx/splitter.h>

#include "gui/clients/SourceListCtrl.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/WindowSettings.h"
#include "gui/transfers/CategoryTabs.h"
#include "gui/transfers/DownloadListCtrl.h"
#include "gui/transfers/TransferIds.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/FoldingPane.h"
#include "gui/widgets/Pictures.h"
#include "gui/widgets/VarkNotebook.h"
#include "libs/common/Format.h"

CTransferWnd::CTransferWnd(wxWindow* parent, CMirror& mirror) : CLazyPage(parent, mirror)
{
	using namespace layout;
	const auto makeTabs = [](wxWindow* pane) { return new CVarkNotebook(pane, IDW_CATEGORY_NOTEBOOK); };
	const auto makeList = [this](wxWindow* pane) {
		return m_downloadList = new CDownloadListCtrl(pane, IDW_DOWNLOAD_LIST, m_mirror);
	};
	const auto makeSources = [this](wxWindow* pane) {
		return m_sourceList = new CSourceListCtrl(pane, IDW_SOURCES_LIST, m_mirror);
	};
	// Runs the makers above, which set m_downloadList and m_sourceList; the code below relies on
	// both.
	FillPart(this)({
	    Split(IDW_TRANSFER_SPLITTER,
	        Lines({
	            Side({Picture(GetPicture("down")),
	                Text(_("Downloads"), IDW_DOWNLOADS_LABEL).Named("downloadsLabel"),
	                Button(IDW_CLEAR_COMPLETED, GetPicture("check", 18)).Tip(_("Clears completed downloads")),
	                Own(makeTabs).Widen()}),
	            Own(makeList).Named("downloadList").Grow(),
	        }),
	        Lines({
	            Side({Button(IDW_TOGGLE_CLIENT_LIST, GetPicture("down"))
	                      .Tip(_("Shows or hides the list below")),
	                Text(_("File sources:")), Value(IDW_CLIENTCOUNT, "0")}),
	            Own(makeSources).Named("sourcelistctrl").Spoken(_("File sources")).Grow(),
	        }))
	        .Named("splitterWnd"),
	});
	// The callback uses m_tabs, which is set only once the object has been made. It must not run
	// during that construction, so the first filling is done at the end of this constructor.
	m_tabs = std::make_unique<CCategoryTabs>(
	    *static_cast<CVarkNotebook*>(FindWindow(IDW_CATEGORY_NOTEBOOK)), mirror, [this] {
		    m_downloadList->ChangeCategory(m_tabs->GetCategory());
		    m_downloadList->GoToBeginning();
		    ShowFilesCount();
	    });
	FindWindow(IDW_CATEGORY_NOTEBOOK)->Bind(wxEVT_LEFT_UP, [this](wxMouseEvent& event) {
		// Lets the notebook handle the click, too; otherwise the event would end here.
		event.Skip();
		m_downloadList->SetFocus(); // whoever has clicked on a category means its downloads next
	});
	m_sourcesPane =
	    std::make_unique<CFoldingPane>(*static_cast<wxSplitterWindow*>(FindWindow(IDW_TRANSFER_SPLITTER)),
	        *static_cast<wxBitmapButton*>(FindWindow(IDW_TOGGLE_CLIENT_LIST)),
	        WindowSettings::TransferSplitter, WindowSettings::ShowSources);
	BindCommand(*this, wxEVT_BUTTON, IDW_CLEAR_COMPLETED, [this] { m_downloadList->ClearCompleted(); });
	// Each new selection replaces the sources shown below, and their count with them.
	BindCommand(*this, wxEVT_LISTBOX, IDW_DOWNLOAD_LIST, [this] {
		m_sourceList->ShowSources(m_downloadList->GetSelectedItems());
		ShowSourcesCount();
	});
	// Fills the list before any tab has been clicked.
	m_downloadList->ChangeCategory(0);
	ShowFilesCount();
}

// Defined here, where the tabs and the folding pane are complete types, as deleting them through
// their smart pointers requires.
CTransferWnd::~CTransferWnd() = default;

unsigned CTransferWnd::GetCategory() const
{
	return m_tabs->FindCategory();
}

void CTransferWnd::ShowChanges(const MirrorChanges& changes)
{
	// The sources are updated with each change, before the branches below, one of which returns
	// early.
	m_sourceList->UpdateSources(changes);
	ShowSourcesCount();
	// These changes go before those of files. The tabs are updated first, because the category
	// handed to the list is read from them.
	if (changes.categories || changes.settings) {
		m_tabs->UpdateTabs();
		m_downloadList->ChangeCategory(m_tabs->GetCategory());
	} else if (!changes.files.empty()) {
		m_tabs->UpdateCatTabTitles();
		m_downloadList->UpdateDownloads(changes.files);
	} else {
		// Nothing has touched the downloads, so their count still holds.
		return;
	}
	ShowFilesCount();
}

void CTransferWnd::ShowFilesCount()
{
	// Counts the rows of the list, thus the downloads it shows at present.
	layout::ShowText(
	    *this, IDW_DOWNLOADS_LABEL, CFormat(_("Downloads (%i)")) % m_downloadList->GetRows().GetCount());
	FindWindow(IDW_CLEAR_COMPLETED)->Enable(!m_downloadList->GetCompletedDownloads().empty());
}

void CTransferWnd::ShowSourcesCount()
{
	layout::ShowText(*this, IDW_CLIENTCOUNT, CFormat("%i") % m_sourceList->GetRows().GetCount());
}
