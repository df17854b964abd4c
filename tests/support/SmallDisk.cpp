/*
 * Mounts a tmpfs of limited size over a directory, in a mount namespace apart, and detaches it at
 * the end. When a step fails, m_isMounted stays false and the destructor does nothing.
 */
#include "support/SmallDisk.h"

#include <sched.h>
#include <sys/mount.h>
#include <system_error>
#include <utility>

#include "support/OwnWorld.h"

SmallDisk::SmallDisk(std::string directory, std::size_t bytes, std::size_t files)
    : m_directory(std::move(directory))
{
	try {
		LeaveTheOthers(CLONE_NEWNS); // what is mounted from now on stays between us
	} catch (const std::system_error&) {
		return;
	}
	const std::string options = "size=" + std::to_string(bytes) + ",nr_inodes=" + std::to_string(files);
	// Private comes first: from a shared mount the new disk could spread to other namespaces.
	m_isMounted = mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
	              mount("small disk", m_directory.c_str(), "tmpfs", 0, options.c_str()) == 0;
}

SmallDisk::~SmallDisk()
{
	if (m_isMounted) {
		umount2(m_directory.c_str(), MNT_DETACH);
	}
}
