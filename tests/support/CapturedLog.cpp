/*
 * Takes the place of the current log sink and keeps the lines for the test to search. A mutex
 * guards them, as other threads may log meanwhile. Nested captures have to end in reverse order,
 * because each puts back the sink it found.
 */
#include "support/CapturedLog.h"

#include <algorithm>

CapturedLog::CapturedLog() : m_previous(SetLogSink(this)) {}

CapturedLog::~CapturedLog()
{
	SetLogSink(m_previous);
}

void CapturedLog::OnLogLine(const wxString& text, const LogOptions& options)
{
	const std::scoped_lock lock(m_mutex);
	m_hasAlarm |= options.critical;
	m_lines.push_back(text.utf8_string());
}

std::vector<std::string> CapturedLog::Lines() const
{
	const std::scoped_lock lock(m_mutex);
	return m_lines;
}

bool CapturedLog::Contains(const std::string& text) const
{
	// Lines locks the mutex itself, so holding it here would deadlock.
	const std::vector<std::string> lines = Lines();
	return std::ranges::any_of(lines, [&](const std::string& line) { return line.find(text) != line.npos; });
}

bool CapturedLog::HasAlarm() const
{
	const std::scoped_lock lock(m_mutex);
	return m_hasAlarm;
}

EnabledCategory::EnabledCategory(LogCategory category) : m_category(category)
{
	SetVerboseLog(true);
	SetLogEnabled(category, true);
}

EnabledCategory::~EnabledCategory()
{
	SetLogEnabled(m_category, false);
	SetVerboseLog(false);
}
