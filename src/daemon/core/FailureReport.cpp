// What the process tells when something goes wrong in the program itself.

#include <cstdio>
#include <cstdlib>

#include <wx/thread.h>

#include "app/Guard.h"
#include "daemon/core/TarvoDaemonApp.h"
#include "libs/common/TerminateHandler.h"
#include "libs/platform/Backtrace.h"
#include "libs/platform/System.h"

bool CtarvoDaemonApp::OnExceptionInMainLoop()
{
	RunGuarded("Handling an event", [] { throw; });
	return true;
}

void CtarvoDaemonApp::OnAssertFailure(
    const wxChar* file, int line, const wxChar* function, const wxChar* condition, const wxChar* message)
{
	ReportAssertion(file, line, function, condition, message);
	if (wxThread::IsMain() && IsRunning()) {
		wxAppConsole::OnAssertFailure(file, line, function, condition, message);
	}
}

/// A crash may have come while memory was taken: whoever takes some here waits for ever.
void CtarvoDaemonApp::OnFatalException()
{
	platform::EndProcessAfter(10); // nobody may be reading what we write
	std::fprintf(stderr, "\tOrvex Version: %s\n\tbacktrace:\n", m_fullVersion.c_str());
	platform::WriteBacktrace();
	std::abort();
}
