#include "support/SmallDisk.h"

#include <cerrno>
#include <sched.h>
#include <sys/mount.h>
#include <system_error>
#include <utility>

#include "support/OwnWorld.h"

namespace {

void Check(int result)
{
	if (result != 0) {
		throw std::system_error(errno, std::generic_category());
	}
}

} // namespace

SmallDisk::SmallDisk(std::string directory, std::size_t bytes, std::size_t files)
    : m_directory(std::move(directory))
{
	LeaveTheOthers(CLONE_NEWNS); // what is mounted from now on stays between us
	Check(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr));
	const std::string options = "size=" + std::to_string(bytes) + ",nr_inodes=" + std::to_string(files);
	Check(mount("small disk", m_directory.c_str(), "tmpfs", 0, options.c_str()));
}

SmallDisk::~SmallDisk()
{
	umount2(m_directory.c_str(), MNT_DETACH);
}
