#include "daemon/remote/StrangerLog.h"

#include <algorithm>

#include <wx/intl.h>

#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr unsigned MAX_LINES = 24;  ///< a few failed logins
constexpr unsigned LOGIN_LINES = 2; ///< of a connection, and of who asks to log in

} // namespace

void CStrangerLog::Add(const wxString& line)
{
	if (!m_minute.IsRunning()) {
		m_minute.CallAfter(std::chrono::minutes(1));
	}
	if (++m_lines <= MAX_LINES) {
		AddLogLine(line);
	}
}

void CStrangerLog::OnLogin()
{
	m_lines -= std::min(m_lines, LOGIN_LINES);
}

void CStrangerLog::SumUp()
{
	if (m_lines > MAX_LINES) {
		AddLogLine(CFormat(_("%u more lines about remote controls without a login were left out.")) %
		               (m_lines - MAX_LINES),
		    LOG_CRITICAL);
	}
	m_lines = 0;
}
