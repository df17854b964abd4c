/*
 * Shows one download at a time, lets the user rename it and steps through the others of the list.
 * Only ids are kept, and the download is looked up in the mirror for each use, because it can
 * vanish while the dialog is open. Stepping, typing and notifications of the mirror lead to
 * ShowData, which refills the fields. It spares the name field while m_nameEdited is set; the same
 * flag decides whether Rename and Ok have a name to send, so whoever changes the field must keep
 * the flag in step.
 */
#include "gui/transfers/FileDetailDialog.h"

#include <algorithm>

#include <wx/datetime.h>
#include <wx/stockitem.h>
#include <wx/textctrl.h>

#include "data/SizeText.h"
#include "gui/clients/CommentDialogLst.h"
#include "gui/clients/RenameFile.h"
#include "gui/clients/SpeedText.h"
#include "gui/layout/Layout.h"
#include "gui/list/ObjectList.h"
#include "gui/mirror/Mirror.h"
#include "gui/transfers/FileNameCleanup.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/Pictures.h"
#include "gui/widgets/ScreenReader.h"
#include "libs/common/Format.h"
#include "libs/common/StringFunctions.h"

using layout::ShowText;

namespace {

// Remains visible when the first download is already gone as the dialog opens, since ShowData then
// returns before filling anything.
constexpr const char* UNKNOWN_VALUE = "N/A";

std::vector<CListColumn<CPartFile::SourceName>> GetNameColumns()
{
	using N = CPartFile::SourceName;
	return {
	    {_("File Name"), 320, "", [](const N& name) { return name.name; }, By(&N::name)},
	    {_("Sources"), wxString("8888"), "",
	        [](const N& name) { return wxString(CFormat("%i") % name.count); }, By(&N::count)},
	};
}

wxString GetAvailableText(const CPartFile& file)
{
	const unsigned parts = file.GetPartCount();
	// The factor 100.0 makes this a floating-point division: 3 of 8 parts give "3 (37.5%)". A file
	// without parts shows 0 instead of dividing by zero.
	const double percent = parts == 0 ? 0 : file.availablePartCount * 100.0 / parts;
	return CFormat("%i (%.1f%%)") % file.availablePartCount % percent;
}

wxString GetLastSeenText(const CPartFile& file)
{
	// Zero stands for never seen; other values are seconds since 1970, shown in local time.
	return file.lastSeenComplete == 0
	           ? _("Unknown").Lower()
	           : wxDateTime(static_cast<time_t>(file.lastSeenComplete)).Format("%Y-%m-%d %H:%M:%S");
}

} // namespace

CFileDetailDialog::CFileDetailDialog(
    wxWindow* parent, CMirror& mirror, std::vector<uint64_t> downloads, uint64_t first)
    : wxDialog(parent, wxID_ANY, _("File Details"), wxDefaultPosition, wxDefaultSize,
          wxDEFAULT_DIALOG_STYLE | wxRESIZE_BORDER),
      m_mirror(mirror), m_downloads(std::move(downloads)), m_download(first)
{
	// The controls must exist before commands are bound to them and Step(0) fills them. The texts
	// are in place before the sizer measures the smallest size, and the mirror is observed last,
	// so no notification meets a half-built dialog.
	MakeControls();
	BindCommands();
	Step(0);
	GetSizer()->SetSizeHints(this);
	mirror.AddObserver(this);
}

void CFileDetailDialog::MakeControls()
{
	using namespace layout;
	const auto figure = [](const wxString& caption, int id) {
		return Side({Text(caption), Value(id, UNKNOWN_VALUE)});
	};
	const auto makeList = [this](wxWindow* parent) {
		return m_namesList =
		           new CNamesList(parent, IDW_FILE_NAMES_LIST, "", GetNameColumns(), [this](RowId row) {
			           // The list holds only row ids and fetches the names here. The pointer leads
			           // into m_names and is valid until UpdateNameList clears that map.
			           const auto name = m_names.find(row);
			           return name == m_names.end() ? nullptr : &name->second;
		           });
	};
	Fill(this)({
	    Group(_("General"))({
	        {Text(_("Full Name :")), Value(IDW_FILE_FULL_NAME, UNKNOWN_VALUE)},
	        {Text(_("met-File :")), Value(IDW_FILE_MET_NAME, UNKNOWN_VALUE)},
	        {Text(_("Hash :")), Value(IDW_FILE_HASH, UNKNOWN_VALUE)},
	        {Text(_("Filesize :")), Value(IDW_FILE_SIZE, UNKNOWN_VALUE)},
	        {Text(_("Partfilestatus :")), Value(IDW_FILE_STATUS, UNKNOWN_VALUE)},
	        {Text(_("Last seen complete :")), Value(IDW_FILE_LAST_SEEN_COMPLETE, UNKNOWN_VALUE)},
	    }),
	    Group(_("Transfer"))({
	        {figure(_("Found Sources :"), IDW_FILE_FOUND_SOURCES).Grow(),
	            figure(_("Transferring Sources :"), IDW_FILE_TRANSFERRING_SOURCES).Grow()},
	        {figure(_("Filepart-Count :"), IDW_FILE_PART_COUNT).Grow(),
	            figure(_("Available :"), IDW_FILE_AVAILABLE).Grow()},
	        {figure(_("Datarate :"), IDW_FILE_DATARATE).Grow(),
	            figure(_("Download Active Time: "), IDW_FILE_ACTIVE_TIME).Grow()},
	        {figure(_("Transferred :"), IDW_FILE_TRANSFERRED).Grow(),
	            figure(_("Completed Size :"), IDW_FILE_COMPLETED_SIZE).Grow()},
	    }),
	    Group(_("Intelligent Corruption Handling"))({
	        {figure(_("Lost to corruption :"), IDW_FILE_LOST_CORRUPTION).Grow(),
	            figure(_("Gained by compression :"), IDW_FILE_GAINED_COMPRESSION).Grow()},
	        figure(_("Packages saved by I.C.H. :"), IDW_FILE_SAVED_ICH),
	    }),
	    Group(_("File Names"))({
	        Own(makeList).Least(-1, 130).Grow(),
	        Side({Button(IDW_FILE_TAKEOVER, _("Takeover")), Gap(),
	            Button(IDW_FILE_SHOW_COMMENTS, _("Show all comments")), Gap(),
	            Button(IDW_FILE_CLEANUP, _("Cleanup"))}),
	        Field(IDW_FILE_NEW_NAME).Grow(),
	    }),
	    Side({Button(IDW_FILE_NEXT, GetPicture("down")), Button(IDW_FILE_PREVIOUS, GetPicture("up")), Gap(),
	        Button(IDW_FILE_RENAME, _("Rename")), Gap(), Button(IDW_FILE_OK, _("Ok")).Default(),
	        Button(wxID_OK, _("Cancel"))}),
	});
	// These two buttons show only pictures, so a screen reader needs words for them; the toolkit's
	// stock labels are already translated.
	TellScreenReader(*FindWindow(IDW_FILE_NEXT), wxGetStockLabel(wxID_FORWARD, wxSTOCK_NOFLAGS));
	TellScreenReader(*FindWindow(IDW_FILE_PREVIOUS), wxGetStockLabel(wxID_BACKWARD, wxSTOCK_NOFLAGS));
	m_namesList->SetSorting({.column = 1, .isDescending = true});
	// The button labelled Cancel carries wxID_OK, while Ok has an id of its own. Escape would by
	// default look for wxID_CANCEL first, which no button here has.
	SetEscapeId(wxID_OK);
}

void CFileDetailDialog::BindCommands()
{
	BindCommand(*this, wxEVT_BUTTON, IDW_FILE_NEXT, [this] { Step(1); });
	BindCommand(*this, wxEVT_BUTTON, IDW_FILE_PREVIOUS, [this] { Step(-1); });
	BindCommand(*this, wxEVT_BUTTON, IDW_FILE_TAKEOVER, [this] { OnTakeover(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_FILE_CLEANUP, [this] {
		SetNewName(TidyFileName(static_cast<wxTextCtrl*>(FindWindow(IDW_FILE_NEW_NAME))->GetValue()), true);
	});
	// The result doesn't matter here, as the dialog stays open either way.
	BindCommand(*this, wxEVT_BUTTON, IDW_FILE_RENAME, [this] { (void)TakeName(); });
	// A refused name keeps the dialog open, so that the user can correct it.
	BindCommand(*this, wxEVT_BUTTON, IDW_FILE_OK, [this] {
		if (TakeName()) {
			EndDialog(wxID_OK);
		}
	});
	BindCommand(*this, wxEVT_BUTTON, IDW_FILE_SHOW_COMMENTS,
	    [this] { CCommentDialogLst(this, m_mirror, m_download).ShowModal(); });
	// Takeover depends on whether a name is selected, so the buttons are judged anew with each
	// selection.
	BindCommand(*this, wxEVT_LISTBOX, IDW_FILE_NAMES_LIST, [this] {
		if (const CPartFile* file = GetDownload()) {
			AllowRenaming(*file);
		}
	});
	BindCommand(*this, wxEVT_LISTBOX_DCLICK, IDW_FILE_NAMES_LIST, [this] { OnTakeover(); });
	// Reached by the user's typing, but not by SetNewName, whose ChangeValue sends no text event.
	// That keeps names set by the program from counting as edits.
	BindCommand(*this, wxEVT_TEXT, IDW_FILE_NEW_NAME, [this] {
		m_nameEdited = true;
		ShowData();
	});
}

void CFileDetailDialog::ReceiveNotification(
    CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes)
{
	// A download that disappears closes the dialog only if its id is among the changed files, too.
	if (std::ranges::find(changes.files, m_download) == changes.files.end()) {
		return;
	}
	if (GetDownload() != nullptr) {
		ShowData();
	} else {
		EndDialog(wxID_CANCEL);
	}
}

const CPartFile* CFileDetailDialog::GetDownload() const
{
	return m_mirror.knownfiles.FindDownload(m_download);
}

void CFileDetailDialog::ShowData()
{
	const CPartFile* file = GetDownload();
	if (file == nullptr) {
		return;
	}
	ShowText(*this, IDW_FILE_FULL_NAME, file->name);
	ShowText(*this, IDW_FILE_MET_NAME, file->GetPartMetName());
	ShowText(*this, IDW_FILE_HASH, file->hash.Encode());
	ShowText(*this, IDW_FILE_SIZE, CFormat("%u bytes (%s)") % file->size % FormatByteCount(file->size));
	ShowText(*this, IDW_FILE_STATUS, file->GetStatusText());
	ShowText(*this, IDW_FILE_LAST_SEEN_COMPLETE, GetLastSeenText(*file));
	ShowTransfer(*file);
	// Notifications can arrive while the user is typing, and mustn't overwrite the text.
	if (!m_nameEdited) {
		SetNewName(file->name, false);
	}
	AllowRenaming(*file);
	FindWindow(IDW_FILE_SHOW_COMMENTS)->Enable(!file->comments.empty());
	UpdateNameList(*file);
}

void CFileDetailDialog::ShowTransfer(const CPartFile& file)
{
	ShowText(*this, IDW_FILE_FOUND_SOURCES, CFormat("%i") % file.sourceCount);
	ShowText(*this, IDW_FILE_TRANSFERRING_SOURCES, CFormat("%i") % file.transferringSourceCount);
	ShowText(*this, IDW_FILE_PART_COUNT, CFormat("%i") % file.GetPartCount());
	ShowText(*this, IDW_FILE_AVAILABLE, GetAvailableText(file));
	ShowText(*this, IDW_FILE_DATARATE, CFormat(_("%.2f kB/s")) % Kilobytes(file.speed));
	ShowText(*this, IDW_FILE_ACTIVE_TIME, FormatDuration(file.activeTime));
	ShowText(*this, IDW_FILE_TRANSFERRED, FormatByteCount(file.transferred));
	ShowText(*this, IDW_FILE_COMPLETED_SIZE,
	    FormatByteCount(file.completed) + " / (" + (CFormat(_("%.1f%% done")) % file.GetPercentCompleted()) +
	        ")");
	ShowText(*this, IDW_FILE_LOST_CORRUPTION, FormatByteCount(file.lostByCorruption));
	ShowText(*this, IDW_FILE_GAINED_COMPRESSION, FormatByteCount(file.gainedByCompression));
	ShowText(*this, IDW_FILE_SAVED_ICH, FormatShortNumber(file.partsSavedByICH));
}

void CFileDetailDialog::UpdateNameList(const CPartFile& file)
{
	// "Film.avi" from 3 sources and "film.AVI" from 2 become one row with 5, under the key and the
	// spelling that came first in sourceNames.
	std::map<wxString, uint64_t> rows; // by the name without its case
	m_names.clear();
	for (const auto& [key, name] : file.sourceNames) {
		// An existing entry is left alone by emplace, and row points to it, so row->second is the
		// key of the first spelling.
		const auto& [row, isNew] = rows.emplace(name.name.Lower(), key);
		if (isNew) {
			m_names[key] = name;
		} else {
			m_names[row->second].count += name.count;
		}
	}
	std::vector<RowId> ids;
	for (const auto& entry : m_names) {
		ids.push_back(entry.first);
	}
	// Comes after m_names is filled, because the list looks its rows up there.
	m_namesList->SetItems(ids);
}

/// A complete file keeps its name.
void CFileDetailDialog::AllowRenaming(const CPartFile& file)
{
	const bool canRename = file.IsUnfinished();
	FindWindow(IDW_FILE_NEW_NAME)->Enable(canRename);
	FindWindow(IDW_FILE_CLEANUP)->Enable(canRename);
	// Takeover needs a selected name to copy, and Rename an edit to send.
	FindWindow(IDW_FILE_TAKEOVER)->Enable(canRename && m_namesList->GetRows().GetSelectedCount() > 0);
	FindWindow(IDW_FILE_RENAME)->Enable(canRename && m_nameEdited);
}

/// @param by 0 begins anew with the present one
void CFileDetailDialog::Step(int by)
{
	// Signed, so that a step back from index 0 gives -1 instead of a huge number.
	const auto size = static_cast<std::ptrdiff_t>(m_downloads.size());
	std::ptrdiff_t at = std::ranges::find(m_downloads, m_download) - m_downloads.begin();
	// Passes over downloads that have gone, and ends after one round at the latest, even if none
	// is left. With an empty list the loop doesn't run, so there is no division by zero and
	// m_download stays.
	for (std::ptrdiff_t passed = 0; passed < size; ++passed) {
		// Adding the size keeps the sum from being negative: of three downloads, a step back from
		// index 0 gives (0 - 1 + 3) % 3 = 2, the last one.
		at = (at + by + size) % size;
		m_download = m_downloads[static_cast<std::size_t>(at)];
		if (GetDownload() != nullptr || by == 0) {
			break;
		}
	}
	// Must be cleared before ShowData, or the field would keep the text of the previous download.
	// An edit that wasn't applied with Rename is dropped.
	m_nameEdited = false;
	ShowData();
}

void CFileDetailDialog::SetNewName(const wxString& name, bool isEdited)
{
	auto& field = *static_cast<wxTextCtrl*>(FindWindow(IDW_FILE_NEW_NAME));
	// Writing only a different text leaves the cursor where it is when a notification brings the
	// same name again.
	if (const wxString shown = OneLine(name); field.GetValue() != shown) {
		field.ChangeValue(shown);
	}
	m_nameEdited = isEdited;
	if (const CPartFile* file = GetDownload()) {
		AllowRenaming(*file);
	}
}

void CFileDetailDialog::OnTakeover()
{
	const std::vector<RowId> selected = m_namesList->GetSelectedItems();
	// A double click on a name comes here as well, even while the button is greyed out, so the
	// button's state is asked for the permission.
	if (!selected.empty() && FindWindow(IDW_FILE_TAKEOVER)->IsEnabled()) {
		SetNewName(m_names[selected.front()].name, true);
	}
}

bool CFileDetailDialog::TakeName()
{
	const CPartFile* file = GetDownload();
	// Having nothing to rename counts as success, so that Ok can close the dialog.
	if (file == nullptr || !m_nameEdited || !file->IsUnfinished()) {
		return true;
	}
	const wxString name = static_cast<wxTextCtrl*>(FindWindow(IDW_FILE_NEW_NAME))->GetValue();
	// The flag and the text stay as they are after a refusal, ready for another try.
	if (!RenameFile(this, m_mirror, *file, name)) {
		return false;
	}
	// From now on ShowData may fill the field again with the name that the mirror reports.
	m_nameEdited = false;
	AllowRenaming(*file);
	return true;
}
