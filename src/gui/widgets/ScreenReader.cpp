/*
 * Gives screen readers their text through GTK's accessibility objects, with functions that are
 * looked up by name and kept in static variables. A text becomes the accessible name of the widget
 * that takes the focus. News also changes a label's role and reports it as showing, and for lists
 * a handler composes the text of the focused row and names the list's child windows with it.
 */
#include "gui/widgets/ScreenReader.h"

#include <cstdint>

#include <wx/listctrl.h>
#include <wx/stattext.h>
#include <wx/window.h>

#include "gui/widgets/GtkFunction.h"

namespace {

/// The focus is on what scrolls, not on the scrollbars around it.
void* GetFocusWidget(const wxWindow& window)
{
	static const auto getScrolledType = FindGtkFunction<unsigned long (*)()>("gtk_scrolled_window_get_type");
	static const auto isOfType = FindGtkFunction<int (*)(void*, unsigned long)>("g_type_check_instance_is_a");
	static const auto getChild = FindGtkFunction<void* (*)(void*)>("gtk_bin_get_child");
	void* widget = window.GetHandle();
	// A scrolled window holds a single child, the content; any other widget stands for itself.
	return isOfType(widget, getScrolledType()) != 0 ? getChild(widget) : widget;
}

// Null goes through as null, so callers need to check only the result.
void* GetAccessible(void* widget)
{
	static const auto getAccessible = FindGtkFunction<void* (*)(void*)>("gtk_widget_get_accessible");
	return widget == nullptr ? nullptr : getAccessible(widget);
}

} // namespace

void TellScreenReader(const wxWindow& window, const wxString& text)
{
	static const auto setName = FindGtkFunction<void (*)(void*, const char*)>("atk_object_set_name");
	void* accessible = GetAccessible(GetFocusWidget(window));
	if (accessible != nullptr) {
		setName(accessible, text.utf8_str());
	}
}

void AnnounceNews(const wxStaticText& label, const wxString& text)
{
	static const auto setDescription =
	    FindGtkFunction<void (*)(void*, const char*)>("atk_object_set_description");
	static const auto getRole = FindGtkFunction<int (*)(const char*)>("atk_role_for_name");
	static const auto setRole = FindGtkFunction<void (*)(void*, int)>("atk_object_set_role");
	static const auto getState = FindGtkFunction<unsigned (*)(const char*)>("atk_state_type_for_name");
	static const auto tellState =
	    FindGtkFunction<void (*)(void*, std::uint64_t, int)>("atk_object_notify_state_change");
	// Without an accessible object nothing is announced.
	void* accessible = GetAccessible(label.GetHandle());
	if (accessible != nullptr) {
		TellScreenReader(label, text);
		setDescription(accessible, text.utf8_str()); // else they add the tooltip
		setRole(accessible, getRole("notification"));
		// This comes last, so that name, description and role are in place when the reader hears
		// of the change.
		tellState(accessible, getState("showing"), 1); // they say what has just come into view
	}
}

// The handler holds the list by reference, which works because it is bound to that same list and
// goes with it.
void SpeakRows(wxListCtrl& list)
{
	list.Bind(wxEVT_LIST_ITEM_FOCUSED, [&list](wxListEvent& event) {
		event.Skip();
		// Such an index names no row whose text could be read.
		if (event.GetIndex() < 0) { // the list loses its rows
			return;
		}
		wxString text;
		for (int column = 0; column < list.GetColumnCount(); ++column) {
			// The columns are joined to one text, such as "song.ogg, 4 MB, Done"; the first has no
			// comma before it.
			text += (column == 0 ? "" : ", ") + list.GetItemText(event.GetIndex(), column);
		}
		// The focus is on a window inside the list, so a name on the list itself wouldn't be read.
		for (const wxWindow* part : list.GetChildren()) { // its heading and its rows
			TellScreenReader(*part, text);
		}
	});
}
