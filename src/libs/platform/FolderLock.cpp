#include "libs/platform/FolderLock.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sstream>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include "libs/platform/SystemCall.h"

namespace platform {

namespace {

/// Calls bind or connect for a socket that has a name and no file.
template <typename Function>
int CallWithName(Function function, const Descriptor& socket, const std::string& name)
{
	sockaddr_un address{};
	address.sun_family = AF_UNIX;
	std::ranges::copy(name, address.sun_path + 1); // the zero before it says that there is no file
	const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + name.size());
	return function(socket.Get(), reinterpret_cast<const sockaddr*>(&address), length);
}

Descriptor MakeSocket()
{
	return Descriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
}

/// Any user may take any name, only to keep others from their folders.
bool IsOwnedByUs(const std::string& name)
{
	const Descriptor caller = MakeSocket();
	ucred owner{};
	socklen_t length = sizeof(owner);
	if (CallWithName(connect, caller, name) == -1) {
		return errno == EAGAIN; // so many have asked, as a service that starts again and again
	}
	return getsockopt(caller.Get(), SOL_SOCKET, SO_PEERCRED, &owner, &length) == 0 && owner.uid == geteuid();
}

} // namespace

/// A new folder may have the number of one that was deleted, whose lock is still held, but not its birth.
std::string FolderLock::IdentityOf(const std::string& path)
{
	struct statx status {};
	if (statx(AT_FDCWD, path.c_str(), 0, STATX_INO | STATX_BTIME, &status) != 0) {
		return {};
	}
	std::ostringstream name;
	name << "orvex-folder-" << status.stx_dev_major << "-" << status.stx_dev_minor << "-" << status.stx_ino
	     << "-" << status.stx_btime.tv_sec << "-" << status.stx_btime.tv_nsec;
	return name.str();
}

std::error_code FolderLock::TryLock(const std::string& identity)
{
	Descriptor owner = MakeSocket();
	if (const std::error_code error = ErrorOf(CallWithName(bind, owner, identity))) {
		return error == std::errc::address_in_use && IsOwnedByUs(identity)
		           ? std::make_error_code(std::errc::resource_unavailable_try_again)
		           : error;
	}
	if (const std::error_code error = ErrorOf(listen(owner.Get(), SOMAXCONN))) {
		return error;
	}
	m_name = identity;
	m_owner = std::move(owner);
	return {};
}

} // namespace platform
