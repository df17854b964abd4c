/*
 * Shows the shared files and carries out the commands of their menu. FillMenu offers what suits
 * the file under the menu, and BindCommands ties the same ids to handlers, so an entry needs both.
 * Files are looked up in the mirror when a command runs, and changes go out through the mirror's
 * queues and lists. Links are built by MakeLink, for which OnCreateURI first checks that others
 * can reach the daemon where the link depends on it. Collections are read from disk here and
 * handed to the download queue as links.
 */
#include "gui/shared/SharedFilesCtrl.h"

#include <algorithm>

#include <wx/menu.h>
#include <wx/msgdlg.h>

#include "app/LinkBuilder.h"
#include "data/CFile.h"
#include "gui/clients/Clipboard.h"
#include "gui/clients/CommentDialog.h"
#include "gui/clients/RenameFile.h"
#include "gui/mirror/Mirror.h"
#include "gui/shared/Collection.h"
#include "gui/shared/SharedColumns.h"
#include "gui/shared/SharedIds.h"
#include "gui/widgets/BindCommand.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/PathText.h"
#include "libs/common/StringFunctions.h"
#include "prefs/Obfuscation.h"

namespace {

constexpr const char* COLLECTION_EXTENSION = ".peldacollection";
// 16 MiB, or 16777216 bytes.
constexpr std::size_t MAX_COLLECTION = std::size_t{16} << 20;
constexpr std::size_t MAX_UNASKED = 100; ///< files of a collection: strangers may have filled it

// Ties an entry of the menu to the priority that it sets.
struct PriorityCommand {
	int id;
	const char* label;
	FilePriority priority;
};

// Both the menu and the handlers are made from this table, so a new row is enough for a new
// priority. wxTRANSLATE only marks the labels for the catalogue; they are translated when the menu
// is made, as no language is chosen yet when the table is built.
constexpr PriorityCommand PRIORITIES[] = {
    {IDM_SHARED_PRIO_VERY_LOW, wxTRANSLATE("Very low"), PRIORITY_VERY_LOW},
    {IDM_SHARED_PRIO_LOW, wxTRANSLATE("Low"), PRIORITY_LOW},
    {IDM_SHARED_PRIO_NORMAL, wxTRANSLATE("Normal"), PRIORITY_NORMAL},
    {IDM_SHARED_PRIO_HIGH, wxTRANSLATE("High"), PRIORITY_HIGH},
    {IDM_SHARED_PRIO_VERY_HIGH, wxTRANSLATE("Very High"), PRIORITY_VERY_HIGH},
    {IDM_SHARED_PRIO_RELEASE, wxTRANSLATE("Release"), PRIORITY_RELEASE},
    {IDM_SHARED_PRIO_AUTO, wxTRANSLATE("Auto"), PRIORITY_AUTO},
};

// The caller owns the menu until it appends it to another one.
wxMenu* MakePriorityMenu(const CKnownFile& file)
{
	auto* menu = new wxMenu;
	// An automatic priority hides the level it has reached: an automatic file that is now high has
	// its tick at "Auto", not at "High".
	const FilePriority current = file.isAutoUpPriority ? PRIORITY_AUTO : file.upPriority;
	for (const PriorityCommand& command : PRIORITIES) {
		menu->AppendCheckItem(command.id, wxGetTranslation(command.label))
		    ->Check(command.priority == current);
	}
	return menu;
}

/// Without files when it can't be read.
Collection LoadCollection(const CPath& path)
{
	try {
		CFile in(path);
		if (in.IsOpened()) {
			// Of a longer file only the front is read, so its length can't decide how much memory
			// is taken.
			return ReadCollection(in.ReadBytes(std::min<std::size_t>(in.GetLength(), MAX_COLLECTION)));
		}
	} catch (const CVarkException&) { // tells as much as an empty one
	}
	return {};
}

/// Whether others can reach the daemon, so that a link may name it as a source.
bool IsReachable(const ConnectionState& state)
{
	// One network is enough: without any server, a Kad connection that isn't firewalled still
	// counts.
	return (state.isED2KConnected && state.clientId != 0) || (state.isKadConnected && !state.isKadFirewalled);
}

} // namespace

// The rows are ids, and the function given to the base finds the file of each in the mirror. It
// keeps a reference, so the mirror must outlive this list.
CSharedFilesCtrl::CSharedFilesCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror)
    : CObjectList(parent, id, "Shared", GetSharedColumns(),
          [&mirror](RowId row) { return mirror.knownfiles.Find(row); }),
      m_mirror(mirror),
      m_emptyText(*this, mirror,
          _("No shared files yet. You choose your folders in the preferences, on the page \"Directories\"."))
{
	// The letters are those of GetSharedColumns, in the order of its table.
	TakeOlderLayout("N,Z,Y,p,I,Q,A,T,R,P,C,D");
	BindCommands();
}

// Labels, ticks and greyed entries follow the one file under the menu. Without such a file the
// menu stays empty.
void CSharedFilesCtrl::FillMenu(wxMenu& menu)
{
	const CKnownFile* file = FindMenuObject();
	if (file == nullptr) {
		return;
	}
	menu.AppendSubMenu(MakePriorityMenu(*file), _("Priority"));
	menu.AppendSeparator();
	menu.Append(IDM_SHARED_COMMENT,
	    file->comment.empty() && file->rating == 0 ? _("Add Comment/Rating") : _("Edit Comment/Rating"));
	menu.AppendSeparator();
	menu.Append(IDM_SHARED_RENAME, _("Rename"));
	menu.AppendSeparator();
	// The comparison heeds upper and lower case. Only the name counts here; whether the content is
	// a collection shows when it is read.
	if (file->name.EndsWith(COLLECTION_EXTENSION)) {
		menu.Append(IDM_SHARED_COLLECTION, _("Add files in collection to transfer list"));
		menu.AppendSeparator();
	}
	// Both hostname entries stay visible but greyed until a hostname is set in the preferences.
	const bool hasHostname = !CPreferences::YourHostname.empty();
	menu.Append(IDM_SHARED_MAGNET, _("Copy magnet &URI to clipboard"));
	menu.Append(IDM_SHARED_LINK, _("Copy eD2k &link to clipboard"));
	menu.Append(IDM_SHARED_LINK_SOURCE, _("Copy eD2k link to clipboard (&Source)"));
	menu.Append(
	    IDM_SHARED_LINK_SOURCE_CRYPT, _("Copy eD2k link to clipboard (Source) (&With Crypt options)"));
	menu.Append(IDM_SHARED_LINK_HOSTNAME, _("Copy eD2k link to clipboard (&Hostname)"))->Enable(hasHostname);
	menu.Append(
	        IDM_SHARED_LINK_HOSTNAME_CRYPT, _("Copy eD2k link to clipboard (Hostname) (With &Crypt options)"))
	    ->Enable(hasHostname);
	menu.Append(IDM_SHARED_LINK_AICH, _("Copy eD2k link to clipboard (&AICH info)"))
	    ->Enable(!file->aichHash.empty());
	menu.Append(IDM_SHARED_FEEDBACK, _("Copy feedback to clipboard"));
}

void CSharedFilesCtrl::BindCommands()
{
	for (const PriorityCommand& command : PRIORITIES) {
		BindForEach(command.id, [this, wanted = command.priority](const CKnownFile& file) {
			m_mirror.sharedfiles.SetFilePrio(file, wanted);
		});
	}
	BindForOne(IDM_SHARED_COMMENT,
	    [this](const CKnownFile& file) { CCommentDialog(this, m_mirror, file).ShowModal(); });
	BindCommand(*this, wxEVT_MENU, IDM_SHARED_RENAME, [this] { OnRename(); });
	BindCommand(*this, wxEVT_MENU, IDM_SHARED_COLLECTION, [this] { OnAddCollection(); });
	BindCommand(*this, wxEVT_MENU, IDM_SHARED_FEEDBACK,
	    [this] { CopyFeedbackToClipboard(DescribeSelected(&CKnownFile::GetInfoSummary)); });
	// One handler serves the whole range of ids from the magnet link to the AICH link, and the id
	// tells which link is wanted. The ids of all link commands must lie between these two, and no
	// other command may, or it would copy a link as well.
	Bind(
	    wxEVT_MENU, [this](wxCommandEvent& event) { OnCreateURI(event.GetId()); }, IDM_SHARED_MAGNET,
	    IDM_SHARED_LINK_AICH);
	BindKeys(*this, {WXK_F2}, [this] { OnRename(); });
}

void CSharedFilesCtrl::OnRename()
{
	// The F2 key comes here too, even when there is no file to rename.
	if (const CKnownFile* file = FindMenuObject()) {
		AskForNewName(this, m_mirror, *file);
	}
}

// Reads the whole collection before anything is added, so an unreadable or declined one leaves the
// downloads untouched. A damaged one still gives the files in front of the damage, and the user is
// told afterwards.
void CSharedFilesCtrl::OnAddCollection()
{
	const CKnownFile* file = FindMenuObject();
	if (file == nullptr) {
		return;
	}
	const wxString name = Shorten(OneLine(file->name)); // a long one may look like lines of the program
	const Collection collection = LoadCollection(CPath(JoinPaths(file->place, file->name)));
	if (collection.files.empty()) { // the daemon may run on another machine
		wxMessageBox(CFormat(_("No files can be read from the collection '%s'.")) % name, _("ERROR"),
		    wxOK | wxICON_ERROR, this);
		return;
	}
	// A collection of 100 files is added without a question, one of 101 asks first. "No" is the
	// default, so a hasty Enter adds nothing.
	if (collection.files.size() > MAX_UNASKED &&
	    wxMessageBox(CFormat(_("The collection '%s' names %u files. Do you want to download all of them?")) %
	                     name % collection.files.size(),
	        _("WARNING"), wxYES_NO | wxNO_DEFAULT | wxICON_QUESTION, this) != wxYES) {
		return;
	}
	// The links are made anew from name, size and hash, so sources that the collection's own links
	// may carry don't reach the queue.
	for (const LinkedFile& linked : collection.files) {
		m_mirror.downloadqueue.AddLink(CreateED2kLink(linked));
	}
	if (!collection.isWhole) {
		wxMessageBox(CFormat(_("The collection '%s' is damaged. Only its first files (%u) are added.")) %
		                 name % collection.files.size(),
		    _("WARNING"), wxOK | wxICON_EXCLAMATION, this);
	}
}

// Called once for each file that is described, with the id of the menu command.
wxString CSharedFilesCtrl::MakeLink(const CKnownFile& file, int command) const
{
	const ConnectionState& state = m_mirror.serverconnect.GetState();
	const OwnSource source{.isReachable = IsReachable(state),
	    .hostname = CPreferences::YourHostname,
	    .destination = state.tcpDest.GetText(),
	    .obfuscation = GetOwnObfuscation(),
	    .userHash = CPreferences::UserHash};
	switch (command) {
	case IDM_SHARED_MAGNET:
		return CreateMagnetLink(file.GetLinked());
	case IDM_SHARED_LINK:
		return CreateED2kLink(file.GetLinked());
	case IDM_SHARED_LINK_AICH:
		return CreateED2kAICHLink(file.GetLinked(), file.aichHash);
	default:
		// The four commands with a source end here and differ in two flags, hostname and crypt:
		// the plain source link has neither, the hostname link with crypt options has both. An id
		// that gets no case of its own would also end here, as a plain source link.
		return CreateED2kLink(file.GetLinked(), source,
		    command == IDM_SHARED_LINK_HOSTNAME || command == IDM_SHARED_LINK_HOSTNAME_CRYPT,
		    command == IDM_SHARED_LINK_SOURCE_CRYPT || command == IDM_SHARED_LINK_HOSTNAME_CRYPT);
	}
}

void CSharedFilesCtrl::OnCreateURI(int command)
{
	// Only these two links depend on the daemon's own address being reachable. The hostname links
	// aren't held back, and the others name no source.
	const bool namesUs = command == IDM_SHARED_LINK_SOURCE || command == IDM_SHARED_LINK_SOURCE_CRYPT;
	if (namesUs && !IsReachable(m_mirror.serverconnect.GetState())) {
		wxMessageBox(
		    _("You need a HighID to create a valid sourcelink"), _("WARNING"), wxOK | wxICON_ERROR, this);
		return;
	}
	CopyTextToClipboard(DescribeSelected([&](const CKnownFile& file) { return MakeLink(file, command); }));
}
