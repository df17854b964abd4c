#include "libs/platform/FolderLock.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <linux/sock_diag.h>
#include <linux/unix_diag.h>
#include <netinet/tcp.h>
#include <optional>
#include <sstream>
#include <string_view>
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

/// The user whom the kernel names for a socket, if it is the one with this name.
std::optional<uid_t> ReadOwner(const nlmsghdr* message, const std::string& name)
{
	const auto* const found = static_cast<const unix_diag_msg*>(NLMSG_DATA(message));
	bool isIt = false;
	std::optional<uid_t> owner;
	auto length = static_cast<int>(message->nlmsg_len - NLMSG_LENGTH(sizeof(*found)));
	const auto* field = reinterpret_cast<const rtattr*>(found + 1);
	for (; RTA_OK(field, length); field = RTA_NEXT(field, length)) {
		const std::string_view value(static_cast<const char*>(RTA_DATA(field)), RTA_PAYLOAD(field));
		if (field->rta_type == UNIX_DIAG_NAME) {
			isIt = found->udiag_type == SOCK_STREAM && value.substr(1) == name;
		} else if (field->rta_type == UNIX_DIAG_UID && value.size() == sizeof(uid_t)) {
			std::memcpy(&owner.emplace(), value.data(), sizeof(uid_t));
		}
	}
	return isIt ? owner : std::nullopt;
}

/// Asks the kernel for all listening sockets. Nothing when it doesn't tell.
std::optional<uid_t> FindOwner(const std::string& name)
{
	const Descriptor kernel(socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
	struct {
		nlmsghdr header;
		unix_diag_req body;
	} request{};
	request.header.nlmsg_len = sizeof(request);
	request.header.nlmsg_type = SOCK_DIAG_BY_FAMILY;
	request.header.nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP;
	request.body.sdiag_family = AF_UNIX;
	request.body.udiag_states = 1U << TCP_LISTEN;
	request.body.udiag_show = UDIAG_SHOW_NAME | UDIAG_SHOW_UID;
	if (send(kernel.Get(), &request, sizeof(request), 0) == -1) {
		return std::nullopt;
	}
	alignas(nlmsghdr) std::array<char, 32768> answer{};
	for (;;) {
		ssize_t length = recv(kernel.Get(), answer.data(), answer.size(), 0);
		if (length <= 0) {
			return std::nullopt;
		}
		const auto* message = reinterpret_cast<const nlmsghdr*>(answer.data());
		for (; NLMSG_OK(message, length); message = NLMSG_NEXT(message, length)) {
			if (message->nlmsg_type != SOCK_DIAG_BY_FAMILY) {
				return std::nullopt; // the end, or an error
			}
			if (const std::optional<uid_t> owner = ReadOwner(message, name)) {
				return owner;
			}
		}
	}
}

/// Any user may take any name, only to keep others from their folders.
bool IsOwnedByUs(const std::string& name)
{
	const Descriptor caller = MakeSocket();
	ucred owner{};
	socklen_t length = sizeof(owner);
	if (CallWithName(connect, caller, name) == -1) {
		// So many have asked, as a service that starts again and again; or another user wants it to look so.
		return errno == EAGAIN && FindOwner(name).value_or(geteuid()) == geteuid();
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
