#pragma once

#include <wx/panel.h>

class CMirror;
struct NetworkDisplay;

enum { IDW_STATUS_POPUP = 10001 };

/// The row at the foot of the main window: the last event, users, rates and networks.
class CStatusRow : public wxPanel {
public:
	CStatusRow(wxWindow* parent, const CMirror& mirror);

	/// What has changed since the last call.
	void ShowStatistics();
	void ShowNetworks(const NetworkDisplay& display);
	/// @param text the first line is shown, the whole text when the pointer rests on it
	void ShowEvent(const wxString& text);

private:
	void SetText(wxWindow& label, const wxString& text);

	const CMirror& m_mirror;
	int m_transferPicture = -1;
	std::string m_networkPicture;
	// The toolkit's.
	wxWindow* m_event;
	wxWindow* m_users;
	wxWindow* m_rates;
	wxWindow* m_networks;
};
