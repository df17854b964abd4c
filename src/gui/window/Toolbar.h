#pragma once

#include <optional>
#include <vector>

#include <wx/accel.h>

#include "gui/mirror/PollCycle.h"
#include "gui/window/StatusTexts.h"
#include "libs/common/LoopTimer.h"

class wxFrame;
class wxToolBar;

enum {
	IDT_CONNECT = 10362,
	IDT_NETWORKS,
	IDT_SEARCH,
	IDT_TRANSFERS,
	IDT_SHARED_FILES,
	IDT_MESSAGES,
	IDT_STATISTICS,
	IDT_PREFERENCES,
	IDT_ABOUT = 10371,
};

/// The main window's toolbar: a tool for each page, of which one is down, and some more.
class CMainToolbar {
public:
	explicit CMainToolbar(wxFrame& frame);

	/// Makes the toolbar, which shows what it has shown before.
	void Create();
	/// After the settings have changed.
	void TakeSettings();

	void ShowPage(Page page);
	void ShowAction(ConnectAction action);

	/// What the tool of a page says.
	[[nodiscard]] wxString GetLabel(Page page) const;

	/// The keys that do what its tools do: nobody gets to these without a mouse.
	[[nodiscard]] static std::vector<wxAcceleratorEntry> GetKeys();
	/// The page that a tool opens.
	[[nodiscard]] static std::optional<Page> FindPage(int tool);

private:
	void Fill();
	void ShowAll();
	void ShowState(); ///< the action, and the networks
	void PlaceArrow() const;

	wxFrame& m_frame;
	wxToolBar* m_toolbar = nullptr; ///< the frame's
	bool m_isVertical = false;
	wxString m_skin;
	Page m_page = Page::Transfers;
	ConnectAction m_action = ConnectAction::Connect;
	CLoopTimer m_later{[this] { ShowAll(); }};
};
