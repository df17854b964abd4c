/*
 * Derives logins from what the daemon leaves in its configuration folder: the address from one
 * file, the password from its settings. If either file can't be used, there is no login.
 */
#include "gui/window/OwnDaemon.h"

#include "app/ConfigFile.h"
#include "app/ProgramNames.h"
#include "libs/common/Number.h"
#include "libs/common/TextFile.h"
#include "prefs/Preferences.h"

namespace {

CPath AddressFile(const wxString& configDir)
{
	return CPath(configDir + REMOTE_ADDRESS_FILE);
}

} // namespace

std::optional<CoreLogin> FindOwnDaemon(const wxString& configDir)
{
	CTextFile file;
	if (!file.Open(AddressFile(configDir), CTextFile::read)) {
		return std::nullopt;
	}
	const wxString address = file.GetNextLine();
	// Splits at the last colon, so a host may contain some itself; without any colon the host is
	// empty and the address is refused.
	const wxString host = address.BeforeLast(':');
	const auto port = ReadNumber<uint16_t>(address.AfterLast(':').utf8_string());
	const wxString settingsFile = configDir + DAEMON_NAMES.configFile;
	if (host.empty() || !port || !CPath(settingsFile).FileExists()) {
		return std::nullopt;
	}
	const std::unique_ptr<CConfigFile> settings = CConfigFile::Open(settingsFile);
	if (!settings) {
		return std::nullopt;
	}
	return CoreLogin{.host = host == "0.0.0.0" ? wxString("127.0.0.1") : host,
	    .port = *port,
	    .password = settings->Read("/ExternalConnect/ECPassword", ""),
	    .remember = false};
}

time_t GetStartOfOwnDaemon(const wxString& configDir)
{
	return AddressFile(configDir).GetModificationTime();
}

CoreLogin RenewLogin(CoreLogin login, const wxString& password, uint32_t oldPort)
{
	if (!password.empty()) {
		login.password = password;
	}
	// With an old port of 5000, a login to 5000 gets the new port, but one to 6000 stays.
	if (login.port == oldPort) {
		login.port = static_cast<uint16_t>(CPreferences::ECPort);
	}
	return login;
}
