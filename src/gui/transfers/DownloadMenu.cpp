/*
 * Builds the menu for selected downloads and decides which of its entries can be chosen. The
 * commands that change a download's state look at the whole selection, while ticks, preview,
 * comments and the extended options take their data from the one clicked file. AppendStateCommands
 * has to run before the extended submenu is added, because FillDownloadMenu reads the state of the
 * pause entry back from the menu.
 */
#include "gui/transfers/DownloadMenu.h"

#include <wx/intl.h>
#include <wx/menu.h>

#include "gui/clients/CategoryMenu.h"
#include "gui/mirror/Mirror.h"
#include "gui/transfers/TransferIds.h"
#include "libs/common/Format.h"
#include "prefs/Preferences.h"

namespace {

struct Allowed {
	bool cancel;
	bool stop;
	bool pause;
	bool resume;
};

// The first three cases go by the status alone; the file's own flags count only in the default
// case.
Allowed FindAllowed(const CPartFile& file)
{
	using S = PartFileStatus;
	switch (file.status) {
	case S::Complete:
		return {false, false, false, false};
	case S::Allocating: // its disk may hang for hours
		return {true, false, false, false};
	case S::Error:
		return {true, false, false, true};
	default:
		// A paused file that isn't stopped gets Stop and Resume, but not Pause. One that is
		// Insufficient and not stopped gets Pause and Resume together.
		return {.cancel = file.IsCancellable(),
		    .stop = !file.isStopped,
		    .pause = file.status != S::Paused && !file.isStopped,
		    .resume = file.status == S::Paused || file.status == S::Insufficient};
	}
}

/// What at least one of them can do.
Allowed FindAllowed(const std::vector<const CPartFile*>& files)
{
	// Starts with four times false, so an empty selection leaves the four commands greyed out.
	Allowed any{};
	for (const CPartFile* file : files) {
		const Allowed its = FindAllowed(*file);
		// Each flag is joined by itself: with one paused and one running file, both Pause and
		// Resume can be chosen. An enabled command therefore needn't suit each selected file.
		any = {.cancel = any.cancel || its.cancel,
		    .stop = any.stop || its.stop,
		    .pause = any.pause || its.pause,
		    .resume = any.resume || its.resume};
	}
	return any;
}

wxMenu* MakePriorityMenu(const CPartFile& file)
{
	auto* menu = new wxMenu;
	const auto add = [&](int id, const wxString& text, FilePriority priority) {
		// The automatic mode hides the stored priority: a file with isAutoDownPriority and a high
		// downPriority ticks "Auto", not "High".
		const FilePriority current = file.isAutoDownPriority ? PRIORITY_AUTO : file.downPriority;
		menu->AppendCheckItem(id, text)->Check(current == priority);
	};
	add(IDM_PRIO_LOW, _("Low"), PRIORITY_LOW);
	add(IDM_PRIO_NORMAL, _("Normal"), PRIORITY_NORMAL);
	add(IDM_PRIO_HIGH, _("High"), PRIORITY_HIGH);
	add(IDM_PRIO_AUTO, _("Auto"), PRIORITY_AUTO);
	return menu;
}

wxMenu* MakeExtendedMenu(const CPartFile& file)
{
	auto* menu = new wxMenu;
	menu->Append(IDM_SWAP_A4AF_TO_THIS, _("Swap every A4AF to this file now"));
	menu->AppendCheckItem(IDM_SWAP_A4AF_TO_THIS_AUTO, _("Swap every A4AF to this file (Auto)"))
	    ->Check(file.isA4AFAuto);
	menu->AppendSeparator();
	menu->Append(IDM_SWAP_A4AF_TO_OTHERS, _("Swap every A4AF to any other file now"));
	return menu;
}

wxString GetPreviewLabel(const CPartFile& file)
{
	// BeforeLast drops the last extension, so "001.part.met" is shown as "Preview [001.part]".
	return file.IsPartFile()
	           ? (CFormat("%s [%s]") % _("Preview") % file.GetPartMetName().BeforeLast('.')).GetString()
	           : _("&Open the file");
}

} // namespace

void AppendStateCommands(wxMenu& menu, const std::vector<const CPartFile*>& files)
{
	const Allowed allowed = FindAllowed(files);
	menu.Append(IDM_CANCEL, _("Cancel"))->Enable(allowed.cancel);
	menu.Append(IDM_STOP, _("&Stop"))->Enable(allowed.stop);
	menu.Append(IDM_PAUSE, _("&Pause"))->Enable(allowed.pause);
	menu.Append(IDM_RESUME, _("&Resume"))->Enable(allowed.resume);
}

void FillDownloadMenu(wxMenu& menu, const CPartFile& file, const std::vector<const CPartFile*>& selected,
    const CPreferences& preferences, bool hasCompleted)
{
	const auto add = [&](int id, const wxString& text, bool isEnabled = true) {
		menu.Append(id, text)->Enable(isEnabled);
	};
	menu.Append(IDM_PRIORITY_MENU, _("Priority"), MakePriorityMenu(file));
	AppendStateCommands(menu, selected);
	add(IDM_CLEAR_COMPLETED, _("C&lear completed"), hasCompleted);
	menu.AppendSeparator();
	// The menu takes ownership of the submenu. Whether it opens depends on the pause entry, hence
	// on the whole selection, though its tick is that of the clicked file.
	menu.Append(IDM_EXTENDED_MENU, _("Extended Options"), MakeExtendedMenu(file))
	    ->Enable(menu.IsEnabled(IDM_PAUSE));
	menu.AppendSeparator();
	add(IDM_PREVIEW, GetPreviewLabel(file), file.IsPreviewable());
	add(IDM_FILE_DETAILS, _("Show file &details"));
	add(IDM_SHOW_COMMENTS, _("Show all comments"), !file.comments.empty());
	menu.AppendSeparator();
	add(IDM_COPY_MAGNET_LINK, _("Copy magnet URI to clipboard"));
	add(IDM_COPY_ED2K_LINK, _("Copy eD2k &link to clipboard"));
	add(IDM_COPY_FEEDBACK, _("Copy feedback to clipboard"));
	menu.AppendSeparator();
	// With a single category there is nothing to choose between.
	menu.Append(IDM_CATEGORY_MENU, _("Assign to category"),
	        MakeCategoryMenu(preferences, IDM_ASSIGN_CATEGORY, _("unassign")))
	    ->Enable(preferences.GetCatCount() > 1);
}
