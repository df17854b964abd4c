// The start of the daemon. Its order is binding: later steps lean on earlier ones.

#include <cstdio>

#include <wx/config.h>
#include <wx/socket.h>

#include "app/ConfigDirectory.h"
#include "app/ConfigFile.h"
#include "app/InstanceLock.h"
#include "app/LoggerTarget.h"
#include "daemon/core/FirstRun.h"
#include "daemon/core/LogKinds.h"
#include "daemon/core/TarvoApp.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "data/ConsolePassword.h"
#include "data/Language.h"
#include "data/Version.h"
#include "libs/common/Format.h"
#include "libs/common/TerminateHandler.h"
#include "libs/platform/Clock.h"

bool CtarvoApp::OnInit()
{
	wxSocketBase::Initialize();
	delete wxLog::SetActiveTarget(new CLoggerTarget);
	InstallVarkDebugTerminateHandler();

	const bool hasSettings = UseConfigDir() && TakeLock() && OpenConfiguration() && OpenLog();
	if (!hasSettings) {
		return false;
	}
	LoadSettings();
	glob_prefs = std::make_unique<CPreferences>(m_configDir);
	if (!UseDirectory(CPreferences::TempDir, "temp", "Temp") ||
	    !UseDirectory(CPreferences::IncomingDir, "incoming", "Incoming")) {
		return false;
	}
	SetOnlineSigFiles();
	CheckLocale();
	if (!ConfigureEC()) {
		return false;
	}
	WelcomeNewVersion();
	ConvertOldLanguage();

	statistics = std::make_unique<CStatistics>(
	    StatisticsFile(CPath(m_configDir + "statistics.dat"), *wxConfigBase::Get()), platform::MonotonicNow);
	knownfiles = std::make_unique<CKnownFileList>(m_configDir);
	wxString message;
	if (!InitNetwork(message)) {
		AddLogLine("\n" + message, LOG_CONSOLE);
	}
	CThreadScheduler::Start();
	m_runState = RUN_STATE_RUNNING;
	StartWebServer();
	return true;
}

bool CtarvoApp::UseConfigDir()
{
	m_logger.SetEcho(true); // there is no log file yet
	if (m_commandLine.logStdout) {
		AddLogLine(m_commandLine.daemonFork ? _("Daemon will fork to background - log to stdout disabled")
		                                    : _("Logging to stdout enabled"));
	}
	AddLogLine("Initialising " + GetFullVersion(DAEMON_NAMES));
	m_configDir = ChooseConfigDir(m_commandLine.configDir);
	const WantedDirectory directory{
	    .description = "configuration", .path = CPath(m_configDir), .alternative = "", .isPrivate = true};
	const auto alert = [this](const auto&... arguments) { return ShowAlert(arguments...); };
	return CheckDirectory(directory, alert).IsOk();
}

bool CtarvoApp::TakeLock()
{
	const std::optional<int> exitCode =
	    TakeInstanceLock(m_instanceLock, DAEMON_NAMES, m_configDir, m_commandLine);
	if (exitCode) {
		m_startResult = *exitCode;
		return false;
	}
	if (!m_commandLine.pidFile.empty()) {
		m_pidFile.Write(m_commandLine.pidFile);
	}
	return true;
}

bool CtarvoApp::OpenConfiguration()
{
	if (m_commandLine.resetConfig) {
		ResetConfiguration(m_configDir, DAEMON_NAMES.configFile);
	}
	auto config = CConfigFile::Open(m_configDir + DAEMON_NAMES.configFile);
	const bool isOpen = config != nullptr;
	delete wxConfigBase::Set(config.release());
	return isOpen;
}

bool CtarvoApp::OpenLog()
{
	const wxString path = m_configDir + DAEMON_NAMES.logFile;
	if (CPath::FileExists(path)) {
		CPath::BackupFile(CPath(path), ".bak");
	}
	if (!m_logger.OpenLogfile(path)) {
		std::fputs("ERROR: unable to open log file\n", stderr);
		return false;
	}
	m_logger.SetEcho(m_commandLine.logStdout && !m_commandLine.daemonFork);
	return true;
}

void CtarvoApp::LoadSettings()
{
	CPreferences::CreateConfigItems(m_configDir);
	CPreferences::LoadAllItems(*wxConfigBase::Get());
	if (m_commandLine.webServerPath) {
		CPreferences::WebPath = *m_commandLine.webServerPath;
		AddLogLine(CFormat("\nUsing tarvoweb in '%s'.") % CPreferences::WebPath, LOG_CONSOLE);
	}
}

bool CtarvoApp::UseDirectory(CPath& setting, const wxString& description, const wxString& standardName)
{
	const WantedDirectory directory{
	    .description = description, .path = setting, .alternative = m_configDir + standardName};
	const auto alert = [this](const auto&... arguments) { return ShowAlert(arguments...); };
	setting = CheckDirectory(directory, alert);
	return setting.IsOk();
}

void CtarvoApp::CheckLocale()
{
	InitLocale(m_locale, GetLanguageId(CPreferences::Language));
	if (!m_locale.IsOk()) {
		AddLogLine(_("The selected locale seems not to be installed on your box. (Note: I'll try to set it "
		             "anyway)"));
	}
}

bool CtarvoApp::ConfigureEC()
{
	if (!m_commandLine.ecConfig) {
		return true;
	}
	AddLogLine(_("\nEC configuration"), LOG_CONSOLE);
	const std::optional<wxString> digest = GetPassword();
	if (!digest) {
		AddLogLine(_("No password was given."), LOG_CRITICAL_CONSOLE);
		return false;
	}
	CPreferences::ECPassword = *digest;
	CPreferences::AcceptExternalConnections = true;
	if (!CPreferences::SavePreferences()) {
		return false;
	}
	AddLogLine(_("Password set and external connections enabled."), LOG_CONSOLE);
	return true;
}

void CtarvoApp::WelcomeNewVersion()
{
	if (RememberVersion(CPath(m_configDir + "lastversion"), PROGRAM_VERSION)) {
		ShowAlert(GetFirstRunText(PROGRAM_VERSION), _("Info"), wxOK | wxCENTRE | wxICON_ERROR);
	}
}

void CtarvoApp::ConvertOldLanguage()
{
	const wxString& language = CPreferences::Language;
	if (!language.empty() && language[0] >= '0' && language[0] <= '9') { // older versions stored a number
		CPreferences::Language.clear();
		CPreferences::SavePreferences();
		ShowAlert(_("Your locale has been changed to System Default due to a configuration change. Sorry."),
		    _("Info"), wxOK | wxCENTRE | wxICON_ERROR);
	}
}

void CtarvoApp::StartWebServer()
{
	if (CPreferences::WebEnabled &&
	    !m_webServer.Start(CPreferences::WebPath, m_configDir + DAEMON_NAMES.configFile)) {
		ShowAlert(
		    _("You requested to run web server on startup, but the orvexweb binary cannot be run. Please "
		      "install the package containing Orvex web server, or compile Orvex using "
		      "--enable-webserver and run make install"),
		    _("ERROR"), wxOK | wxICON_ERROR);
	}
}

void CtarvoApp::OnI2PReady()
{
	CheckNewVersion();
}
