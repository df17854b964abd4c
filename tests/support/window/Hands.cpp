/*
 * Moves the pointer and presses keys through wxUIActionSimulator, then runs the toolkit until the
 * release of the button or key has come in. Arrival notices that release in an event filter, which
 * sees events before their handlers do. PressKey sets the focus within the window and leaves the
 * rest to PressKeyAtFocus.
 */
#include "support/window/Hands.h"

#include <chrono>
#include <stdexcept>

#include <wx/eventfilter.h>
#include <wx/toplevel.h>
#include <wx/uiaction.h>
#include <wx/utils.h>

#include "support/Patience.h"
#include "support/window/OtherWindows.h"
#include "support/window/Screen.h"

namespace {

/// Waits for the end of a click or a key press.
class Arrival : public wxEventFilter {
public:
	explicit Arrival(wxEventType type) : m_type(type) { wxEvtHandler::AddFilter(this); }
	~Arrival() override { wxEvtHandler::RemoveFilter(this); }
	Arrival(const Arrival&) = delete;
	Arrival& operator=(const Arrival&) = delete;

	void Wait() const
	{
		const auto end = std::chrono::steady_clock::now() + PATIENCE;
		while (!m_hasCome) {
			if (std::chrono::steady_clock::now() > end) {
				throw std::runtime_error("the window heard nothing of a click or a key");
			}
			wxMilliSleep(1);
			PaintAll();
		}
		// Once more, for what the handlers of the event have brought about.
		PaintAll();
	}

private:
	int FilterEvent(wxEvent& event) override
	{
		m_hasCome = m_hasCome || event.GetEventType() == m_type;
		// The event goes on to its usual handlers.
		return Event_Skip;
	}

	wxEventType m_type;
	bool m_hasCome = false;
};

wxEventType GetRelease(int button)
{
	switch (button) {
	case wxMOUSE_BTN_RIGHT:
		return wxEVT_RIGHT_UP;
	case wxMOUSE_BTN_MIDDLE:
		return wxEVT_MIDDLE_UP;
	default:
		return wxEVT_LEFT_UP;
	}
}

} // namespace

void ClickAt(wxWindow& window, const wxPoint& place, int button)
{
	wxUIActionSimulator user;
	// Ends when the place is the same before and after a pause. If the page moves down from 300 to
	// 320 meanwhile, the pointer follows to 320 and waits again.
	for (wxPoint at; at != window.ClientToScreen(place);) { // the toolkit may still be arranging the page
		at = window.ClientToScreen(place);
		user.MouseMove(at);
		wxMilliSleep(50); // it does so some 60 times a second
		PaintAll();
	}
	// Made before the click, or a release that comes early would be missed.
	const Arrival arrival(GetRelease(button));
	user.MouseClick(button);
	arrival.Wait();
}

void PressKey(wxWindow& window, int key, int modifiers)
{
	window.SetFocus();
	PressKeyAtFocus(dynamic_cast<wxTopLevelWindow&>(*wxGetTopLevelParent(&window)), key, modifiers);
}

void PressKeyAtFocus(wxTopLevelWindow& window, int key, int modifiers)
{
	FocusOtherWindow(window.GetTitle().utf8_string());
	PaintAll();
	const Arrival arrival(wxEVT_KEY_UP);
	wxUIActionSimulator().Char(key, modifiers);
	arrival.Wait();
}
