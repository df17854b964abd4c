#pragma once

#include <wx/panel.h>

class CMirror;
class CServerListCtrl;
struct MirrorChanges;

/// The known servers, and how one gets others.
class CServerPage : public wxPanel {
public:
	CServerPage(wxWindow* parent, CMirror& mirror);

	void ShowNews(const MirrorChanges& changes);

private:
	void MakeControls();
	void ShowServerCount();
	void AllowDisconnect();
	void OnAddServer();
	void OnFetchServerList();

	CMirror& m_mirror;
	CServerListCtrl* m_serverlistview = nullptr; ///< the toolkit's
};
