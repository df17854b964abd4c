#include "support/OwnWorld.h"

#include <cerrno>
#include <sched.h>
#include <string>
#include <system_error>
#include <unistd.h>

#include "support/TempDir.h"

void LeaveTheOthers(int kinds)
{
	if (unshare(kinds) == 0) {
		return;
	}
	const std::string user = std::to_string(getuid());
	const std::string group = std::to_string(getgid());
	if (unshare(CLONE_NEWUSER | kinds) != 0) {
		throw std::system_error(errno, std::generic_category());
	}
	WriteWholeFile("/proc/self/setgroups", "deny");
	WriteWholeFile("/proc/self/uid_map", user + " " + user + " 1");
	WriteWholeFile("/proc/self/gid_map", group + " " + group + " 1");
}
