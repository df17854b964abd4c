#include "support/SmallDisk.h"

#include <cerrno>
#include <sched.h>
#include <sys/mount.h>
#include <system_error>
#include <unistd.h>
#include <utility>

#include "support/TempDir.h"

namespace {

void Check(int result)
{
	if (result != 0) {
		throw std::system_error(errno, std::generic_category());
	}
}

/// What is mounted from now on stays between us. Users may do this as the masters of a world of their own.
void LeaveTheOthers()
{
	if (unshare(CLONE_NEWNS) != 0) {
		const std::string user = std::to_string(getuid());
		const std::string group = std::to_string(getgid());
		Check(unshare(CLONE_NEWUSER | CLONE_NEWNS));
		WriteWholeFile("/proc/self/setgroups", "deny");
		WriteWholeFile("/proc/self/uid_map", user + " " + user + " 1");
		WriteWholeFile("/proc/self/gid_map", group + " " + group + " 1");
	}
	Check(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr));
}

} // namespace

SmallDisk::SmallDisk(std::string directory, std::size_t bytes) : m_directory(std::move(directory))
{
	LeaveTheOthers();
	const std::string options = "size=" + std::to_string(bytes);
	Check(mount("small disk", m_directory.c_str(), "tmpfs", 0, options.c_str()));
}

SmallDisk::~SmallDisk()
{
	umount2(m_directory.c_str(), MNT_DETACH);
}
