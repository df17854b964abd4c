#include "gui/window/ProgramEnd.h"

#include <cstdlib>
#include <utility>

#include <wx/app.h>
#include <wx/dialog.h>

#include "libs/platform/EndSignals.h"
#include "libs/platform/System.h"

namespace {

constexpr int PERIOD = 20; ///< in milliseconds
constexpr int MAX_TRIES = 50;
/// In seconds; then a disk, the screen or something else hangs.
constexpr unsigned LONGEST_END = 30;

/// The one that was opened last. Some of the toolkit's own, such as messages, can't be ended from here.
wxDialog* FindOpenDialog()
{
	wxDialog* last = nullptr;
	for (wxWindow* window : wxTopLevelWindows) {
		auto* dialog = dynamic_cast<wxDialog*>(window);
		if (dialog != nullptr && dialog->IsModal()) {
			last = dialog;
		}
	}
	return last;
}

} // namespace

CProgramEnd::CProgramEnd(std::function<void()> onSignal) : m_onSignal(std::move(onSignal))
{
	if (const int signals = platform::CatchEndSignals(LONGEST_END); signals != -1) {
		m_signals.reset(wxEventLoopBase::AddSourceForFD(signals, this, wxEVENT_SOURCE_INPUT));
	}
	m_timer.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { EndNextLoop(); });
}

CProgramEnd::~CProgramEnd() = default;

void CProgramEnd::OnReadWaiting()
{
	m_signals.reset(); // the process ends, so one is enough
	m_onSignal();
}

void CProgramEnd::Begin()
{
	platform::EndProcessAfter(LONGEST_END);
	m_timer.Start(PERIOD);
	EndNextLoop();
}

void CProgramEnd::EndNextLoop()
{
	if (++m_tries > MAX_TRIES) {
		std::_Exit(EXIT_SUCCESS);
	}
	if (wxDialog* dialog = FindOpenDialog()) {
		dialog->EndModal(wxID_CANCEL);
	} else {
		wxTheApp->ExitMainLoop(); // the toolkit ignores it while a box or a menu is open
	}
}
