#include "libs/platform/System.h"

#include <climits>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <limits>
#include <malloc.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "libs/platform/Descriptor.h"
#include "libs/platform/SystemCall.h"

namespace platform {

std::string ErrorText(int error)
{
	const char* text = strerrordesc_np(error);
	return text == nullptr ? "" : text;
}

void YieldToOthers()
{
	constexpr int LOWEST_PRIORITY = 19;
	// Linux keeps this value for each thread, whatever POSIX says.
	setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), LOWEST_PRIORITY);
}

void RaiseDescriptorLimit()
{
	rlimit limit{};
	if (getrlimit(RLIMIT_NOFILE, &limit) == 0) {
		limit.rlim_cur = limit.rlim_max;
		setrlimit(RLIMIT_NOFILE, &limit);
	}
}

std::size_t GetDescriptorLimit()
{
	rlimit limit{};
	const bool isKnown = getrlimit(RLIMIT_NOFILE, &limit) == 0;
	return isKnown ? std::size_t{limit.rlim_cur} : std::numeric_limits<std::size_t>::max();
}

void ReturnFreeMemory()
{
	constexpr int LARGE = 1 << 20;
	mallopt(M_MMAP_THRESHOLD, LARGE);
}

void ReserveStandardStreams()
{
	int stream = open("/dev/null", O_RDWR);
	while (stream >= STDIN_FILENO && stream <= STDERR_FILENO) {
		stream = open("/dev/null", O_RDWR);
	}
	close(stream);
}

void BeginAfresh()
{
	sigset_t none;
	sigemptyset(&none);
	pthread_sigmask(SIG_SETMASK, &none, nullptr);
	std::signal(SIGXFSZ, [](int) {}); // to ignore it would be passed on to the programs that we start
	umask(umask(0) & ~mode_t{S_IRWXU});
}

void PrintWithoutWaiting(std::string_view text)
{
	if (isatty(STDOUT_FILENO) == 1) { // it may have room for the beginning only, and would wait then
		constexpr int FLAGS = O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;
		const Descriptor terminal(open("/proc/self/fd/1", FLAGS)); // others who use it may wait
		if (terminal.IsOpen()) {
			[[maybe_unused]] const ssize_t count = write(terminal.Get(), text.data(), text.size());
			return;
		}
	}
	pollfd output{.fd = STDOUT_FILENO, .events = POLLOUT, .revents = 0};
	while (!text.empty() && poll(&output, 1, 0) == 1) {
		const std::string_view part = text.substr(0, PIPE_BUF); // there is room for so much
		std::fwrite(part.data(), 1, part.size(), stdout);
		std::fflush(stdout);
		text.remove_prefix(part.size());
	}
}

void EndProcessAfter(unsigned seconds)
{
	alarm(seconds);
}

} // namespace platform
