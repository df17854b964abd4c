#pragma once

#include <wx/panel.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"

class CMirror;
class CVarkTreeCtrl;
class wxTreeItemId;
struct CStatTreeItemBase;

/// The daemon's statistics as a tree and as graphs.
class CStatisticsDlg : public wxPanel, private CObserver<MirrorChanges> {
public:
	CStatisticsDlg(wxWindow* parent, CMirror& mirror);

private:
	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;
	void ShowTree();

	const CMirror& m_mirror;
	CVarkTreeCtrl* m_tree = nullptr; ///< the toolkit's
	bool m_isFirstTree = true;
};
