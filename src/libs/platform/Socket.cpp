/*
 * Makes IPv4 sockets and sets how they behave. The functions that return a Descriptor clear
 * `error` first and, when a step fails, return one that isn't open, with `error` set; the sockets
 * they hand out don't block, so that Receive and Send report instead of wait. To find the user at
 * the other end, the kernel is asked over netlink first, and only where it seems unable to answer
 * is the table in /proc read. The functions that merely set an option ignore its failure.
 */
#include "libs/platform/Socket.h"

#include <array>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <sstream>
#include <string>

#include <arpa/inet.h>
#include <fcntl.h>
#include <ifaddrs.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <memory>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include "libs/platform/SystemCall.h"

namespace platform {

namespace {

sockaddr_in LoopbackAddress(uint16_t port)
{
	sockaddr_in address{};
	address.sin_family = AF_INET;
	address.sin_port = htons(port);
	address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
	return address;
}

const sockaddr* AsGeneral(const sockaddr_in& address)
{
	return reinterpret_cast<const sockaddr*>(&address);
}

/// Small answers leave at once instead of waiting for more.
void SendAtOnce(const Descriptor& socket)
{
	const int on = 1;
	setsockopt(socket.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
}

std::error_code CountOrError(ssize_t result, std::size_t& count)
{
	count = result > 0 ? static_cast<std::size_t>(result) : 0;
	return ErrorOf(result);
}

bool IsLoopback(const sockaddr_in& address)
{
	constexpr uint32_t LOOPBACK_NETWORK = 127;
	return ntohl(address.sin_addr.s_addr) >> 24U == LOOPBACK_NETWORK;
}

/// Of a connection.
struct Ends {
	sockaddr_in here{};
	sockaddr_in there{};
};

/// What the kernel knows of the other end.
std::optional<inet_diag_msg> AskKernel(const Ends& ends)
{
	struct {
		nlmsghdr header{.nlmsg_len = sizeof(nlmsghdr) + sizeof(inet_diag_req_v2),
		    .nlmsg_type = SOCK_DIAG_BY_FAMILY,
		    .nlmsg_flags = NLM_F_REQUEST,
		    .nlmsg_seq = 0,
		    .nlmsg_pid = 0};
		inet_diag_req_v2 wanted{};
	} question;
	struct {
		nlmsghdr header{};
		inet_diag_msg found{};
	} answer;
	question.wanted.sdiag_family = AF_INET;
	question.wanted.sdiag_protocol = IPPROTO_TCP;
	// Seen from the other end: its port and address are the source, ours the destination. The
	// other way round the kernel would find our own socket.
	question.wanted.id = {.idiag_sport = ends.there.sin_port,
	    .idiag_dport = ends.here.sin_port,
	    .idiag_src = {ends.there.sin_addr.s_addr},
	    .idiag_dst = {ends.here.sin_addr.s_addr},
	    .idiag_if = 0,
	    .idiag_cookie = {INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE}};
	const Descriptor system(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
	// The kernel answers during send, so recv needn't wait. A longer message is cut to the size of
	// `answer`, even one that tells of an error, so the type has to be checked as well.
	const bool isFound = send(system.Get(), &question, sizeof(question), 0) != -1 &&
	                     recv(system.Get(), &answer, sizeof(answer), MSG_DONTWAIT) == sizeof(answer) &&
	                     answer.header.nlmsg_type == SOCK_DIAG_BY_FAMILY &&
	                     answer.found.idiag_state != TCP_LISTEN; // of a port that the other machine uses, too
	return isFound ? std::optional(answer.found) : std::nullopt;
}

/// Whose program has the other end, if any. It goes through all connections of the machine, which may be
/// many.
std::optional<uint32_t> FindUser(const Ends& ends)
{
	std::array<char, 40> wanted{};
	std::snprintf(wanted.data(), wanted.size(), " %08X:%04X %08X:%04X ", ends.there.sin_addr.s_addr,
	    ntohs(ends.there.sin_port), ends.here.sin_addr.s_addr, ntohs(ends.here.sin_port));
	std::ifstream connections("/proc/net/tcp");
	for (std::string line; std::getline(connections, line);) {
		if (const std::size_t found = line.find(wanted.data()); found != line.npos) {
			std::istringstream rest(line.substr(found + std::strlen(wanted.data())));
			std::string other; // its state, its queues, its timer, and how often that has run out
			uint32_t user = 0;
			uint64_t file = 0;
			rest >> other >> other >> other >> other >> user >> other >> file;
			// The inode is 0 when no program holds the socket any more, and stays 0 when the line
			// ends too early.
			return file != 0 ? std::optional(user) : std::nullopt;
		}
	}
	return std::nullopt;
}

} // namespace

Descriptor ListenOnLoopback(uint16_t port, std::error_code& error)
{
	error.clear();
	Descriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
	// Without SO_REUSEADDR the port could not be taken again for a while after a listener with
	// open connections has ended.
	const int on = 1;
	const sockaddr_in address = LoopbackAddress(port);
	if (!listener.IsOpen() || setsockopt(listener.Get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on)) == -1 ||
	    bind(listener.Get(), AsGeneral(address), sizeof(address)) == -1 ||
	    listen(listener.Get(), SOMAXCONN) == -1) {
		error = LastError();
		return {};
	}
	return listener;
}

uint16_t GetLocalPort(const Descriptor& socket)
{
	// Stays zero when the call fails, so that the port is 0 then.
	sockaddr_in address{};
	socklen_t size = sizeof(address);
	getsockname(socket.Get(), reinterpret_cast<sockaddr*>(&address), &size);
	return ntohs(address.sin_port);
}

Descriptor Accept(const Descriptor& listener, std::error_code& error)
{
	error.clear();
	// On Linux an accepted socket doesn't inherit these flags from the listener.
	Descriptor accepted(accept4(listener.Get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
	if (accepted.IsOpen()) {
		SendAtOnce(accepted);
	} else {
		error = LastError();
	}
	return accepted;
}

Descriptor ConnectToLoopback(uint16_t port, std::error_code& error)
{
	error.clear();
	// Blocking at first, so that connect returns only when it has succeeded or failed; fcntl
	// changes that afterwards.
	Descriptor connected(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
	const sockaddr_in address = LoopbackAddress(port);
	if (!connected.IsOpen() || connect(connected.Get(), AsGeneral(address), sizeof(address)) == -1 ||
	    fcntl(connected.Get(), F_SETFL, O_NONBLOCK) == -1) {
		error = LastError();
		return {};
	}
	SendAtOnce(connected);
	return connected;
}

std::error_code Receive(const Descriptor& socket, void* to, std::size_t size, std::size_t& count)
{
	return CountOrError(recv(socket.Get(), to, size, 0), count);
}

std::error_code Send(const Descriptor& socket, const void* from, std::size_t size, std::size_t& count)
{
	// Without MSG_NOSIGNAL a connection that the other side has closed would raise SIGPIPE, which
	// ends the process by default.
	return CountOrError(send(socket.Get(), from, size, MSG_NOSIGNAL), count);
}

void EndSending(const Descriptor& socket)
{
	shutdown(socket.Get(), SHUT_WR);
}

bool IsOwnAddress(const std::string& address)
{
	sockaddr_in wanted{};
	ifaddrs* first = nullptr;
	if (inet_pton(AF_INET, address.c_str(), &wanted.sin_addr) != 1) {
		return false;
	}
	if (IsLoopback(wanted)) { // all of it, though only one is listed
		return true;
	}
	if (getifaddrs(&first) == -1) {
		return false;
	}
	const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> all(first, &freeifaddrs);
	for (const ifaddrs* each = first; each != nullptr; each = each->ifa_next) {
		if (each->ifa_addr != nullptr && each->ifa_addr->sa_family == AF_INET &&
		    reinterpret_cast<const sockaddr_in*>(each->ifa_addr)->sin_addr.s_addr == wanted.sin_addr.s_addr) {
			return true;
		}
	}
	return false;
}

Descriptor ReceiveDatagrams(uint16_t port, std::error_code& error)
{
	error.clear();
	Descriptor receiver(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
	const sockaddr_in address = LoopbackAddress(port);
	if (!receiver.IsOpen() || bind(receiver.Get(), AsGeneral(address), sizeof(address)) == -1) {
		error = LastError();
		return {};
	}
	const int room = 4'194'304; // for those that come at once; the system gives what it allows
	setsockopt(receiver.Get(), SOL_SOCKET, SO_RCVBUF, &room, sizeof(room));
	return receiver;
}

Descriptor SendDatagrams(const std::string& host, uint16_t port, std::error_code& error)
{
	error.clear();
	Descriptor sender(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
	sockaddr_in address = LoopbackAddress(port);
	// A host name fails here, as nothing is looked up.
	if (inet_pton(AF_INET, host.c_str(), &address.sin_addr) != 1) {
		error = std::make_error_code(std::errc::invalid_argument);
		return {};
	}
	// For datagrams this sends nothing but fixes where Send goes. That nobody listens may show as
	// an error of a later Send.
	if (!sender.IsOpen() || connect(sender.Get(), AsGeneral(address), sizeof(address)) == -1) {
		error = LastError();
		return {};
	}
	return sender;
}

void SetMaxWaiting(int listener, int count)
{
	// Called again on a listening socket, listen only changes the length of its queue, up to the
	// system's limit.
	listen(listener, count);
}

std::optional<uint32_t> GetUserAtOtherEnd(int socket)
{
	Ends ends;
	socklen_t size = sizeof(sockaddr_in);
	if (getsockname(socket, reinterpret_cast<sockaddr*>(&ends.here), &size) == -1 ||
	    getpeername(socket, reinterpret_cast<sockaddr*>(&ends.there), &size) == -1) {
		return std::nullopt;
	}
	// True once the kernel has found a connection: from then on "not found" is believed, and the
	// slow table isn't read.
	static std::atomic<bool> canKernelTell = false; // some are built without that, and say "not found"
	const std::optional<inet_diag_msg> end = AskKernel(ends);
	canKernelTell = canKernelTell || end;
	if (end && end->idiag_inode != 0) { // else it is closed already, and counts as root's
		return end->idiag_uid;
	}
	return canKernelTell || !IsLoopback(ends.there) ? std::nullopt : FindUser(ends);
}

bool HasOwnUserAtOtherEnd(int socket)
{
	// An unknown user equals nobody, so the answer is false then.
	return GetUserAtOtherEnd(socket) == geteuid();
}

void KeepAlive(int socket)
{
	const int on = 1;
	const int idleSeconds = 60;
	const int secondsBetween = 15;
	const int unanswered = 4;
	setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof(on));
	setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &idleSeconds, sizeof(idleSeconds));
	setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &secondsBetween, sizeof(secondsBetween));
	setsockopt(socket, IPPROTO_TCP, TCP_KEEPCNT, &unanswered, sizeof(unanswered));
	// 60 + 15 * 4 = 120 seconds, the time after which the unanswered probes give up too.
	const unsigned milliseconds = 1000U * (idleSeconds + secondsBetween * unanswered);
	setsockopt(
	    socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &milliseconds, sizeof(milliseconds)); // with bytes on the way
}

void ForgetUnsent(int socket)
{
	// With a time of 0, closing drops the bytes and resets the connection.
	const linger atOnce{.l_onoff = 1, .l_linger = 0};
	setsockopt(socket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof(atOnce));
}

void AcknowledgeNow(int socket)
{
	// The kernel may leave this mode by itself, so one call doesn't last for the whole connection.
	const int on = 1;
	setsockopt(socket, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof(on));
}

} // namespace platform
