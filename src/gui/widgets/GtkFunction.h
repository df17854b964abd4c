#pragma once

#include <wx/dynlib.h>

/// A function of GTK 3, on which the toolkit is built, for the little that it doesn't offer itself.
template <typename Function>
[[nodiscard]] Function FindGtkFunction(const char* name)
{
	return reinterpret_cast<Function>(
	    wxDynamicLibrary::RawGetSymbol(wxDynamicLibrary::GetProgramHandle(), name));
}
