#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <mutex>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include <wx/event.h>

#include "app/Saver.h"
#include "libs/common/Log.h"
#include "libs/platform/File.h"

/// The program's log. From its construction on it takes every line of AddLogLine and writes them on the main
/// thread, in the order in which they came, each with its time. The application creates it first.
class CLogger : public wxEvtHandler, public CLogSink {
public:
	/// @param speaker stands behind the time of each line
	explicit CLogger(const char* speaker = "");
	~CLogger() override;
	CLogger(const CLogger&) = delete;
	CLogger& operator=(const CLogger&) = delete;

	void OnLogLine(const wxString& text, const LogOptions& options) override;

	/// Empties the file, then writes what was logged while none was open.
	[[nodiscard]] bool OpenLogfile(const wxString& path);
	/// The same, but what was in the file is kept beside it, as "NAME.bak".
	[[nodiscard]] bool BeginLogfile(const wxString& path);
	/// From now on the file begins anew whenever it has so many bytes.
	/// @param onNewFile is told so, and also when Reopen has found none
	void SetLimit(uint64_t bytes, std::function<void()> onNewFile);
	/// Goes on in the file of that name, as somebody may have moved ours away. A missing one is made.
	void Reopen();
	void CloseLogfile();
	/// Empty when no log file is open.
	[[nodiscard]] const wxString& GetLogfileName() const { return m_fileName; }

	/// Prints every line on standard output as well.
	void SetEcho(bool on) { m_echo = on; }

protected:
	/// A line for whoever shows the log, with its line feed. It begins with "!" when it is critical, else
	/// with a blank.
	virtual void OnLineForView(const wxString& /*line*/) {}

private:
	using Line = std::pair<wxString, LogOptions>;

	void WriteWaiting();
	void Write(const Line& line);
	void DoLine(const wxString& line, const LogOptions& options);
	void FlushApplogBuffer();
	[[nodiscard]] bool WritePending();
	void KeepWithinLimit();
	std::error_code GoOn(platform::File::Mode mode);
	[[nodiscard]] const wxString& TimeStamp();

	const char* m_speaker;
	const wxString m_home; ///< of the user; the toolkit tells it on the main thread only
	std::mutex m_mutex;
	std::vector<Line> m_waiting; ///< for the main thread; under the mutex

	platform::File m_file; ///< the saver's own while it runs
	wxString m_fileName;   ///< also while the file can't be opened
	uint64_t m_limit = 0;  ///< bytes; 0 for none
	std::function<void()> m_onNewFile;
	std::string m_pending;       ///< bytes that the file hasn't taken yet; under the mutex
	unsigned m_lostLines = 0;    ///< that found no room in m_pending
	std::time_t m_stampTime = 0; ///< the second that m_stamp shows
	wxString m_stamp;
	bool m_echo = false;
	CSaver m_saver;
};
