#pragma once

#include <atomic>
#include <ctime>
#include <string>

#include <wx/event.h>
#include <wx/file.h>

#include "libs/common/Log.h"

/// One log line on its way to the main thread.
class CLoggingEvent : public wxEvent {
public:
	CLoggingEvent(const wxString& text, const LogOptions& options);

	[[nodiscard]] const wxString& GetText() const { return m_text; }
	[[nodiscard]] const LogOptions& GetOptions() const { return m_options; }
	[[nodiscard]] wxEvent* Clone() const override { return new CLoggingEvent(*this); }

private:
	wxString m_text;
	LogOptions m_options;
};

/// The program's log. From its construction on it takes every line of AddLogLine, and it writes them on the
/// main thread, each with its time. The application owns the only one and creates it first.
class CLogger : public wxEvtHandler, public LogSink {
public:
	CLogger();
	~CLogger() override;
	CLogger(const CLogger&) = delete;
	CLogger& operator=(const CLogger&) = delete;

	void OnLogLine(const wxString& text, const LogOptions& options) override;

	/// Empties the file, then writes what was logged while none was open.
	[[nodiscard]] bool OpenLogfile(const wxString& path);
	/// Lines of other threads that still wait are written first.
	void CloseLogfile();
	/// Empty when no log file is open.
	[[nodiscard]] const wxString& GetLogfileName() const { return m_fileName; }

	/// Prints every line on standard output as well.
	void SetEcho(bool on) { m_echo = on; }

private:
	void OnLoggingEvent(const CLoggingEvent& event);
	void Write(const wxString& text, const LogOptions& options);
	void DoLine(const wxString& line, bool toStdout);
	void FlushApplogBuffer();
	[[nodiscard]] const wxString& TimeStamp();

	wxFile m_file;
	wxString m_fileName;
	std::string m_pending;        ///< UTF-8 that is not in the file yet
	std::size_t m_lostLines = 0;  ///< that found no room in m_pending
	std::time_t m_stampTime = -1; ///< the second that m_stamp shows
	wxString m_stamp;
	bool m_echo = false;
};
