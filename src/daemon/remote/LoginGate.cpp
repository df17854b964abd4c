/*
 * Keeps the end of each caller's pause, and drops those that are over at the next wrong password.
 */
#include "daemon/remote/LoginGate.h"

#include <algorithm>

using std::chrono::milliseconds;

milliseconds CLoginGate::GetPause(const wxString& caller, milliseconds now) const
{
	const auto end = m_ends.find(caller);
	return end == m_ends.end() ? milliseconds(0) : std::max(end->second - now, milliseconds(0));
}

void CLoginGate::OnWrongPassword(const wxString& caller, milliseconds now)
{
	std::erase_if(m_ends, [now](const auto& entry) { return entry.second <= now; });
	// A further wrong password starts the pause afresh.
	m_ends[caller] = now + m_pause;
}
