#include "daemon/core/WebServer.h"

#include <memory>

#include <wx/intl.h>
#include <wx/utils.h>

#include "daemon/core/LogKinds.h"
#include "libs/common/Format.h"

void CTerminationProcessTarvoweb::OnTerminate(int pid, int status)
{
	m_pidRecord = 0;
	CTerminationProcess::OnTerminate(pid, status);
}

bool WebServer::Start(const wxString& program, const wxString& configFile)
{
	const wxString option = "--orvex-config-file=" + configFile;
	const wxString command = "\"" + program + "\" \"" + option + "\"";
	m_pid = StartChild({program, option}, std::make_unique<CTerminationProcessTarvoweb>(command, m_pid),
	    ChildOutput::Discarded);
	if (m_pid != 0) {
		AddLogLine(CFormat("web server running on pid %d") % m_pid, LOG_CRITICAL);
	}
	return m_pid != 0;
}

void WebServer::Stop()
{
	if (m_pid == 0) {
		return;
	}
	AddLogLine(CFormat("Terminating orvexweb instance with pid '%ld' ... ") % m_pid, LOG_CONSOLE);
	if (wxKill(m_pid, wxSIGTERM) == 0) {
		return;
	}
	AddLogLine(CFormat("Killing orvexweb instance with pid '%ld' ... ") % m_pid, LOG_CONSOLE);
	if (wxKill(m_pid, wxSIGKILL) != 0) {
		AddLogLine(_("Failed"), LOG_CONSOLE);
	}
}
