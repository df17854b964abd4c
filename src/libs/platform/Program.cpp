#include "libs/platform/Program.h"

#include <cstdlib>
#include <poll.h>
#include <spawn.h>
#include <sstream>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "libs/platform/Descriptor.h"
#include "libs/platform/SystemCall.h"

namespace platform {

namespace {

bool IsProgram(const std::string& path)
{
	struct stat info {};
	return stat(path.c_str(), &info) == 0 && S_ISREG(info.st_mode) && access(path.c_str(), X_OK) == 0;
}

/// Players hand a film to the one that is open already, which may have the network. They find it by the
/// user's session bus, so this keeps that from the program too. Some players end at once without a bus, and
/// get one of their own. Screen readers still hear them.
constexpr const char* WITHOUT_SESSION_BUS = R"sh(
export AT_SPI_BUS_ADDRESS="$(dbus-send --reply-timeout=1000 --print-reply=literal --dest=org.a11y.Bus \
	/org/a11y/bus org.a11y.Bus.GetAddress 2>/dev/null | tr -d ' ')"
start=$(date +%s)
DBUS_SESSION_BUS_ADDRESS=disabled: "$@"
status=$?
if [ $status = 0 ] || [ $(($(date +%s) - start)) -gt 1 ] || ! command -v dbus-run-session >/dev/null; then
	exit $status
fi
exec dbus-run-session -- "$@")sh";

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

std::vector<std::string> FindNetworkBarrier()
{
	const std::vector<std::string> barrier{"unshare", "--user", "--map-current-user", "--net", "env",
	    "SYSTEMD_NSS_RESOLVE_NETWORK=0", // or a service of the system looks names up for them
	    "TMPDIR=/var/tmp",               // some players look there for the one that is open
	    "sh", "-c", WITHOUT_SESSION_BUS, "sh"};
	std::vector<std::string> trial = barrier;
	trial.emplace_back("true");
	std::vector<char*> arguments;
	for (std::string& word : trial) {
		arguments.push_back(word.data());
	}
	arguments.push_back(nullptr);
	pid_t process = 0;
	int status = -1;
	if (posix_spawnp(&process, arguments.front(), nullptr, nullptr, arguments.data(), environ) == 0) {
		Insist([&] { return waitpid(process, &status, 0); });
	}
	return status == 0 ? barrier : std::vector<std::string>();
}

bool WaitForEnd(long processId, std::chrono::milliseconds patience)
{
	const Descriptor process(static_cast<int>(syscall(SYS_pidfd_open, processId, 0)));
	pollfd ended{.fd = process.Get(), .events = POLLIN, .revents = 0};
	return !process.IsOpen() || poll(&ended, 1, static_cast<int>(patience.count())) == 1;
}

} // namespace platform
