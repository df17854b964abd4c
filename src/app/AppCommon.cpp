/*
 * Brings a program from its parsed command line to an open configuration file and log, and later
 * lets it hand on its place or end. InitCommon has to succeed first, because AddLinksFromFile and
 * GiveUpPlace work with what it sets up. Once GiveUpPlace has emptied m_handover, AddLinksFromFile
 * does nothing more.
 */
#include "app/AppCommon.h"

#include <cstdlib>

#include <wx/app.h>

#include "app/ConfigFile.h"
#include "app/InstanceLock.h"
#include "app/Logger.h"
#include "app/Saver.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"

std::optional<int> CtarvoAppCommon::InitCommon(CLogger& logger, const AlertFunction& alert)
{
	wxTheApp->SetAppName("Orvex"); // names the usual configuration directory
	m_configDir = ChooseConfigDir(m_commandLine.configDir);
	logger.SetEcho(true); // there is no log file yet
	if (m_commandLine.logStdout) {
		AddLogLine(m_commandLine.daemonFork ? "Daemon will fork to background - log to stdout disabled"
		                                    : "Logging to stdout enabled");
	}
	AddLogLine("Initialising " + GetFullVersion());

	if (!CheckDirectory({"configuration", CPath(m_configDir), wxString(), true}, alert).IsOk()) {
		return EXIT_FAILURE;
	}
	// An exit code ends the start here, before the pid file, the reset and the configuration file
	// are touched.
	if (const std::optional<int> exitCode =
	        TakeInstanceLock(m_instanceLock, m_names, m_configDir, m_commandLine)) {
		return exitCode;
	}
	m_handover.emplace(m_configDir, m_names);
	if (!m_commandLine.pidFile.empty()) {
		m_pidFile.Write(m_commandLine.pidFile);
	}
	// Before Open, which then finds no file and begins with empty settings.
	if (m_commandLine.resetConfig) {
		ResetConfiguration(m_configDir, m_names.configFile);
	}
	std::unique_ptr<CConfigFile> config = CConfigFile::Open(m_configDir + m_names.configFile);
	if (!config) {
		return EXIT_FAILURE;
	}
	m_config = config.release();
	const std::unique_ptr<wxConfigBase> previous(wxConfigBase::Set(m_config)); // the toolkit owns it now
	if (!logger.BeginLogfile(m_configDir + m_names.logFile)) {
		return EXIT_FAILURE;
	}
	logger.SetEcho(m_commandLine.logStdout && !m_commandLine.daemonFork);
	return std::nullopt;
}

void CtarvoAppCommon::AddLinksFromFile(const CLinkHandover::Receiver& receiver)
{
	if (m_handover) {
		m_instanceLock.Renew(ToNativePath(m_configDir + m_names.lockFile));
		m_handover->AddLinksFromFile(receiver);
	}
}

void CtarvoAppCommon::GiveUpPlace()
{
	// Flush writes while the lock is still held; Unlock comes last because another process may
	// write from then on.
	CSaver::patience = CSaver::ENDLESS;
	m_config->Flush();
	m_config->GiveUp();
	m_handover.reset();
	m_instanceLock.Unlock();
}

void CtarvoAppCommon::LeaveAtOnce()
{
	m_pidFile.Remove();
	// No destructors run, so the pid file has to go first.
	std::_Exit(EXIT_SUCCESS);
}
