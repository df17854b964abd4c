#pragma once

#include <initializer_list>

#include <wx/notebook.h>

/// A page is about to be closed: GetSelection() says which.
wxDECLARE_EVENT(EVT_NOTEBOOK_TAB_CLOSING, wxBookCtrlEvent);
/// There is no page any more.
wxDECLARE_EVENT(EVT_NOTEBOOK_LAST_TAB_CLOSED, wxBookCtrlEvent);

/// Commands of the menu of a tab.
enum {
	MP_CLOSE_TAB = 6047,
	MP_CLOSE_ALL_TABS,
	MP_CLOSE_OTHER_TABS,
};

/// A notebook whose pages the user may close: from the menu of a tab, or by a click on its picture when it
/// has pictures. The first of these is the usual one, the second shows while the mouse is over it. Whatever
/// closes a page, one page-changed event follows as long as there are others.
class CVarkNotebook : public wxNotebook {
public:
	explicit CVarkNotebook(wxWindow* parent, wxWindowID id = wxID_ANY,
	    const wxPoint& position = wxDefaultPosition, const wxSize& size = wxDefaultSize, long style = 0,
	    const wxString& name = wxNotebookNameStr);

	/// It gets the right clicks on tabs, in its own coordinates, in place of the menu.
	void SetPopupHandler(wxWindow* handler) { m_popupHandler = handler; }

	void SetPictures(std::initializer_list<wxBitmapBundle> pictures);

	bool InsertPage(size_t position, wxWindow* page, const wxString& title, bool isSelected = false,
	    int picture = NO_IMAGE) override;
	/// False when there is no such page.
	bool DeletePage(size_t page) override;
	bool DeleteAllPages() override;

protected:
	bool TryBefore(wxEvent& event) override;

private:
	void OnRightDown(wxMouseEvent& event);
	void OnContextMenu(wxContextMenuEvent& event);
	void ShowTabMenu(const wxMouseEvent& event);
	void OnLeftDown(wxMouseEvent& event);
	void OnLeftUp(wxMouseEvent& event);
	void OnMotion(wxMouseEvent& event);
	void CloseOtherTabs();

	// Or wxNOT_FOUND.
	[[nodiscard]] int GetTabNear(const wxPoint& position) const;
	[[nodiscard]] int GetTabByPicture(const wxPoint& position) const;
	void Tell(wxEventType type, int page);

	bool m_isDeleting = false;
	int m_pressed = wxNOT_FOUND; ///< the tab whose picture the mouse holds
	wxWindow* m_popupHandler = nullptr;
};
