#pragma once

#include <functional>
#include <vector>

#include <wx/string.h>

#include "libs/ec/cpp/ECCodes.h"

class CMirror;
class CPartFile;
class CVarkNotebook;
class wxCommandEvent;
class wxMenu;
class wxMouseEvent;

/// A tab for each category of downloads, with a menu for all downloads in it.
class CCategoryTabs {
public:
	/// @param notebook has only tabs; the list stands below them
	/// @param onChange the user looks at another category, or at others of its downloads
	CCategoryTabs(CVarkNotebook& notebook, CMirror& mirror, std::function<void()> onChange);

	/// 0 is all.
	[[nodiscard]] unsigned GetCategory() const;
	/// Where the category of the selected tab stands now, also when the tabs are older than the categories.
	[[nodiscard]] unsigned FindCategory() const;

	/// After the categories have changed.
	void UpdateTabs();
	/// After the downloads have changed.
	void UpdateCatTabTitles();

private:
	void OnTabRightDown(wxMouseEvent& event);
	void FillMenu(wxMenu& menu);
	/// Those that the selected tab shows.
	[[nodiscard]] std::vector<const CPartFile*> GetDownloads() const;
	void OnMenuCommand(wxCommandEvent& event);
	void OnViewFilterCommand(int filter);
	void OnAddCategory();
	void OnRemoveCategory();
	void OnCategoryStatusCommand(ECOpCode command);

	CVarkNotebook& m_notebook;
	CMirror& m_mirror;
	std::function<void()> m_onChange;
	std::vector<wxString> m_categories; ///< the titles of those that have a tab
};
