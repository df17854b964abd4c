/*
 * Turns the signals that end a process into a count on an eventfd, which a main loop can wait for.
 * The same handler starts an alarm, whose default action kills the process.
 */
#include "libs/platform/EndSignals.h"

#include <cerrno>
#include <csignal>
#include <cstdint>
#include <initializer_list>
#include <sys/eventfd.h>
#include <unistd.h>

namespace platform {

namespace {

// For the handler, which may interrupt anything.
int g_wake = -1;
unsigned g_seconds = 0;

void OnSignal(int)
{
	const int error = errno;
	const uint64_t one = 1;
	[[maybe_unused]] const ssize_t ignored = write(g_wake, &one, sizeof(one));
	alarm(g_seconds);
	errno = error;
}

} // namespace

int CatchEndSignals(unsigned seconds)
{
	// The handler may run as soon as it is installed, so both globals are set before that.
	g_seconds = seconds;
	g_wake = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
	if (g_wake == -1) {
		return -1;
	}
	struct sigaction action {};
	action.sa_handler = OnSignal;
	action.sa_flags = SA_RESTART;
	for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
		struct sigaction before {};
		sigaction(signal, &action, &before);
		if (signal == SIGHUP && before.sa_handler == SIG_IGN) { // nohup has started us
			sigaction(signal, &before, nullptr);
		}
	}
	return g_wake;
}

} // namespace platform
