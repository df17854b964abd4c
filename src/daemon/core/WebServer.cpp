/*
 * Starts and stops the web server as a child process. m_pid links the two: Start sets it, and the
 * termination object, which holds a reference to it, clears it when the child ends. The CWebServer
 * must therefore outlive that object and stay in its place.
 */
#include "daemon/core/WebServer.h"

#include <memory>

#include <wx/intl.h>
#include <wx/utils.h>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Program.h"

namespace {

/// A web server that has not ended by then never will.
constexpr std::chrono::milliseconds PATIENCE(2000);

} // namespace

void CTerminationProcessTarvoweb::OnTerminate(int pid, int status)
{
	m_pidRecord = 0;
	CTerminationProcess::OnTerminate(pid, status);
}

bool CWebServer::Start(const wxString& program, const wxString& configFile)
{
	const wxString option = "--orvex-config-file=" + configFile;
	const wxString command = "\"" + program + "\" \"" + option + "\"";
	m_pid = StartChild({program, option}, std::make_unique<CTerminationProcessTarvoweb>(command, m_pid),
	    ChildOutput::Discarded);
	if (m_pid != 0) {
		AddLogLine(CFormat(_("web server running on pid %d")) % m_pid, LOG_CRITICAL);
	}
	return m_pid != 0;
}

void CWebServer::Stop()
{
	if (m_pid == 0) {
		return;
	}
	AddLogLine(CFormat(_("Terminating orvexweb instance with pid '%ld' ... ")) % m_pid, LOG_CONSOLE);
	// The kill below follows when the signal can't be sent or the 2000 ms run out. m_pid isn't
	// cleared here: that is left to OnTerminate.
	if (wxKill(m_pid, wxSIGTERM) == 0 && platform::WaitForEnd(m_pid, PATIENCE)) {
		return;
	}
	AddLogLine(CFormat(_("Killing orvexweb instance with pid '%ld' ... ")) % m_pid, LOG_CONSOLE);
	if (wxKill(m_pid, wxSIGKILL) != 0) {
		AddLogLine(_("Failed"), LOG_CONSOLE);
	}
}
