#pragma once

#include <wx/string.h>

#include "app/ChildProcess.h"

/// Forgets the process id when the web server has ended, so that nobody sends it signals any more.
class CTerminationProcessTarvoweb : public CTerminationProcess {
public:
	CTerminationProcessTarvoweb(const wxString& command, long& pidRecord)
	    : CTerminationProcess(command), m_pidRecord(pidRecord)
	{
	}
	void OnTerminate(int pid, int status) override;

private:
	long& m_pidRecord;
};

/// The web-server program, which runs beside the daemon when the user wants it.
class CWebServer {
public:
	/// @param configFile of the daemon, where it finds its settings
	[[nodiscard]] bool Start(const wxString& program, const wxString& configFile);
	void Stop();

private:
	long m_pid = 0; ///< 0 while it doesn't run
};
