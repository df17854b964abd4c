#pragma once

#include <memory>

#include "gui/clients/LazyPage.h"

class CFoldingPane;
class CSharedFilePeersListCtrl;
class CSharedFilesCtrl;

/// What this daemon shares, and with whom.
class CSharedFilesWnd : public CLazyPage {
public:
	CSharedFilesWnd(wxWindow* parent, CMirror& mirror);
	~CSharedFilesWnd() override;

private:
	void MakeControls();
	void ShowChanges(const MirrorChanges& changes) override;
	void SelectionUpdated();
	void ShowPeers();
	/// @return whether the text is another one
	bool ShowShare(int barId, int textId, uint64_t now, uint64_t total, const wxString& text);
	void MakeRoom();

	CSharedFilesCtrl* m_sharedfilesctrl = nullptr; ///< the toolkit's, as is the other list
	CSharedFilePeersListCtrl* m_peerslistctrl = nullptr;
	std::unique_ptr<CFoldingPane> m_peersPane;
};
