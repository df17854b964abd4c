#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "libs/common/Log.h"

/// Collects what the code under test logs, instead of the program's own log.
class CapturedLog : public CLogSink {
public:
	CapturedLog();
	~CapturedLog() override;
	CapturedLog(const CapturedLog&) = delete;
	CapturedLog& operator=(const CapturedLog&) = delete;

	void OnLogLine(const wxString& text, const LogOptions& options) override;

	[[nodiscard]] std::vector<std::string> Lines() const;
	[[nodiscard]] bool Contains(const std::string& text) const;
	/// Whether one of the lines was critical.
	[[nodiscard]] bool HasAlarm() const;

private:
	CLogSink* m_previous;
	mutable std::mutex m_mutex;
	std::vector<std::string> m_lines;
	bool m_hasAlarm = false;
};

/// Switches one category on for as long as it lives.
class EnabledCategory {
public:
	explicit EnabledCategory(LogCategory category);
	~EnabledCategory();
	EnabledCategory(const EnabledCategory&) = delete;
	EnabledCategory& operator=(const EnabledCategory&) = delete;

private:
	LogCategory m_category;
};
