#pragma once

#include <cstdlib>
#include <memory>

#include <wx/app.h>
#include <wx/intl.h>

#include "app/CommandLine.h"
#include "app/Logger.h"
#include "app/PidFile.h"
#include "app/TickClock.h"
#include "daemon/core/CoreSchedule.h"
#include "daemon/core/ServerMessages.h"
#include "daemon/prefs/Preferences.h"
#include "libs/platform/LockFile.h"

class CTimerEvent;

/// The core of the daemon: holds every core object from the start to the end of the process, and everything
/// that there is only one of. Main thread only.
class CtarvoApp : public wxAppConsole {
public:
	enum RunState {
		RUN_STATE_RUNNING = 0,
		RUN_STATE_SHUTTING_DOWN = 1,
		RUN_STATE_STARTING = 2,
	};

	explicit CtarvoApp(CommandLine commandLine);
	~CtarvoApp() override;

	[[nodiscard]] bool IsRunning() const { return m_runState == RUN_STATE_RUNNING; }

	/// Starts everything, in the order of StartUp.cpp. False when the process has only to end, with
	/// GetStartResult.
	bool OnInit() override;
	[[nodiscard]] int GetStartResult() const { return m_startResult; }
	/// Stops what runs and saves what must survive, in the order of ShutDown.cpp.
	void ShutDown();
	/// Deletes what is left.
	int OnExit() override;

protected:
	/// Which socket or timer an event comes from.
	enum EventId { ID_LISTEN_SOCKET = 1, ID_CLIENT_UDP, ID_CORE_TIMER };

	/// Tells the user something that he must know. The result is that of a message box.
	virtual int ShowAlert(const wxString& message, const wxString& title, int flags) = 0;

	void OnCoreTimer(CTimerEvent& event);

	CommandLine m_commandLine;
	std::unique_ptr<CPreferences> glob_prefs;

private:
	// The steps of OnInit; each returns false when the process must end.
	bool UseConfigDir();
	bool TakeLock();
	bool OpenConfiguration();
	bool OpenLog();
	void LoadSettings();
	bool UseDirectory(CPath& setting, const wxString& description, const wxString& standardName);
	void CheckLocale();
	bool ConfigureEC();
	void WelcomeNewVersion();
	void ConvertOldLanguage();
	// And one of ShutDown.
	void BackupConfiguration();

	CLogger m_logger; // first in, last out
	RunState m_runState = RUN_STATE_STARTING;
	const uint64_t m_startTime = GetTickCount64();
	int m_startResult = EXIT_FAILURE;
	wxString m_configDir; ///< ends with a separator
	platform::LockFile m_instanceLock;
	PidFile m_pidFile;
	wxLocale m_locale;

	CCoreSchedule m_schedule;
	bool m_isInCoreTimer = false;
	ServerMessages m_serverMessages;
};
