/*
 * Turns off the terminal's echo and puts it back in the destructor or, when a signal comes first,
 * in a handler. Both go through Restore and the saved globals.
 */
#include "libs/platform/HiddenInput.h"

#include <array>
#include <csignal>

#include <termios.h>
#include <unistd.h>

namespace platform {

namespace {

constexpr std::array ENDING_SIGNALS{SIGHUP, SIGINT, SIGQUIT, SIGTERM};

// What there was before the input was hidden; the signal handler needs it.
termios g_terminal;
std::array<struct sigaction, ENDING_SIGNALS.size()> g_handlers;

void Restore()
{
	tcsetattr(STDIN_FILENO, TCSANOW, &g_terminal);
	for (std::size_t i = 0; i < ENDING_SIGNALS.size(); ++i) {
		sigaction(ENDING_SIGNALS[i], &g_handlers[i], nullptr);
	}
}

void OnEndingSignal(int number)
{
	// The earlier handlers must be back before raise, or this one would be called again.
	Restore();
	raise(number);
}

} // namespace

HiddenInput::HiddenInput() : m_isTerminal(tcgetattr(STDIN_FILENO, &g_terminal) == 0)
{
	if (!m_isTerminal) {
		return;
	}
	struct sigaction restoring {};
	restoring.sa_handler = OnEndingSignal;
	// In place before the echo goes off, so that a signal after that finds them.
	for (std::size_t i = 0; i < ENDING_SIGNALS.size(); ++i) {
		sigaction(ENDING_SIGNALS[i], &restoring, &g_handlers[i]);
	}
	termios hidden = g_terminal;
	hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO);
	tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
}

HiddenInput::~HiddenInput()
{
	if (m_isTerminal) {
		Restore();
	}
}

} // namespace platform
