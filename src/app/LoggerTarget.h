#pragma once

#include <wx/log.h>

/// Turns the toolkit's own messages into lines of our log; its errors and warnings become critical ones.
class CLoggerTarget : public wxLog {
public:
	/// Also switches the toolkit's time stamps off: every log line has one.
	CLoggerTarget() { DisableTimestamp(); }

protected:
	void DoLogTextAtLevel(wxLogLevel level, const wxString& msg) override;
};
