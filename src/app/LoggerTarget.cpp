/*
 * Passes the toolkit's messages on to AddLogLine, except for debug and trace output.
 */
#include "app/LoggerTarget.h"

#include "libs/common/Log.h"

void CLoggerTarget::DoLogTextAtLevel(wxLogLevel level, const wxString& msg)
{
	if (level != wxLOG_Debug && level != wxLOG_Trace) {
		// Graver levels have smaller numbers, so errors and warnings pass this test and
		// wxLOG_Message doesn't.
		AddLogLine(msg, {.critical = level <= wxLOG_Warning});
	}
}
