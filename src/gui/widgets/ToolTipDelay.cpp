#include "gui/widgets/ToolTipDelay.h"

#include <algorithm>
#include <mutex>

#include <wx/gdicmn.h>
#include <wx/utils.h>

#include "gui/widgets/GtkFunction.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto TOOLKIT_DELAY = 500ms;
constexpr auto TIMER_ERROR = 50ms;

std::chrono::milliseconds wantedDelay = TOOLKIT_DELAY;

struct {
	wxPoint place = wxDefaultPosition;
	Clock::time_point since;
	unsigned timer = 0;
} rest; ///< of the mouse

/// The toolkit waits its own time once more before it asks.
int AskAgain(void* /*data*/)
{
	static const auto getDisplay = FindGtkFunction<void* (*)()>("gdk_display_get_default");
	static const auto askForTip = FindGtkFunction<void (*)(void*)>("gtk_tooltip_trigger_tooltip_query");
	rest.timer = 0;
	askForTip(getDisplay());
	return 0; // the timer ends
}

bool HasRestedLongEnough()
{
	static const auto startTimer =
	    FindGtkFunction<unsigned (*)(unsigned, int (*)(void*), void*)>("g_timeout_add");
	static const auto stopTimer = FindGtkFunction<int (*)(unsigned)>("g_source_remove");
	const auto now = Clock::now();
	if (const wxPoint place = wxGetMousePosition(); place != rest.place) {
		if (rest.timer != 0) {
			stopTimer(rest.timer);
		}
		const auto left = std::max(0ms, wantedDelay - TOOLKIT_DELAY);
		rest = {place, now, startTimer(static_cast<unsigned>(left.count()), AskAgain, nullptr)};
	}
	return now - rest.since >= wantedDelay - TIMER_ERROR;
}

/// Takes the place of what all controls do when the toolkit asks for their tip, and does it when it is time.
int OnAskedForTip(void* control, int x, int y, int isByKeyboard, void* tip)
{
	static const auto doAsUsual =
	    FindGtkFunction<void (*)(void*, ...)>("g_signal_chain_from_overridden_handler");
	static const void* shown = nullptr; // the mouse may move on it, and the tip stays
	const bool isTime = isByKeyboard != 0 || control == shown || wantedDelay <= TOOLKIT_DELAY;
	shown = isTime || HasRestedLongEnough() ? control : nullptr;
	int hasTip = 0;
	if (shown != nullptr) {
		doAsUsual(control, x, y, isByKeyboard, tip, &hasTip);
	}
	return hasTip;
}

void ReplaceUsualAnswer()
{
	const auto getControlType = FindGtkFunction<unsigned long (*)()>("gtk_widget_get_type");
	const auto replace =
	    FindGtkFunction<void (*)(const char*, unsigned long, void (*)())>("g_signal_override_class_handler");
	replace("query-tooltip", getControlType(), reinterpret_cast<void (*)()>(OnAskedForTip));
}

} // namespace

void SetToolTipDelay(std::chrono::milliseconds delay)
{
	static std::once_flag isReplaced;
	std::call_once(isReplaced, ReplaceUsualAnswer);
	wantedDelay = delay;
}
