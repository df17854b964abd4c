#include "support/window/Spoken.h"

#include <wx/bmpbuttn.h>
#include <wx/choice.h>
#include <wx/dynlib.h>
#include <wx/slider.h>
#include <wx/spinctrl.h>
#include <wx/textctrl.h>
#include <wx/toplevel.h>

namespace {

template <typename Result>
Result Call(const char* function, void* argument)
{
	return reinterpret_cast<Result (*)(void*)>(
	    wxDynamicLibrary::RawGetSymbol(wxDynamicLibrary::GetProgramHandle(), function))(argument);
}

std::string GetName(void* widget)
{
	const char* name =
	    Call<const char*>("atk_object_get_name", Call<void*>("gtk_widget_get_accessible", widget));
	return name == nullptr ? "" : name;
}

bool HasNoText(const wxWindow& window)
{
	return dynamic_cast<const wxTextCtrl*>(&window) != nullptr ||
	       dynamic_cast<const wxSpinCtrl*>(&window) != nullptr ||
	       dynamic_cast<const wxChoice*>(&window) != nullptr ||
	       dynamic_cast<const wxSlider*>(&window) != nullptr ||
	       dynamic_cast<const wxBitmapButton*>(&window) != nullptr;
}

} // namespace

std::string GetSpokenAtFocus(wxWindow& window)
{
	void* focus = Call<void*>("gtk_window_get_focus", wxGetTopLevelParent(&window)->GetHandle());
	return focus == nullptr ? "" : GetName(focus);
}

std::string FindUnspoken(const wxWindow& window)
{
	const auto* field = dynamic_cast<const wxTextCtrl*>(&window);
	void* widget = window.GetHandle();
	if (field != nullptr && field->IsMultiLine()) {
		widget = Call<void*>("gtk_bin_get_child", widget); // within the scrollbars
	}
	std::string found;
	if (HasNoText(window) && GetName(widget).empty()) {
		found = wxString(window.GetClassInfo()->GetClassName()).utf8_string() + " " +
		        std::to_string(window.GetId()) + "\n";
	}
	for (const wxWindow* child : window.GetChildren()) {
		found += FindUnspoken(*child);
	}
	return found;
}
