#pragma once

#include <functional>
#include <optional>

#include <wx/frame.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"
#include "gui/mirror/PollCycle.h"
#include "gui/window/PlaceKeeper.h"
#include "gui/window/StatusRow.h"
#include "gui/window/Toolbar.h"
#include "gui/window/Tray.h"

class CMirror;
class CServerWnd;
class CTransferWnd;
class PrefsUnifiedDlg;
class wxSimplebook;

enum { IDW_FAST_LINKS = 9998, IDW_FAST_LINKS_BAR, IDW_COMMIT_LINKS };

/// The main window: a page of each kind, of which one is shown, below the toolbar and above the status row.
class CtarvoDlg : public wxFrame, private CObserver<MirrorChanges> {
public:
	/// @param geometry from the command line
	/// @param onExit the user wants the program to end
	CtarvoDlg(CMirror& mirror, const std::optional<wxString>& geometry, std::function<void()> onExit);
	/// @param title what tells this window from others
	void SetOwnTitle(const wxString& title);
	~CtarvoDlg() override;

	void SetActiveDialog(Page page);
	[[nodiscard]] Page GetActivePage() const;

	/// A line of this program's log. It begins with " ", or with "!" when it is for the user's eyes.
	void AddLogLine(const wxString& line);

	/// Brings the window back, wherever it was.
	void ShowAgain();
	/// The program ends, if the user is sure.
	void Exit();
	/// Minimised it has no size, and its pages would keep none: it waits until the window is back.
	bool Layout() override;

private:
	void MakePages();
	void BindCommands();
	void FocusPage();
	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;

	void OnToolBarButton(wxCommandEvent& event);
	void OnConnectButton();
	void OnPreferencesTool();
	void OnAboutTool();
	void OnCommitFastLinks();
	void OnClose(wxCloseEvent& event);
	void OnIconizeEvent(wxIconizeEvent& event);
	[[nodiscard]] bool CanHide() const;
	void Hide(); ///< or minimises it
	void ShowOrHide();
	void OnSettingsChanged();

	void ShowED2KLinksHandler();
	void ShowConnectionState();
	void ShowTransferRate();
	void SetLeastSize();

	CMirror& m_mirror;
	std::function<void()> m_onExit;
	wxString m_usualTitle{GetTitle()}; ///< without the rates
	CMainToolbar m_toolbar{*this};
	CStatusRow m_statusRow{m_mirror};
	CTray m_tray;
	bool m_isAskingForExit = false;
	bool m_hasSearchLinks = true; ///< the bar for links, which the tool of the search page hides and shows
	/// In widths of a character. Pages can be lower than they like, but not narrower.
	double m_leastWidth = 0;
	CPlaceKeeper m_place{*this};
	// The toolkit's.
	wxSimplebook* m_pages = nullptr;
	CTransferWnd* m_transferWnd = nullptr;
	CServerWnd* m_serverWnd = nullptr;
	PrefsUnifiedDlg* m_prefsDialog = nullptr; ///< null until it is first opened
};
