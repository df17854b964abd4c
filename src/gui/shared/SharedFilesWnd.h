#pragma once

#include <memory>

#include <wx/panel.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"

class CFoldingPane;
class CMirror;
class CSharedFilePeersListCtrl;
class CSharedFilesCtrl;

/// What this daemon shares, and with whom.
class CSharedFilesWnd : public wxPanel, private CObserver<MirrorChanges> {
public:
	CSharedFilesWnd(wxWindow* parent, CMirror& mirror);
	~CSharedFilesWnd() override;

private:
	void MakeControls();
	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;
	void SelectionUpdated();
	void ShowPeers();
	void ShowShare(int barId, int textId, uint64_t now, uint64_t total, const wxString& text);

	CMirror& m_mirror;
	CSharedFilesCtrl* m_sharedfilesctrl = nullptr; ///< the toolkit's, as is the other list
	CSharedFilePeersListCtrl* m_peerslistctrl = nullptr;
	std::unique_ptr<CFoldingPane> m_peersPane;
};
