// The pages "Directories", "Files", "Sources Dropping" and "Online Signature".

#include <array>

#include <wx/spinctrl.h>

#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/settings/DirectoryTreeCtrl.h"
#include "gui/settings/PageTools.h"
#include "gui/settings/Pages.h"
#include "gui/settings/Setting.h"
#include "gui/settings/SettingIds.h"
#include "gui/widgets/Pictures.h"

using namespace layout;
using P = CPreferences;

// Whether the daemon runs on this machine decides three things: if "Browse" can be used, which
// hints stand above the tree, and if the tree reads the disk. A dialog here could only offer the
// folders of this machine, which mean nothing to a daemon elsewhere.
void PreferencesDirectoriesTab(wxWindow* page, CMirror& mirror)
{
	const bool isLocal = mirror.IsConnectedToLocalMachine();
	const auto browse = [&](wxWindowID id) {
		CPiece button = Button(id, _("Browse"));
		// Off is called on an rvalue, as the other modifiers of a named piece are in these pages,
		// hence the move in both branches. Only one of them runs.
		return isLocal ? std::move(button) : std::move(button).Off();
	};
	const std::array<wxString, 2> hints =
	    isLocal
	        ? std::array{_("(Double click on folder icon to share this folder only)"),
	              _("(Right click on folder icon for recursive share)")}
	        : std::array{
	              _("(Orvex runs on another machine. Its file shareddir.dat names the folders, one a line.)"),
	              _("(After a change press \"Reload\" on the page \"Shared files\".)")};
	// Null until Fill has called makeTree. The handler for wxEVT_SHOW copies this pointer, so it
	// must be bound after Fill; bound earlier, it would keep the null.
	CDirectoryTreeCtrl* tree = nullptr;
	const auto makeTree = [&](wxWindow* parent) {
		return tree = new CDirectoryTreeCtrl(parent, IDW_SHARED_FOLDERS, isLocal);
	};
	// The tree has a setting class of its own, given mirror.preferences, because a set of folders
	// has to be merged on OK and not just assigned as the plain values beside it.
	Fill(page)({
	    Group(_("Incoming"))({
	        {Field(IDW_INCOMING).Shows(CSetting(P::IncomingDir)).Grow(), browse(IDW_BROWSE_INCOMING)},
	        Text(_("(All files in this folder are shared)")),
	        Text(_("(An earlier folder stays shared only if you mark it below)")),
	    }),
	    Group(_("Temporary"))({
	        {Field(IDW_TEMP).Shows(CSetting(P::TempDir)).Grow(), browse(IDW_BROWSE_TEMP)},
	    }),
	    Group(_("Shared"))({
	        Text(hints[0]),
	        Text(hints[1]),
	        Own(makeTree).Shows(CSharedFoldersSetting(mirror.preferences)).Grow(),
	        Check(IDW_SHARE_HIDDEN, _("Share hidden files")).Shows(CSetting(P::ShareHiddenFiles)),
	    }),
	});
	// The event comes for hiding, too, hence the test. Init may be called at each showing, since
	// it does nothing once the tree has items. Skip passes the event on to other handlers.
	page->Bind(wxEVT_SHOW, [tree](wxShowEvent& event) {
		if (event.IsShown()) {
			tree->Init();
		}
		event.Skip();
	});
	// The first id is that of the button, the second that of the field beside it.
	BrowseForFolder(page, IDW_BROWSE_INCOMING, IDW_INCOMING, _("Incoming files"));
	BrowseForFolder(page, IDW_BROWSE_TEMP, IDW_TEMP, _("Temporary files"));
}

void PreferencesFilesTab(wxWindow* page, CMirror& /*mirror*/)
{
	// By reference, so that CSetting gets the preference itself and not a parameter that ends with
	// this call.
	const auto option = [](wxWindowID id, const wxString& text, bool& setting) {
		return Check(id, text).Shows(CSetting(setting));
	};
	// The two options for the next paused file are indented and tied to the box above them, as
	// they only say which file is started. The number of MB stands on a line of its own and
	// completes the sentence of the box before it, which ends in "reaches".
	Fill(page)({
	    Group(_("Intelligent Corruption Handling (I.C.H.)"))({
	        option(IDW_ICH, _("Enale"), P::ICH),
	        option(IDW_AICH_TRUST, _("Advanced I.C.H. trusts every hash (not recommended)"), P::AICHTrust),
	    }),
	    Group(_("Downloads"))({
	        option(IDW_ADD_PAUSED, _("Add files to download in pause mode"), P::AddNewFilesPaused),
	        option(IDW_AUTO_DOWN_PRIO, _("Add files to download with auto priority"), P::DAPPref),
	        option(IDW_PREVIEW_PRIO, _("Try to download first and last chunks first"), P::PreviewPrio),
	        WithoutEffect(Check(IDW_FULL_CHUNKS, _("Try to transfer full chunks to all uploads"))),
	        option(IDW_START_NEXT, _("Start next paused file when a file completed"), P::StartNextFile),
	        option(IDW_START_NEXT_SAME_CAT, _("From the same category"), P::StartNextFileSameCat)
	            .Indented()
	            .OnlyWith(IDW_START_NEXT),
	        option(IDW_START_NEXT_ALPHA, _("In alphabetic order"), P::StartNextFileAlpha)
	            .Indented()
	            .OnlyWith(IDW_START_NEXT),
	        option(IDW_ALLOCATE, _("Preallocate disk space for new files"), P::AllocateFullFile)
	            .Tip(_(
	                "For new files preallocates disk space for the whole file, thus reduces fragmentation")),
	        option(IDW_CHECK_DISKSPACE, _("Stop downloads when free disk space reaches "), P::CheckDiskspace),
	        Side({Number(IDW_MIN_DISKSPACE, 1, 1000000)
	                     .Shows(CSetting(P::MinFreeDiskSpace))
	                     .Tip(_("Enter here the min disk space desired."))
	                     .OnlyWith(IDW_CHECK_DISKSPACE),
	                 Text(_("MB"))})
	            .Indented(),
	        option(IDW_SOURCE_SEEDS, _("Save 10 sources on rare files (< 20 sources)"), P::ECUseSrcSeeds),
	    }),
	    Group(_("Uploads"))({
	        option(IDW_AUTO_UP_PRIO, _("Add new shared files with auto priority"), P::UAPPref),
	    }),
	});
}

// The controls for dropping sources are all wrapped in WithoutEffect and have no Shows: nothing is
// read from the preferences and nothing is written to them. That is why two numbers are set by
// hand at the end.
void PreferencesSourcesDroppingTab(wxWindow* page, CMirror& /*mirror*/)
{
	Fill(page)({
	    Side({Picture(GetPicture("people")), Text(_("Source Dropping"))}),
	    WithoutEffect(Radio(IDW_NO_NEEDED_PARTS, _("Sources with no needed file-parts."),
	        {_("Keep sources"), _("Drop sources"),
	            _("end sources to any other file before dropping (High CPU)")})),
	    Group(_("Full Queue Sources Handling"))({
	        WithoutEffect(Check(IDW_DROP_FULL_QUEUE, _("Enable auto drop Full Queue Sources"))),
	    }),
	    Group(_("High Queue Rating Sources Handling"))({
	        WithoutEffect(Check(IDW_DROP_HIGH_QUEUE, _("Enable auto drop High Queue Rating Sources"))),
	        {Text(_("High Queue Rating value")), WithoutEffect(Number(IDW_HIGH_QUEUE_VALUE, 300, 3000))},
	        Text(_("(Min 300 / Max 3000)")),
	    }),
	    Group(_("Auto Drop Sources Timer"))({
	        {Text(_("Timer (in secs)")), WithoutEffect(Number(IDW_DROP_TIMER, 60, 3600))},
	        Text(_("(Min 60 / 3600 Max)")),
	    }),
	});
	// Only possible after Fill, which creates the controls. Both values must lie within the ranges
	// given above: 1200 in 300 to 3000, 240 in 60 to 3600. The casts rely on Number making a
	// wxSpinCtrl.
	static_cast<wxSpinCtrl*>(page->FindWindow(IDW_HIGH_QUEUE_VALUE))->SetValue(1200);
	static_cast<wxSpinCtrl*>(page->FindWindow(IDW_DROP_TIMER))->SetValue(240);
}

void PreferencesOnlineSigTab(wxWindow* page, CMirror& mirror)
{
	// Made ahead of the page because its last modifier depends on where the daemon runs: on this
	// machine the button follows the box for the signature, otherwise it is off for good. The
	// field for the folder can be typed into in both cases, as long as the box is ticked.
	CPiece browse =
	    Button(IDW_BROWSE_SIGNATURE, _("Browse"))
	        .Tip(_("Click here to select the directory containing the the Online Signature files."));
	Fill(page)({
	    Check(IDW_ONLINE_SIGNATURE, _("Enable Online-Signature"))
	        .Shows(CSetting(P::OnlineSignature))
	        .Tip(_("Enables the writing of the OS file, which can be used by external apps to create "
	               "signature")),
	    {Text(_("Update Frequency (Secs):")),
	        Number(IDW_SIGNATURE_UPDATE, 0, 600)
	            .Shows(CSetting(P::OnlineSignatureUpdate))
	            .Tip(_("Change the frequency (in seconds) of Online Signature "
	                   "updates."))
	            .OnlyWith(IDW_ONLINE_SIGNATURE)},
	    Group(_("Online Signature Directory:"))({
	        {Field(IDW_SIGNATURE_FOLDER)
	                .Shows(CSetting(P::OSDirectory))
	                .OnlyWith(IDW_ONLINE_SIGNATURE)
	                .Grow(),
	            mirror.IsConnectedToLocalMachine() ? std::move(browse).OnlyWith(IDW_ONLINE_SIGNATURE)
	                                               : std::move(browse).Off()},
	    }),
	});
	BrowseForFolder(page, IDW_BROWSE_SIGNATURE, IDW_SIGNATURE_FOLDER, _("Online Signatures"));
}
