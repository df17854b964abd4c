#include "gui/widgets/VarkNotebook.h"

#include <utility>

#include <wx/menu.h>
#include <wx/wupdlock.h>

#include "gui/widgets/BindCommand.h"
#include "gui/widgets/GtkFunction.h"

wxDEFINE_EVENT(EVT_NOTEBOOK_TAB_CLOSING, wxBookCtrlEvent);
wxDEFINE_EVENT(EVT_NOTEBOOK_LAST_TAB_CLOSED, wxBookCtrlEvent);

CVarkNotebook::CVarkNotebook(wxWindow* parent, wxWindowID id, const wxPoint& position, const wxSize& size,
    long style, const wxString& name)
    : wxNotebook(parent, id, position, size, style, name)
{
	Bind(wxEVT_RIGHT_DOWN, &CVarkNotebook::OnRightDown, this);
	Bind(wxEVT_CONTEXT_MENU, &CVarkNotebook::OnContextMenu, this);
	Bind(wxEVT_LEFT_DOWN, &CVarkNotebook::OnLeftDown, this);
	Bind(wxEVT_LEFT_UP, &CVarkNotebook::OnLeftUp, this);
	Bind(wxEVT_MOTION, &CVarkNotebook::OnMotion, this);
	BindCommand(*this, wxEVT_MENU, MP_CLOSE_TAB, [this] { DeletePage(static_cast<size_t>(GetSelection())); });
	BindCommand(*this, wxEVT_MENU, MP_CLOSE_ALL_TABS, [this] { DeleteAllPages(); });
	BindCommand(*this, wxEVT_MENU, MP_CLOSE_OTHER_TABS, [this] { CloseOtherTabs(); });
}

void CVarkNotebook::SetPictures(std::initializer_list<wxBitmapBundle> pictures)
{
	Images images;
	for (const wxBitmapBundle& picture : pictures) {
		images.push_back(picture);
	}
	SetImages(images);
}

/// Where not all tabs have room, those that are shown get wide. There the toolkit would put the picture of a
/// tab far from its title, next to that of the tab before.
bool CVarkNotebook::InsertPage(
    size_t position, wxWindow* page, const wxString& title, bool isSelected, int picture)
{
	static const auto setProperty =
	    FindGtkFunction<void (*)(void*, void*, const char*, ...)>("gtk_container_child_set");
	const wxString shown = EscapeMnemonics(title); // the toolkit drops a "&", but leaves it in SetPageText
	const bool isInserted = wxNotebook::InsertPage(position, page, shown, isSelected, picture);
	if (isInserted) {
		setProperty(GetHandle(), page->GetHandle(), "tab-fill", 0, nullptr);
	}
	return isInserted;
}

bool CVarkNotebook::DeletePage(size_t page)
{
	if (page >= GetPageCount()) {
		return false;
	}
	Tell(EVT_NOTEBOOK_TAB_CLOSING, static_cast<int>(page));
	m_isDeleting = true;
	const bool isDeleted = wxNotebook::DeletePage(page);
	m_isDeleting = false;
	if (GetPageCount() == 0) {
		Tell(EVT_NOTEBOOK_LAST_TAB_CLOSED, wxNOT_FOUND);
	} else {
		Tell(wxEVT_NOTEBOOK_PAGE_CHANGED, GetSelection());
	}
	return isDeleted;
}

bool CVarkNotebook::DeleteAllPages()
{
	const wxWindowUpdateLocker locker(this);
	bool areDeleted = true;
	while (GetPageCount() > 0) {
		areDeleted = DeletePage(0) && areDeleted;
	}
	return areDeleted;
}

/// While it deletes a page, the toolkit tells of changes that are only half done.
bool CVarkNotebook::TryBefore(wxEvent& event)
{
	return (m_isDeleting && event.GetEventType() == wxEVT_NOTEBOOK_PAGE_CHANGED) ||
	       wxNotebook::TryBefore(event);
}

void CVarkNotebook::OnRightDown(wxMouseEvent& event)
{
	const int tab = GetTabNear(event.GetPosition());
	if (tab == wxNOT_FOUND) {
		event.Skip();
		return;
	}
	SetSelection(static_cast<size_t>(tab));
	ShowTabMenu(event);
}

/// Asked for by a key, it opens below the tab; the mouse has its own event.
void CVarkNotebook::OnContextMenu(wxContextMenuEvent& event)
{
	const wxWindow* page = GetCurrentPage();
	if (event.GetPosition() != wxDefaultPosition || page == nullptr) {
		event.Skip();
		return;
	}
	wxMouseEvent click(wxEVT_RIGHT_DOWN);
	click.SetEventObject(this);
	click.SetPosition(page->GetPosition());
	ShowTabMenu(click);
}

void CVarkNotebook::ShowTabMenu(const wxMouseEvent& event)
{
	if (m_popupHandler != nullptr) {
		wxMouseEvent copy(event);
		copy.SetPosition(m_popupHandler->ScreenToClient(ClientToScreen(event.GetPosition())));
		m_popupHandler->ProcessWindowEvent(copy);
		return;
	}
	wxMenu menu; // GTK would show a title like a command that does nothing
	menu.Append(MP_CLOSE_TAB, _("Close tab"));
	menu.Append(MP_CLOSE_ALL_TABS, _("Close all tabs"));
	menu.Append(MP_CLOSE_OTHER_TABS, _("Close other tabs"));
	PopupMenu(&menu, event.GetPosition());
}

/// The tab that is to go isn't opened before: the user goes on looking at his own.
void CVarkNotebook::OnLeftDown(wxMouseEvent& event)
{
	m_pressed = GetTabByPicture(event.GetPosition());
	event.Skip(m_pressed == wxNOT_FOUND);
}

void CVarkNotebook::OnLeftUp(wxMouseEvent& event)
{
	const int pressed = std::exchange(m_pressed, wxNOT_FOUND);
	if (pressed != wxNOT_FOUND && pressed == GetTabByPicture(event.GetPosition())) {
		DeletePage(static_cast<size_t>(pressed));
	} else {
		event.Skip();
	}
}

void CVarkNotebook::OnMotion(wxMouseEvent& event)
{
	event.Skip();
	if (!HasImages()) {
		return;
	}
	const int hot = GetTabByPicture(event.GetPosition());
	for (size_t i = 0; i < GetPageCount(); ++i) {
		const int picture = static_cast<int>(i) == hot ? 1 : 0;
		if (GetPageImage(i) != picture) {
			SetPageImage(i, picture);
		}
	}
}

void CVarkNotebook::CloseOtherTabs()
{
	const wxWindow* kept = GetCurrentPage();
	for (size_t i = GetPageCount(); i > 0; --i) {
		if (GetPage(i - 1) != kept) {
			DeletePage(i - 1);
		}
	}
}

/// The toolkit finds only the labels, and a tab is larger.
int CVarkNotebook::GetTabNear(const wxPoint& position) const
{
	constexpr int REACH = 16;
	for (int distance = 0; distance <= REACH; ++distance) {
		for (const int x : {position.x - distance, position.x + distance}) {
			for (const int y : {position.y, position.y - REACH / 2, position.y + REACH / 2}) {
				if (const int tab = HitTest({x, y}); tab != wxNOT_FOUND) {
					return tab;
				}
			}
		}
	}
	return wxNOT_FOUND;
}

int CVarkNotebook::GetTabByPicture(const wxPoint& position) const
{
	long part = 0;
	const int tab = HitTest(position, &part);
	return HasImages() && (part & wxBK_HITTEST_ONICON) != 0 ? tab : wxNOT_FOUND;
}

void CVarkNotebook::Tell(wxEventType type, int page)
{
	wxBookCtrlEvent event(type, GetId(), page, wxNOT_FOUND);
	event.SetEventObject(this);
	ProcessWindowEvent(event);
}
