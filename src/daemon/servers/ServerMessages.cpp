/*
 * Keeps the lines that servers send in one text, cuts it at a line start when too long, and logs
 * each.
 */
#include "daemon/servers/ServerMessages.h"

#include <wx/intl.h>

#include "libs/common/Format.h"
#include "libs/common/Log.h"

void CServerMessages::AddLine(const wxString& message)
{
	m_text += message + "\n";
	if (m_text.length() > LIMIT) {
		m_text = m_text.Right(LIMIT / 2).AfterFirst('\n'); // half, so that this happens rarely
	}
	AddLogLine(CFormat(_("ServerMessage: %s")) % message);
}
