#pragma once

#include <memory>

#include <wx/panel.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"

class CCategoryTabs;
class CDownloadListCtrl;
class CFoldingPane;
class CMirror;
class CSourceListCtrl;

/// The downloads, and below them where they come from.
class CTransferWnd : public wxPanel, private CObserver<MirrorChanges> {
public:
	CTransferWnd(wxWindow* parent, CMirror& mirror);
	~CTransferWnd() override;

	/// The category that the user looks at, which new downloads get.
	[[nodiscard]] unsigned GetCategory() const;

private:
	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;
	void ShowFilesCount();
	void ShowSourcesCount();

	CMirror& m_mirror;
	CDownloadListCtrl* m_downloadList = nullptr; ///< the toolkit's, as is the other list
	CSourceListCtrl* m_sourceList = nullptr;
	std::unique_ptr<CCategoryTabs> m_tabs;
	std::unique_ptr<CFoldingPane> m_sourcesPane;
};
