#pragma once

#include <string>
#include <system_error>

#include "libs/platform/Descriptor.h"

namespace platform {

/// A lock on a folder between the processes of one user on this machine. The kernel frees it however the
/// process ends. It opens nothing in the folder, so that the folder's disk can be taken out meanwhile.
class FolderLock {
public:
	/// Fails with `resource_unavailable_try_again` when another one holds the lock. Doesn't ask the disk.
	/// @param identity of the folder
	[[nodiscard]] std::error_code TryLock(const std::string& identity);
	/// Tells folders apart, by whatever path they are reached; empty when there is none. Asks the disk.
	[[nodiscard]] static std::string IdentityOf(const std::string& path);
	/// That of the folder; empty without the lock.
	[[nodiscard]] const std::string& GetIdentity() const { return m_name; }

private:
	std::string m_name;
	Descriptor m_owner;
};

} // namespace platform
