#pragma once

#include <wx/confbase.h>

#include "app/ConfigFile.h"
#include "gui/mirror/WindowSettings.h"
#include "prefs/Preferences.h"
#include "support/TempDir.h"

/// The window's configuration file in a directory, loaded as at the start of the program.
class WindowConfig {
public:
	explicit WindowConfig(const TempDir& home)
	{
		const wxString directory = wxString::FromUTF8(home.File(""));
		wxConfigBase::Set(CConfigFile::Open(directory + "remote.conf").release());
		WindowSettings::Load(directory);
	}
	~WindowConfig()
	{
		delete wxConfigBase::Set(nullptr);
		CPreferences::ClearConfigItems();
	}
	WindowConfig(const WindowConfig&) = delete;
	WindowConfig& operator=(const WindowConfig&) = delete;
};
