#pragma once

#include <map>
#include <vector>

#include <wx/panel.h>
#include <wx/string.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"

class CKadDlg;
class CKadInfo;
class CLogView;
class CMirror;
class CServerPage;

/// The networks: servers, Kad, and the log.
class CServerWnd : public wxPanel, private CObserver<MirrorChanges> {
public:
	CServerWnd(wxWindow* parent, CMirror& mirror);

	/// Lines of this program's own log. The daemon's come with its answers.
	void AddLogLines(const std::vector<wxString>& lines);

private:
	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;

	void PlaceSash();
	/// Shows the networks that are switched on.
	void ArrangeNetworks();
	/// Where the daemon finds servers and nodes.
	void ShowAddresses();

	CMirror& m_mirror;
	std::map<int, wxString> m_addresses; ///< by their fields, as the daemon last told them
	// The toolkit's.
	CServerPage* m_serverPage = nullptr;
	CKadDlg* m_kadPage = nullptr;
	CLogView* m_log = nullptr;
	CKadInfo* m_kadInfo = nullptr;
};
