#pragma once

#include <wx/dynlib.h>

/// A function of GTK 3, on which the toolkit is built, for the little that it doesn't offer itself.
template <typename Function>
[[nodiscard]] Function FindGtkFunction(const char* name)
{
	return reinterpret_cast<Function>(
	    wxDynamicLibrary::RawGetSymbol(wxDynamicLibrary::GetProgramHandle(), name));
}

/// Whether something of this kind takes all clicks just now, such as a menu or a message box, which needn't be
/// among the toolkit's windows.
/// @param getType the name of the function that returns the kind
[[nodiscard]] inline bool IsTakingClicks(const char* getType)
{
	const auto getTaker = FindGtkFunction<void* (*)()>("gtk_grab_get_current");
	const auto getWanted = FindGtkFunction<unsigned long (*)()>(getType);
	const auto isOfType = FindGtkFunction<int (*)(void*, unsigned long)>("g_type_check_instance_is_a");
	return isOfType(getTaker(), getWanted()) != 0;
}
