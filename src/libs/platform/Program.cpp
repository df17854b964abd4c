#include "libs/platform/Program.h"

#include <cstdlib>
#include <poll.h>
#include <sstream>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "libs/platform/Descriptor.h"

namespace platform {

namespace {

bool IsProgram(const std::string& path)
{
	struct stat info {};
	return stat(path.c_str(), &info) == 0 && S_ISREG(info.st_mode) && access(path.c_str(), X_OK) == 0;
}

} // namespace

std::optional<std::string> FindProgram(const std::string& name)
{
	if (name.find('/') != name.npos) {
		return IsProgram(name) ? std::optional(name) : std::nullopt;
	}
	const char* path = std::getenv("PATH");
	std::istringstream directories(path == nullptr ? "/usr/local/bin:/usr/bin:/bin" : path);
	for (std::string directory; !name.empty() && std::getline(directories, directory, ':');) {
		const std::string candidate = (directory.empty() ? "." : directory) + "/" + name;
		if (IsProgram(candidate)) {
			return candidate;
		}
	}
	return std::nullopt;
}

bool WaitForEnd(long processId, std::chrono::milliseconds patience)
{
	const Descriptor process(static_cast<int>(syscall(SYS_pidfd_open, processId, 0)));
	pollfd ended{.fd = process.Get(), .events = POLLIN, .revents = 0};
	return !process.IsOpen() || poll(&ended, 1, static_cast<int>(patience.count())) == 1;
}

} // namespace platform
