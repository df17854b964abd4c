#include "daemon/core/ServerMessages.h"

void CServerMessages::AddLine(const wxString& message)
{
	m_text += message + "\n";
	if (m_text.length() > LIMIT) {
		m_text = m_text.Right(LIMIT / 2).AfterFirst('\n'); // half, so that this happens rarely
	}
}
