#pragma once

#include <wx/dynlib.h>

/// A function of what the toolkit is built on, for the little that it doesn't offer itself; null when it
/// isn't there.
template <typename Function>
[[nodiscard]] Function FindGtkFunction(const char* name)
{
	return reinterpret_cast<Function>(
	    wxDynamicLibrary::RawGetSymbol(wxDynamicLibrary::GetProgramHandle(), name));
}
