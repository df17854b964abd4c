/*
 * Collects log lines until there is a viewer, then hands them over in order and passes on each new
 * one; an empty viewer makes it collect again.
 */
#include "gui/window/GuiLogger.h"

#include <utility>

void CGuiLogger::SetViewer(Viewer viewer)
{
	m_viewer = std::move(viewer);
	if (m_viewer) {
		for (const wxString& line : std::exchange(m_unseen, {})) {
			m_viewer(line);
		}
	}
}

wxString CGuiLogger::GetAlarms() const
{
	const wxString headEnd = wxString(SPEAKER) + ": ";
	wxString alarms;
	for (const wxString& line : m_unseen) {
		if (line.StartsWith("!")) {
			// Leaves only what follows the speaker's name.
			alarms += line.Mid(line.find(headEnd) + headEnd.length());
		}
	}
	return alarms.Trim();
}

void CGuiLogger::OnLineForView(const wxString& line)
{
	if (m_viewer) {
		m_viewer(line);
	} else {
		m_unseen.push_back(line);
	}
}
