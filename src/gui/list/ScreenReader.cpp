/*
 * Gives a GTK window's accessible object a text as its name, through functions looked up once by
 * name; without them or a native handle nothing happens.
 */
#include "gui/list/ScreenReader.h"

#include <wx/window.h>

#include "gui/widgets/GtkFunction.h"

void TellScreenReader(const wxWindow& window, const wxString& text)
{
	static const auto getAccessible = FindGtkFunction<void* (*)(void*)>("gtk_widget_get_accessible");
	static const auto setName = FindGtkFunction<void (*)(void*, const char*)>("atk_object_set_name");
	if (getAccessible != nullptr && setName != nullptr && window.GetHandle() != nullptr) {
		setName(getAccessible(window.GetHandle()), text.utf8_str());
	}
}
