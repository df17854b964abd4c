#include "gui/list/ScreenReader.h"

#include <wx/dynlib.h>
#include <wx/window.h>

namespace {

/// The toolkit offers this on Windows only. Here what it is built on does, if it is there.
template <typename Function>
Function FindFunction(const char* name)
{
	return reinterpret_cast<Function>(
	    wxDynamicLibrary::RawGetSymbol(wxDynamicLibrary::GetProgramHandle(), name));
}

} // namespace

void TellScreenReader(const wxWindow& window, const wxString& text)
{
	static const auto getAccessible = FindFunction<void* (*)(void*)>("gtk_widget_get_accessible");
	static const auto setName = FindFunction<void (*)(void*, const char*)>("atk_object_set_name");
	if (getAccessible != nullptr && setName != nullptr && window.GetHandle() != nullptr) {
		setName(getAccessible(window.GetHandle()), text.utf8_str());
	}
}
