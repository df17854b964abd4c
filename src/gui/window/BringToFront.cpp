#include "gui/window/BringToFront.h"

#include <wx/frame.h>
#include <wx/utils.h>

#include "gui/widgets/GtkFunction.h"

namespace {

struct List { ///< GLib's
	void* data;
	List* next;
	List* previous;
};

/// The desktop has forgotten that they belong to the window: it would stand before them, and wait for them.
void TieDialogs()
{
	static const auto listWindows = FindGtkFunction<List* (*)()>("gtk_window_list_toplevels");
	static const auto freeList = FindGtkFunction<void (*)(List*)>("g_list_free");
	static const auto getOwner = FindGtkFunction<void* (*)(void*)>("gtk_window_get_transient_for");
	static const auto setOwner = FindGtkFunction<void (*)(void*, void*)>("gtk_window_set_transient_for");
	List* const windows = listWindows();
	for (const List* entry = windows; entry != nullptr; entry = entry->next) {
		if (void* owner = getOwner(entry->data)) {
			setOwner(entry->data, nullptr);
			setOwner(entry->data, owner);
		}
	}
	freeList(windows);
}

} // namespace

void BringToFront(wxFrame& window)
{
	// There a program may not raise what is shown already: the desktop only says that it is ready.
	const bool hasToHide = wxGetDisplayInfo().type == wxDisplayWayland;
	if (hasToHide) {
		window.Show(false);
	}
	window.Iconize(false);
	window.Show();
	window.Raise();
	if (hasToHide) {
		TieDialogs();
	}
}
