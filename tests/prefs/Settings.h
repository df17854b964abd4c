#pragma once

#include <memory>
#include <string>

#include <wx/confbase.h>

#include "app/ConfigFile.h"
#include "prefs/Preferences.h"
#include "support/TempDir.h"

/// A configuration directory and a daemon's preferences in it. They lead to no router and no proxy: those at
/// the usual ports belong to whoever runs the tests.
class Settings {
public:
	Settings() { Start(); }
	~Settings() { End(); }
	Settings(const Settings&) = delete;
	Settings& operator=(const Settings&) = delete;

	/// Ends the preferences without saving, as the daemon does, and loads what the files hold.
	void Restart()
	{
		End();
		Start();
	}

	/// Starts with other files in the directory.
	void RestartWith(const std::string& file, const std::string& content)
	{
		End();
		WriteWholeFile(File(file), content);
		Start();
	}

	[[nodiscard]] std::string File(const std::string& name) const { return m_dir.File(name); }
	[[nodiscard]] std::string Content(const std::string& name) const { return ReadWholeFile(File(name)); }
	[[nodiscard]] CPreferences& Prefs() { return *m_prefs; }

private:
	void Start()
	{
		const wxString dir = wxString::FromUTF8(m_dir.File(""));
		wxConfigBase::Set(CConfigFile::Open(dir + "orvex.conf").release());
		CPreferences::CreateConfigItems(dir);
		CPreferences::LoadAllItems(*wxConfigBase::Get());
		m_prefs = std::make_unique<CPreferences>(dir);
		if (CPreferences::I2PSamTcpPort == 7656) {
			CPreferences::I2PSamTcpPort = 1;
		}
		if (CPreferences::I2PProxyPort == 4444) {
			CPreferences::I2PProxyPort = 1;
		}
	}

	void End()
	{
		m_prefs.reset();
		delete wxConfigBase::Set(nullptr);
		CPreferences::ClearConfigItems();
	}

	TempDir m_dir;
	std::unique_ptr<CPreferences> m_prefs;
};
