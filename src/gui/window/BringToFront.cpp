#include "gui/window/BringToFront.h"

#include <algorithm>
#include <functional>

#include <wx/clntdata.h>
#include <wx/dialog.h>
#include <wx/frame.h>
#include <wx/utils.h>

#include "gui/widgets/GtkFunction.h"

namespace {

struct List { ///< GLib's
	void* data;
	List* next;
	List* previous;
};

void SetOwner(void* window, void* owner)
{
	static const auto setOwner = FindGtkFunction<void (*)(void*, void*)>("gtk_window_set_transient_for");
	setOwner(window, owner);
}

/// Calls it with each window that belongs to another one, and with that one. The oldest comes first.
void ForEachOwned(const std::function<void(void* window, void* owner)>& function)
{
	static const auto listWindows = FindGtkFunction<List* (*)()>("gtk_window_list_toplevels");
	static const auto freeList = FindGtkFunction<void (*)(List*)>("g_list_free");
	static const auto getOwner = FindGtkFunction<void* (*)(void*)>("gtk_window_get_transient_for");
	List* const windows = listWindows();
	for (const List* entry = windows; entry != nullptr; entry = entry->next) {
		if (void* owner = getOwner(entry->data)) {
			function(entry->data, owner);
		}
	}
	freeList(windows);
}

/// The desktop has forgotten that they belong to the window: it would stand before them, and wait for them.
void TieDialogs()
{
	ForEachOwned([](void* window, void* owner) {
		SetOwner(window, nullptr);
		SetOwner(window, owner);
	});
}

/// Menus and tool tips are windows, too. A minimised dialog would hide what belongs to it.
bool IsOpenDialog(void* window)
{
	constexpr int MINIMISED = 2;
	static const auto isVisible = FindGtkFunction<int (*)(void*)>("gtk_widget_get_visible");
	static const auto getType = FindGtkFunction<int (*)(void*)>("gtk_window_get_window_type");
	static const auto getPlace = FindGtkFunction<void* (*)(void*)>("gtk_widget_get_window");
	static const auto getState = FindGtkFunction<int (*)(void*)>("gdk_window_get_state");
	return isVisible(window) != 0 && getType(window) == 0 && (getState(getPlace(window)) & MINIMISED) == 0;
}

/// Belongs to a dialog that stays above another one, and unties it while that one is minimised: it would
/// vanish, too.
class CTie : public wxEvtHandler, public wxClientData {
public:
	CTie(const wxDialog& dialog, void* owner, wxWindow& below)
	    : m_dialog(dialog), m_window(dialog.GetHandle()), m_owner(owner), m_below(below.GetHandle())
	{
		below.Bind(wxEVT_ICONIZE, &CTie::OnIconize, this); // until either goes
	}

private:
	void OnIconize(wxIconizeEvent& event)
	{
		event.Skip();
		if (m_dialog.GetHandle() == m_window) { // a message loses it when it closes
			SetOwner(m_window, event.IsIconized() ? m_owner : m_below);
		}
	}

	const wxDialog& m_dialog;
	void* m_window;
	void* m_owner;
	void* m_below;
};

} // namespace

void BringToFront(wxFrame& window)
{
	// There a program may not raise what is shown already: the desktop only says that it is ready.
	const bool hasToHide = wxGetDisplayInfo().type == wxDisplayWayland;
	if (hasToHide) {
		window.Show(false);
	}
	window.Iconize(false);
	window.Show();
	window.Raise();
	if (hasToHide) {
		TieDialogs();
	}
}

void StayAboveOthers(wxDialog& dialog)
{
	dialog.CallAfter([&dialog] { // a message has no window before it is shown
		void* const own = dialog.GetHandle();
		void* front = nullptr;
		void* owner = nullptr;
		ForEachOwned([&](void* window, void* itsOwner) {
			if (window == own) {
				owner = itsOwner;
			} else if (itsOwner != own && IsOpenDialog(window)) {
				front = window;
			}
		});
		if (own == nullptr || front == nullptr) {
			return;
		}
		SetOwner(own, front);
		const auto below = std::ranges::find(wxTopLevelWindows, front, &wxWindow::GetHandle);
		if (below != wxTopLevelWindows.end()) {
			dialog.SetClientObject(new CTie(dialog, owner, **below));
		}
	});
}
