/*
 * Shows the folders of the local disk as a tree that is read one level at a time, and turns clicks
 * into changes of m_shared. Bold type and pictures are derived from that set, so MarkBelow has to
 * follow a change. Init and SetSharedDirectories may come in either order, as the latter rebuilds
 * a tree that already has items. For a daemon on another machine the items carry no folder, and
 * the handlers that would ask for one aren't bound. CSharedFoldersSetting carries the set between
 * tree and preferences.
 */
#include "gui/settings/DirectoryTreeCtrl.h"

#include <algorithm>
#include <iterator>

#include <wx/checkbox.h>
#include <wx/msgdlg.h>
#include <wx/stdpaths.h>
#include <wx/utils.h>

#include "app/ProgramPaths.h"
#include "gui/settings/SettingIds.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/Pictures.h"
#include "libs/common/StringFunctions.h"
#include "prefs/Preferences.h"

namespace {

// Positions in the list of images that the constructor fills: orange is 0, red is 1. Both orders
// must agree.
enum FolderImage { FOLDER, FOLDER_WITH_SHARED };

class CItemData : public wxTreeItemData {
public:
	explicit CItemData(CPath folder) : m_path(std::move(folder)) {}

	const CPath m_path;
};

// Only for items made by AddFolder: the hidden root and the items of ListAll have no data. The
// reference is valid as long as the item exists.
const CPath& GetFullPath(const wxTreeCtrl& tree, const wxTreeItemId& item)
{
	return static_cast<const CItemData*>(tree.GetItemData(item))->m_path;
}

/// The daemon shares what lies below them, but never these themselves.
CSharedFolders GetRefused()
{
	return CSharedFolders({CPath(wxGetHomeDir()), CPath(GetConfigDir()), CPreferences::TempDir});
}

} // namespace

CDirectoryTreeCtrl::CDirectoryTreeCtrl(wxWindow* parent, wxWindowID id, bool isLocal)
    : CVarkTreeCtrl(parent, id,
          wxTR_HAS_BUTTONS | wxTR_LINES_AT_ROOT | wxTR_HIDE_ROOT | wxTR_NO_LINES | wxSUNKEN_BORDER,
          "ShareTree"),
      m_isLocal(isLocal), m_root(AddRoot(""))
{
	Images images;
	images.push_back(GetPicture("folder:orange"));
	images.push_back(GetPicture("folder:red"));
	SetImages(images);
	if (isLocal) {
		Bind(wxEVT_TREE_ITEM_EXPANDING, [this](wxTreeEvent& event) { ReadFolders(event.GetItem()); });
		Bind(wxEVT_TREE_ITEM_ACTIVATED, [this](wxTreeEvent& event) { OnItemActivated(event.GetItem()); });
		// And no more, else the dialog would take it for its "OK".
		BindKeys(*this, {WXK_RETURN}, [this] { OnItemActivated(GetSelection()); });
		Bind(wxEVT_TREE_ITEM_MENU, [this](wxTreeEvent& event) { OnItemRightClick(event.GetItem()); });
	}
}

void CDirectoryTreeCtrl::Init()
{
	// An empty tree means that the disk hasn't been read yet; the hidden root doesn't count.
	if (m_isLocal && GetCount() == 0) {
		const wxBusyCursor busy;
		AddFolder(m_root, CPath("/"), "/");
		OpenHome();
	}
}

/// Most files that somebody shares are there.
void CDirectoryTreeCtrl::OpenHome()
{
	const CPath home(wxGetHomeDir());
	const auto findNext = [&](const wxTreeItemId& item) {
		const std::vector<wxTreeItemId> folders = GetChildItems(item);
		const auto next = std::ranges::find_if(
		    folders, [&](const wxTreeItemId& folder) { return home.StartsWith(GetFullPath(*this, folder)); });
		return next == folders.end() ? wxTreeItemId() : *next;
	};
	wxTreeItemId item = m_root;
	// For the home /home/me this opens "/", "/home" and "/home/me", and ends there, as no folder
	// below is a part of the path. Expand must come before the next search, because the children
	// are only read when the item expands.
	for (wxTreeItemId next = findNext(item); next.IsOk(); next = findNext(item)) {
		item = next;
		Expand(item);
	}
	SelectItem(item);
	CallAfter([this] { // it has no size yet
		const wxTreeItemId selected = GetSelection();
		if (const wxTreeItemId last = GetLastChild(selected); last.IsOk()) {
			EnsureVisible(last);
		}
		// Comes second so that the folder itself stays in view if its sub-folders don't all fit.
		EnsureVisible(selected);
	});
}

/// One name of several lines, as an unpacked archive may have it, would make all lines of the tree as high.
void CDirectoryTreeCtrl::AddFolder(const wxTreeItemId& parent, const CPath& folder, const wxString& name)
{
	const wxTreeItemId item = AppendItem(parent, OneLine(name), FOLDER, -1, new CItemData(folder));
	SetItemHasChildren(item, m_isLocal && (HasSubFolder(folder) || m_shared.HasBelow(folder)));
	Mark(item);
}

/// Each time anew: folders come and go. Shared ones that have gone are shown, too, so that they can be
/// unshared.
void CDirectoryTreeCtrl::ReadFolders(const wxTreeItemId& item)
{
	DeleteChildren(item);
	const CPath& parent = GetFullPath(*this, item);
	std::vector<CPath> folders = GetSubFolders(parent);
	// Taken before the copying below, which lets folders grow.
	const CSharedFolders onDisk(folders);
	std::ranges::copy_if(m_shared.GetNextBelow(parent), std::back_inserter(folders),
	    [&](const CPath& shared) { return !onDisk.Contains(shared); });
	for (const CPath& folder : folders) {
		AddFolder(item, folder, folder.GetFullName().GetPrintable());
	}
}

void CDirectoryTreeCtrl::OnItemActivated(const wxTreeItemId& item)
{
	const CPath& folder = GetFullPath(*this, item);
	if (GetRefused().Contains(folder)) {
		wxMessageBox(_("Your home directory itself isn't shared, nor are the folders of Orvex's own files."),
		    _("Info"), wxOK, this);
		return;
	}
	if (m_shared.Contains(folder)) {
		m_shared.Remove(folder);
	} else {
		m_shared.Add(folder);
	}
	// From the root, since the pictures of the folders above change as well.
	MarkBelow(m_root);
}

void CDirectoryTreeCtrl::OnItemRightClick(const wxTreeItemId& item)
{
	const CPath& folder = GetFullPath(*this, item);
	// A refused folder is never in the set itself, so what is shared below it decides. Without
	// this a second right click on the home directory would add everything again instead of
	// removing it.
	if (m_shared.Contains(folder) || (GetRefused().Contains(folder) && m_shared.HasBelow(folder))) {
		m_shared.RemoveTree(folder);
	} else {
		const wxBusyCursor busy;
		const auto* withHidden = dynamic_cast<wxCheckBox*>(GetParent()->FindWindow(IDW_SHARE_HIDDEN));
		// The box is asked, not the preference, so that a tick counts before the dialog is closed
		// with OK.
		m_shared.AddTree(folder, withHidden != nullptr && withHidden->IsChecked());
		LeaveOutRefused();
	}
	MarkBelow(m_root);
}

void CDirectoryTreeCtrl::SetSharedDirectories(CSharedFolders folders)
{
	m_shared = std::move(folders);
	if (!m_isLocal) {
		ListAll();
		return;
	}
	LeaveOutRefused();
	if (GetCount() > 0) { // folders may have come since the dialog was last open
		DeleteChildren(m_root);
		Init();
	}
}

void CDirectoryTreeCtrl::LeaveOutRefused()
{
	for (const CPath& folder : GetRefused().Get()) {
		m_shared.Remove(folder);
	}
}

void CDirectoryTreeCtrl::ListAll()
{
	DeleteChildren(m_root);
	for (const CPath& folder : m_shared.Get()) {
		AppendItem(m_root, OneLine(folder.GetPrintable()), FOLDER);
	}
}

void CDirectoryTreeCtrl::Mark(const wxTreeItemId& item)
{
	const CPath& folder = GetFullPath(*this, item);
	SetItemBold(item, m_shared.Contains(folder));
	SetItemImage(item, m_shared.HasBelow(folder) ? FOLDER_WITH_SHARED : FOLDER);
	// Bold type can't be heard, so a change of the selected item is spoken.
	if (item == GetSelection()) {
		SpeakSelected();
	}
}

wxString CDirectoryTreeCtrl::GetSpokenText(const wxTreeItemId& item) const
{
	return GetItemText(item) + (IsBold(item) ? ", " + _("Shared") : wxString());
}

void CDirectoryTreeCtrl::MarkBelow(const wxTreeItemId& item)
{
	// Leaves out the item itself: the root has no folder that Mark could ask for.
	for (const wxTreeItemId& child : GetChildItems(item)) {
		Mark(child);
		MarkBelow(child);
	}
}

bool CSharedFoldersSetting::TransferToWindow()
{
	m_hasChanged = false;
	m_shown = CSharedFolders(m_preferences.GetSharedFolders());
	static_cast<CDirectoryTreeCtrl*>(GetWindow())->SetSharedDirectories(m_shown);
	return true;
}

bool CSharedFoldersSetting::TransferFromWindow()
{
	const CSharedFolders& now = static_cast<CDirectoryTreeCtrl*>(GetWindow())->GetSharedDirectories();
	m_hasChanged = !(now == m_shown);
	if (m_hasChanged) {
		// Starts from the preferences as they are now, not from m_shown, so that changes made
		// elsewhere while the dialog was open aren't overwritten with an older state.
		CSharedFolders folders(m_preferences.GetSharedFolders());
		folders.Follow(m_shown, now);
		m_preferences.SetSharedFolders(folders.Get());
	}
	return true;
}
