#pragma once

#include <set>

#include "gui/list/ObjectList.h"
#include "gui/mirror/SearchFile.h"
#include "gui/search/SearchFilter.h"

class CMirror;

/// What one search has found. A file with several names is one row, below which the names can be shown.
class CSearchListCtrl : public CObjectList<CSearchFile> {
public:
	struct Commands {
		std::function<unsigned()> getCategory; ///< for downloads
		std::function<void(const wxString& text)> searchFor;
		std::function<void(const CSearchListCtrl& list)> shareLayout; ///< with the other searches
	};

	CSearchListCtrl(wxWindow* parent, CMirror& mirror, uint32_t search, Commands commands);

	[[nodiscard]] uint32_t GetSearchId() const { return m_search; }
	/// Results that the filter hides.
	[[nodiscard]] std::size_t GetHiddenCount() const;

	void SetFilter(const CSearchFilter& filter);
	/// As UpdateItems, and so that names follow the file that they belong to.
	void UpdateResults(const std::vector<uint64_t>& results);

	void DownloadSelected(unsigned category);

private:
	[[nodiscard]] const CSearchFile* FindResult(RowId row) const;
	[[nodiscard]] bool IsShown(const CSearchFile& result) const override;
	[[nodiscard]] RowId GetParentRow(const CSearchFile& result) const override;
	[[nodiscard]] wxColour GetTextColour(const CSearchFile& result) const override;
	[[nodiscard]] wxString GetBranchState(RowId row) const override;
	void FillMenu(wxMenu& menu) override;
	void OnLayoutChanged() override { m_commands.shareLayout(*this); }
	void DrawName(CListCell& cell, const CSearchFile& result) const;

	void BindCommands();
	void OnActivated();
	void OnCharKey(wxKeyEvent& event);
	void ShowNames(const CSearchFile& result, bool isShown);
	std::vector<CListColumn<CSearchFile>> GetColumns() const;

	CMirror& m_mirror;
	uint32_t m_search;
	Commands m_commands;
	CSearchFilter m_filter;
	std::set<uint32_t> m_expanded; ///< whose names are shown
};

[[nodiscard]] wxString GetSourcesText(const CSearchFile& result);
