/*
 * Lists the downloads of one category and turns menu commands, keys and clicks into commands for
 * the download queue. Rows are ids, and the download behind one is looked up in the mirror when
 * needed; the lookup gives null once it is gone. ChangeCategory hands over the ids of all
 * downloads and UpdateDownloads just the touched ones, while IsShown decides by category and
 * filter which of them belong here. m_unnumbered remembers downloads without a part number, so
 * that the list can be sorted again when they get one.
 */
#include "gui/transfers/DownloadListCtrl.h"

#include <algorithm>
#include <iterator>

#include <wx/menu.h>
#include <wx/msgdlg.h>

#include "gui/clients/CategoryMenu.h"
#include "gui/clients/Clipboard.h"
#include "gui/clients/CommentDialogLst.h"
#include "gui/clients/RenameFile.h"
#include "gui/mirror/Mirror.h"
#include "gui/transfers/DownloadColumns.h"
#include "gui/transfers/DownloadMenu.h"
#include "gui/transfers/FileDetailDialog.h"
#include "gui/transfers/Player.h"
#include "gui/transfers/TransferIds.h"
#include "gui/widgets/BindCommand.h"
#include "libs/common/Format.h"

// The lookup captures the parameter mirror and not this, because the base class is constructed
// before m_mirror is set.
CDownloadListCtrl::CDownloadListCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror)
    : CObjectList(parent, id, "Download", GetDownloadColumns(),
          [&mirror](RowId row) { return mirror.knownfiles.FindDownload(row); }),
      m_mirror(mirror), m_emptyText(*this, mirror, _("No downloads here. The page \"Searches\" finds files."))
{
	// These are the letters from GetDownloadColumns. The part number, "a", has no place in the
	// older layout.
	TakeOlderLayout("N,Z,T,C,S,P,u,p,s,r,c,R");
	BindCommands();
}

void CDownloadListCtrl::ChangeCategory(unsigned category)
{
	// Has to be set before SetItems, as IsShown reads it to choose the rows.
	m_category = category;
	std::vector<RowId> downloads;
	for (const CPartFile& file : m_mirror.knownfiles.GetDownloads()) {
		downloads.push_back(file.id);
	}
	SetItems(downloads);
	NoteUnnumbered(downloads);
}

void CDownloadListCtrl::UpdateDownloads(const std::vector<uint64_t>& touched)
{
	UpdateItems(touched);
	// Comes before the check below, so that a download that is still without a number is on record
	// when a later update brings it.
	NoteUnnumbered(touched);
	// They find their places now, also in a list that isn't sorted all the time.
	if (!IsMenuOpen() && std::erase_if(m_unnumbered, [this](RowId row) { return !IsUnnumbered(row); }) > 0) {
		// One sort serves the whole batch. While a menu is open the condition stops before
		// erase_if, so the ids stay noted and a later update does the sorting.
		SortList();
	}
}

// Also false for a download that is gone, so that UpdateDownloads drops its id instead of keeping
// it for good.
bool CDownloadListCtrl::IsUnnumbered(RowId row) const
{
	const CPartFile* file = m_mirror.knownfiles.FindDownload(row);
	return file != nullptr && file->partMetNumber == 0;
}

void CDownloadListCtrl::NoteUnnumbered(const std::vector<uint64_t>& downloads)
{
	// The target is a set, so an id noted twice is there once.
	std::ranges::copy_if(downloads, std::inserter(m_unnumbered, m_unnumbered.end()),
	    [this](RowId row) { return IsUnnumbered(row); });
}

bool CDownloadListCtrl::IsShown(const CPartFile& file) const
{
	return file.IsShownInCategory(m_category, CPreferences::AllcatType);
}

wxColour CDownloadListCtrl::GetTextColour(const CPartFile& file) const
{
	// Category 0 gives an invalid colour, which means that the row has none of its own.
	return file.category == 0 ? wxColour() : wxColour(m_mirror.preferences.GetCatColor(file.category));
}

bool CDownloadListCtrl::IsSortedLive() const
{
	return CPreferences::AutoSortDownloads;
}

wxString CDownloadListCtrl::GetTTSText(RowId row) const
{
	const CPartFile* file = m_mirror.knownfiles.FindDownload(row);
	return file == nullptr ? wxString() : file->name;
}

void CDownloadListCtrl::FillMenu(wxMenu& menu)
{
	// Without a download to act on, the menu stays empty.
	if (const CPartFile* file = FindMenuObject()) {
		std::vector<const CPartFile*> selected;
		ForEachSelected([&](const CPartFile& one) { selected.push_back(&one); });
		FillDownloadMenu(menu, *file, selected, m_mirror.preferences, !GetCompletedDownloads().empty());
	}
}

void CDownloadListCtrl::BindCommands()
{
	CDownQueueRem& queue = m_mirror.downloadqueue;
	for (const auto& [id, opcode] : std::initializer_list<std::pair<int, ECOpCode>>{
	         {IDM_STOP, EC_OP_PARTFILE_STOP},
	         {IDM_PAUSE, EC_OP_PARTFILE_PAUSE},
	         {IDM_RESUME, EC_OP_PARTFILE_RESUME},
	         {IDM_SWAP_A4AF_TO_THIS, EC_OP_PARTFILE_SWAP_A4AF_HERE},
	         {IDM_SWAP_A4AF_TO_OTHERS, EC_OP_PARTFILE_SWAP_A4AF_AWAY},
	     }) {
		// The handler is called long after the loop has ended, so it takes a copy of the opcode.
		// The queue may be a reference, because it is part of the mirror and not a local object.
		BindForEach(
		    id, [&queue, command = opcode](const CPartFile& file) { queue.SendFileCommand(file, command); });
	}
	for (const auto& [id, priority] : std::initializer_list<std::pair<int, FilePriority>>{
	         {IDM_PRIO_LOW, PRIORITY_LOW},
	         {IDM_PRIO_NORMAL, PRIORITY_NORMAL},
	         {IDM_PRIO_HIGH, PRIORITY_HIGH},
	         {IDM_PRIO_AUTO, PRIORITY_AUTO},
	     }) {
		BindForEach(
		    id, [&queue, wanted = priority](const CPartFile& file) { queue.SetFilePrio(file, wanted); });
	}
	BindCommand(*this, wxEVT_MENU, IDM_SWAP_A4AF_TO_THIS_AUTO, [this] { OnSwapAutomatically(); });
	BindCommand(*this, wxEVT_MENU, IDM_CANCEL, [this] { OnDeleteDownloads(); });
	BindCommand(*this, wxEVT_MENU, IDM_CLEAR_COMPLETED, [this] { ClearCompleted(); });
	BindCommand(*this, wxEVT_MENU, IDM_COPY_MAGNET_LINK, [this] { OnCopyLinks(true); });
	BindCommand(*this, wxEVT_MENU, IDM_COPY_ED2K_LINK, [this] { OnCopyLinks(false); });
	BindCommand(*this, wxEVT_MENU, IDM_COPY_FEEDBACK,
	    [this] { CopyFeedbackToClipboard(DescribeSelected(&CPartFile::GetInfoSummary)); });
	// Passes the id and not the file, since the mirror may change while the dialog is open.
	BindForOne(IDM_FILE_DETAILS, [this](const CPartFile& file) { ShowFileDetails(file.id); });
	BindForOne(IDM_SHOW_COMMENTS,
	    [this](const CPartFile& file) { CCommentDialogLst(this, m_mirror, file.id).ShowModal(); });
	BindForOne(IDM_PREVIEW, [this](const CPartFile& file) { StartPlayer(*this, m_mirror, file.id); });
	BindCategoryMenu(*this, m_mirror.preferences, IDM_ASSIGN_CATEGORY,
	    [this](unsigned category) { OnAssignCategory(category); });
	BindKeys(*this, {WXK_DELETE, WXK_NUMPAD_DELETE}, [this] { OnDeleteDownloads(); });
	BindKeys(*this, {WXK_F2}, [this] { OnRename(); });
	Bind(wxEVT_LISTBOX_DCLICK, [this](wxCommandEvent&) { OnActivated(); });
	Bind(wxEVT_MIDDLE_DOWN, [this](wxMouseEvent&) { ShowFileDetails(GetRows().GetCurrent()); });
}

/// The daemon only turns it round, so those that are already as the user wants them are left out.
void CDownloadListCtrl::OnSwapAutomatically()
{
	const CPartFile* const clicked = FindMenuObject();
	if (clicked == nullptr) {
		return;
	}
	// The state of the clicked one is taken once and decides for the whole selection. If it is off
	// and the selection is off, on, off, the first and the third are toggled, and the command is
	// sent for these two only.
	ForEachSelected([this, before = clicked->isA4AFAuto](const CPartFile& file) {
		if (file.isA4AFAuto == before) {
			m_mirror.downloadqueue.SendFileCommand(file, EC_OP_PARTFILE_TOGGLE_A4AF_AUTO);
		}
	});
}

void CDownloadListCtrl::OnActivated()
{
	const CPartFile* file = m_mirror.knownfiles.FindDownload(GetRows().GetCurrent());
	// Only a completed download starts the player here; a double click on one that is still a part
	// file does nothing.
	if (file != nullptr && !file->IsPartFile() && file->IsPreviewable()) {
		StartPlayer(*this, m_mirror, file->id);
	}
}

void CDownloadListCtrl::OnDeleteDownloads()
{
	std::vector<RowId> wanted;
	ForEachSelected([&](const CPartFile& file) {
		if (file.IsCancellable()) {
			wanted.push_back(file.id);
		}
	});
	// An empty list returns before the message box is made, so nobody is asked about nothing.
	if (wanted.empty() ||
	    wxMessageBox(wanted.size() == 1 ? _("Are you sure that you wish to delete the selected file?")
	                                    : _("Are you sure that you wish to delete the selected files?"),
	        _("Cancel"), wxYES_NO | wxICON_QUESTION, this) != wxYES) {
		return;
	}
	for (const RowId row : wanted) {
		// Looked up again, because a download may have gone while the question was open.
		if (const CPartFile* file = m_mirror.knownfiles.FindDownload(row)) {
			m_mirror.downloadqueue.SendFileCommand(*file, EC_OP_PARTFILE_DELETE);
		}
	}
}

void CDownloadListCtrl::OnRename()
{
	// A completed download can't be renamed from here, so the key does nothing on it.
	if (const CPartFile* file = FindMenuObject(); file != nullptr && file->IsPartFile()) {
		AskForNewName(this, m_mirror, *file);
	}
}

void CDownloadListCtrl::OnAssignCategory(unsigned category)
{
	ForEachSelected([&](const CPartFile& file) { m_mirror.downloadqueue.SetCatForFile(file, category); });
}

std::vector<uint64_t> CDownloadListCtrl::GetCompletedDownloads() const
{
	std::vector<uint64_t> completed;
	// Goes through the rows of the list, not the whole mirror. ClearCompleted therefore leaves
	// alone the completed downloads that the category or the filter hides.
	for (const RowId row : GetRows().GetRows()) {
		const CPartFile* file = m_mirror.knownfiles.FindDownload(row);
		if (file != nullptr && !file->IsPartFile()) {
			completed.push_back(row);
		}
	}
	return completed;
}

void CDownloadListCtrl::ClearCompleted()
{
	m_mirror.downloadqueue.ClearCompletedDownloads(GetCompletedDownloads());
}

void CDownloadListCtrl::OnCopyLinks(bool isMagnet) const
{
	CopyTextToClipboard(DescribeSelected([&](const CPartFile& file) {
		return isMagnet ? CreateMagnetLink(file.GetLinked()) : CreateED2kLink(file.GetLinked());
	}));
}

void CDownloadListCtrl::ShowFileDetails(RowId download)
{
	// The dialog gets the ids of the rows besides the one asked for, and no pointers, because
	// downloads may come and go while it is open.
	CFileDetailDialog(this, m_mirror, GetRows().GetRows(), download).ShowModal();
}
