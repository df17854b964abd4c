#pragma once

#include <functional>
#include <memory>

#include <wx/evtloopsrc.h>
#include <wx/timer.h>

/// The end of the window's process, whatever is open then: each box runs a loop of its own inside the main
/// loop, which can't end before them.
class CProgramEnd : private wxEventLoopSourceHandler {
public:
	/// @param onSignal Ctrl-C, a logout or the like: the program has to end
	explicit CProgramEnd(std::function<void()> onSignal);
	~CProgramEnd() override;

	/// Closes the boxes and ends the main loop. What is still there after a second goes with the process, so
	/// all has to be saved before.
	void Begin();

private:
	void OnReadWaiting() override;
	void OnWriteWaiting() override {}
	void OnExceptionWaiting() override {}
	void EndNextLoop();

	std::function<void()> m_onSignal;
	std::unique_ptr<wxEventLoopSource> m_signals;
	wxTimer m_timer;
	int m_tries = 0;
};
