/*
 * Asks GTK for what a screen reader gets to know: names at and around the focus, labels tied to
 * controls, and notifications. The library's functions are found by name at run time, and Call is
 * the short way to those that take one pointer. FindUnspoken goes through a window and all below
 * it, and returns a line for each finding, so "" means none.
 */
#include "support/window/Spoken.h"

#include <wx/bmpbuttn.h>
#include <wx/choice.h>
#include <wx/slider.h>
#include <wx/spinctrl.h>
#include <wx/textctrl.h>
#include <wx/toplevel.h>

#include "gui/widgets/GtkFunction.h"

namespace {

// Nothing checks `Result` against the real function: it must be the very type that the C function
// returns.
template <typename Result>
Result Call(const char* function, void* argument)
{
	return FindGtkFunction<Result (*)(void*)>(function)(argument);
}

std::string GetName(void* widget)
{
	const char* name =
	    Call<const char*>("atk_object_get_name", Call<void*>("gtk_widget_get_accessible", widget));
	return name == nullptr ? "" : name;
}

// Kinds of controls that show no caption of their own, so they need a name from elsewhere.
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

std::string GetSpokenAroundFocus(wxWindow& window)
{
	void* widget = Call<void*>("gtk_window_get_focus", wxGetTopLevelParent(&window)->GetHandle());
	std::string names;
	// Steps to the parent before it reads a name: the focused widget is left out, and the names
	// run from the inside to the outside.
	while (widget != nullptr && (widget = Call<void*>("gtk_widget_get_parent", widget)) != nullptr) {
		names += GetName(widget) + "\n";
	}
	return names;
}

std::string GetLabelFor(const wxWindow& window)
{
	// A GList begins with its data pointer, so read as void** its first element is the first
	// label. The list is ours to free, the labels are not.
	void** labels = Call<void**>("gtk_widget_list_mnemonic_labels", window.GetHandle());
	if (labels == nullptr) {
		return "";
	}
	const std::string text = Call<const char*>("gtk_label_get_text", *labels);
	Call<void>("g_list_free", labels);
	return text;
}

void HearNews(const wxWindow& label, std::string& heard)
{
	using Connect = unsigned long (*)(void*, const char*, void (*)(), void*, void*, int);
	// The plus makes a plain function pointer of the lambda, as C needs. It can't capture
	// anything, so `heard` comes in as the last argument.
	constexpr auto onState = +[](void* accessible, const char* state, int isOn, std::string* all) {
		const bool isNews = Call<int>("atk_object_get_role", accessible) ==
		                    FindGtkFunction<int (*)(const char*)>("atk_role_for_name")("notification");
		if (isNews && isOn != 0 && std::string(state) == "showing") {
			*all += Call<const char*>("atk_object_get_name", accessible);
		}
	};
	// Nothing disconnects this, so `heard` must live as long as the label can still change its
	// state.
	FindGtkFunction<Connect>("g_signal_connect_data")(
	    Call<void*>("gtk_widget_get_accessible", label.GetHandle()), "state-change",
	    reinterpret_cast<void (*)()>(onState), &heard, nullptr, 0);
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
	// A checkbox "Use" with a tied label "Name" is listed, since "Name" would be spoken for it.
	// Without a tied label there is nothing to compare.
	if (const std::string label = GetLabelFor(window); !label.empty() && label != window.GetLabel()) {
		found += "\"" + label + "\" in place of its own name: " + window.GetName().utf8_string() + "\n";
	}
	for (const wxWindow* child : window.GetChildren()) {
		found += FindUnspoken(*child);
	}
	return found;
}
