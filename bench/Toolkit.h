#pragma once

#include <wx/init.h>

#include "libs/platform/System.h"

/// For the whole program, because the screen ends with it.
inline const wxInitializer& StartToolkit()
{
	platform::ReserveStandardStreams();
	static const wxInitializer toolkit;
	return toolkit;
}
