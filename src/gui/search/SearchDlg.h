#pragma once

#include <chrono>
#include <map>

#include <wx/panel.h>
#include <wx/timer.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"
#include "gui/search/SearchForm.h"

class CMirror;
struct ConnectionState;
class CSearchListCtrl;
class CVarkNotebook;

/// Searches, each in a tab of its own.
class CSearchDlg : public wxPanel, private CObserver<MirrorChanges> {
public:
	CSearchDlg(wxWindow* parent, CMirror& mirror);

	/// With the other parameters that the page says.
	void StartNewSearch(SearchPlace type, const wxString& text);

private:
	void MakeControls();
	void BindCommands();
	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;

	void OnKeyInName(wxKeyEvent& event);
	void OnBnClickedStart();
	void OnBnClickedDownload();
	void OnBnClickedClear();
	void OnFilterChanged();
	void OnSearchClosing(std::size_t tab);
	void CreateResultTab(uint32_t search, SearchPlace type, const CSearchParams& params);

	void TakeSettings();
	void ShowProgress();
	/// What can be pressed now.
	void UpdateButtons();
	void UpdateTabs();
	/// Its title, and why its list is empty.
	void UpdateTab(std::size_t tab);
	/// Gives all tabs the columns and the order of this one.
	void ShareLayout(const CSearchListCtrl& changed);

	[[nodiscard]] CSearchListCtrl* GetSearchList(std::size_t tab) const;
	[[nodiscard]] CSearchListCtrl* GetShownList() const;

	struct Search {
		CSearchParams params; ///< as the page said them
		SearchPlace type = LocalSearch;
		wxString advice{}; ///< once it has ended: what the user can do if nothing was found
	};

	CMirror& m_mirror;
	CSearchForm m_form{*this};
	std::map<uint32_t, Search> m_searches; ///< those with a tab
	uint32_t m_lastSearch = 0;
	bool m_isRunning = false; ///< as it was shown
	std::chrono::steady_clock::time_point m_lastStart;
	wxTimer m_progressTimer;            ///< runs with a search that can't tell how far it is
	CVarkNotebook* m_results = nullptr; ///< the toolkit's
};

/// Whether the text is something to download, and no name to search for.
[[nodiscard]] bool IsLinkOrHash(const wxString& text);

/// What to do when a search has found nothing.
[[nodiscard]] wxString GetAdvice(SearchPlace type, const ConnectionState& state);

/// Such as "!music (7/10)": a running search that shows seven of ten results.
[[nodiscard]] wxString GetTabTitle(
    const wxString& text, bool isMarked, std::size_t shownCount, std::size_t hiddenCount);
