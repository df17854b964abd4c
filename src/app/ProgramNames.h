#pragma once

/// What the two programs call themselves and their files in the configuration directory.
struct ProgramNames {
	const char* appName;
	const char* configFile;
	const char* logFile;
	const char* lockFile;
	const char* takenLinksFile; ///< of those that wait for either program
	bool hasWindow;             ///< which shows itself when somebody starts the program a second time
};

inline constexpr ProgramNames DAEMON_NAMES{
    "OrvexD", "orvex.conf", "logfile", "varkLock", "ED2KLinks_read", false};
inline constexpr ProgramNames GUI_NAMES{
    "OrvexGUI", "remote.conf", "remotelogfile", "varkLockRGUI", "ED2KLinks_readRGUI", true};

/// Where the daemon tells the window of its own user how to reach it.
inline constexpr const char* REMOTE_ADDRESS_FILE = "remoteaddress";
