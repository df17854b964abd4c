#include "libs/platform/System.h"

#include <cstring>
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include "libs/platform/SystemCall.h"

namespace platform {

std::string ErrorText(int error)
{
	const char* text = strerrordesc_np(error);
	return text == nullptr ? "" : text;
}

std::error_code SetThreadNice(int nice)
{
	// Linux keeps this value for each thread, whatever POSIX says.
	return ErrorOf(setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), nice));
}

void RaiseDescriptorLimit()
{
	rlimit limit{};
	if (getrlimit(RLIMIT_NOFILE, &limit) == 0) {
		limit.rlim_cur = limit.rlim_max;
		setrlimit(RLIMIT_NOFILE, &limit);
	}
}

void ReserveStandardStreams()
{
	int stream = open("/dev/null", O_RDWR);
	while (stream >= STDIN_FILENO && stream <= STDERR_FILENO) {
		stream = open("/dev/null", O_RDWR);
	}
	close(stream);
}

void EndProcessAfter(unsigned seconds)
{
	alarm(seconds);
}

} // namespace platform
