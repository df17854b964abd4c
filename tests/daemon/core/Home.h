#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "router/Router.h"
#include "support/Program.h"
#include "support/TempDir.h"

/// "secret"
inline const std::string PASSWORD_DIGEST = "5EBE2294ECD0E0F08EAB7690D2A6EE69";

/// A port on which nobody listens.
inline constexpr const char* NOWHERE = "1";

using Values = std::map<std::string, std::string>; // by key, such as "i2p/I2PProxyPort"

/// A configuration directory with a password in it, for the daemons of a test. Whoever runs the tests may
/// have an Orvex and a router of his own, so a test's daemon has all its settings from here: it listens on a
/// free port of this machine alone, and finds a router and a proxy only where the test names them.
class Home {
public:
	explicit Home(Values settings = {})
	{
		settings.merge(Values{
		    {"ExternalConnect/AcceptExternalConnections", "1"},
		    {"ExternalConnect/ECAddress", "127.0.0.1"},
		    {"ExternalConnect/ECPassword", PASSWORD_DIGEST},
		    {"ExternalConnect/ECPort", "0"},
		    {"i2p/I2PProxyPort", NOWHERE},
		    {"i2p/I2PSamTcpPort", NOWHERE},
		    {"i2p/I2PServerInternal", "0"},
		    {"Pelda/IncomingDir", File("Incoming")},
		});
		std::string content;
		std::string group;
		for (const auto& [key, value] : settings) { // the keys of a group stand together
			const std::size_t slash = key.find('/');
			if (group != key.substr(0, slash)) {
				group = key.substr(0, slash);
				content += "[" + group + "]\n";
			}
			content += key.substr(slash + 1) + "=" + value + "\n";
		}
		WriteWholeFile(File("orvex.conf"), content);
	}

	[[nodiscard]] std::string File(const std::string& name) const { return m_dir.File(name); }
	[[nodiscard]] std::string Content(const std::string& name) const { return ReadWholeFile(File(name)); }
	/// Where remote controls reach the daemon that lives here, as soon as they can.
	[[nodiscard]] uint16_t WaitForRemotePort(const std::function<bool()>& isDaemonOver = {}) const
	{
		const std::string line = LogFile(File("logfile")).WaitFor("(ECServer) listening on ", isDaemonOver);
		return static_cast<uint16_t>(std::stoi(line.substr(line.rfind(':') + 1)));
	}
	/// The arguments of a daemon that lives here.
	[[nodiscard]] std::vector<std::string> With(std::vector<std::string> arguments) const
	{
		arguments.push_back("--config-dir=" + m_dir.Path().string());
		return arguments;
	}

private:
	TempDir m_dir;
};

/// Of a router for FastDaemons: they give its keys less rest.
inline constexpr RouterManners FAST_MANNERS{.keyEnd = RouterManners().keyEnd / FastDaemons::SPEED,
    .callEnd = RouterManners().callEnd / FastDaemons::SPEED,
    .wayEnd = RouterManners().wayEnd / FastDaemons::SPEED};

/// For a daemon that uses this router.
[[nodiscard]] inline Values SettingsFor(const Router& router)
{
	return {{"i2p/I2PSamTcpPort", std::to_string(router.GetPort())}};
}
