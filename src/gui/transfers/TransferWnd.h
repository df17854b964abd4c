#pragma once

#include <memory>

#include "gui/clients/LazyPage.h"

class CCategoryTabs;
class CDownloadListCtrl;
class CFoldingPane;
class CSourceListCtrl;

/// The downloads, and below them where they come from.
class CTransferWnd : public CLazyPage {
public:
	CTransferWnd(wxWindow* parent, CMirror& mirror);
	~CTransferWnd() override;

	/// The category that the user looks at, which new downloads get.
	[[nodiscard]] unsigned GetCategory() const;

private:
	void ShowChanges(const MirrorChanges& changes) override;
	void ShowFilesCount();
	void ShowSourcesCount();

	CDownloadListCtrl* m_downloadList = nullptr; ///< the toolkit's, as is the other list
	CSourceListCtrl* m_sourceList = nullptr;
	std::unique_ptr<CCategoryTabs> m_tabs;
	std::unique_ptr<CFoldingPane> m_sourcesPane;
};
