#pragma once

#include <cstddef>

#include <wx/string.h>

#include "app/Version.h"
#include "libs/common/StringFunctions.h"
#include "prefs/Preferences.h"

/// What others call the user. They upload nothing to whoever has no name, and keep no more of a long one.
[[nodiscard]] inline wxString GetOwnNick()
{
	constexpr std::size_t LONGEST = 250;
	const wxString nick = OneLine(CPreferences::Nick.Left(LONGEST)).Trim(false);
	return nick.empty() ? wxString(PROJECT_HOMEPAGE) : nick;
}
