#pragma once

#include <unordered_set>
#include <vector>

#include "gui/clients/EmptyText.h"
#include "gui/list/ObjectList.h"
#include "gui/mirror/PartFile.h"

class CMirror;

/// The list of downloads, those of one category at a time.
class CDownloadListCtrl : public CObjectList<CPartFile> {
public:
	CDownloadListCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror);

	/// Shows the downloads of another category, or others because the view filter has changed.
	/// @param category 0 is all
	void ChangeCategory(unsigned category);
	[[nodiscard]] unsigned GetCategory() const { return m_category; }
	/// These are new, have changed, or are gone.
	void UpdateDownloads(const std::vector<uint64_t>& touched);

	/// Those that the user looks at.
	[[nodiscard]] std::vector<uint64_t> GetCompletedDownloads() const;
	void ClearCompleted();

private:
	[[nodiscard]] bool IsShown(const CPartFile& file) const override;
	[[nodiscard]] wxColour GetTextColour(const CPartFile& file) const override;
	[[nodiscard]] bool IsSortedLive() const override;
	[[nodiscard]] wxString GetTTSText(RowId row) const override;
	void FillMenu(wxMenu& menu) override;

	[[nodiscard]] bool IsUnnumbered(RowId row) const;
	void NoteUnnumbered(const std::vector<uint64_t>& downloads);

	void BindCommands();
	void OnSwapAutomatically();
	void OnActivated();
	void OnDeleteDownloads();
	void OnRename();
	void OnAssignCategory(unsigned category);
	void OnCopyLinks(bool isMagnet) const;
	void ShowFileDetails(RowId download);

	CMirror& m_mirror;
	CEmptyText m_emptyText;
	unsigned m_category = 0;
	std::unordered_set<RowId> m_unnumbered; ///< new ones whose files the daemon is still creating
};
