#pragma once

#include <wx/confbase.h>

#include "app/ConfigFile.h"
#include "gui/mirror/WindowSettings.h"
#include "prefs/Preferences.h"
#include "support/TempDir.h"

/// The window's configuration file in a directory, loaded as at the start of the program.
class RemoteFile {
public:
	explicit RemoteFile(const TempDir& home)
	{
		const wxString directory = wxString::FromUTF8(home.File(""));
		wxConfigBase::Set(CConfigFile::Open(directory + "remote.conf").release());
		WindowSettings::Load(directory);
	}
	~RemoteFile()
	{
		delete wxConfigBase::Set(nullptr);
		CPreferences::ClearConfigItems();
	}
	RemoteFile(const RemoteFile&) = delete;
	RemoteFile& operator=(const RemoteFile&) = delete;
};
