/*
 * A TCP client whose calls wait, but can be stopped: the socket itself never blocks, and where it
 * has nothing to give or no room, WaitFor polls it until it is ready, m_patience has passed or a
 * stop is requested. Connect sets up m_socket, which Send and Receive then share.
 */
#include "libs/platform/TcpStream.h"

#include <poll.h>
#include <sys/socket.h>
#include <utility>

#include "libs/platform/HostLookUp.h"
#include "libs/platform/Socket.h"
#include "libs/platform/SystemCall.h"

namespace platform {

namespace {

constexpr std::chrono::milliseconds LOOK_FOR_STOP{50};

std::error_code TakePendingError(const Descriptor& socket)
{
	// Reading SO_ERROR also clears it; 0 means that the connection stands.
	int error = 0;
	socklen_t size = sizeof(error);
	getsockopt(socket.Get(), SOL_SOCKET, SO_ERROR, &error, &size);
	return {error, std::generic_category()};
}

} // namespace

TcpStream::TcpStream(std::stop_token stop, std::chrono::milliseconds patience)
    : m_stop(std::move(stop)), m_patience(patience)
{
}

std::error_code TcpStream::Connect(const std::string& host, uint16_t port)
{
	const AddressList addresses = LookUpHost(host, std::to_string(port), AF_UNSPEC, m_stop);
	// The result when there is no address to try.
	std::error_code error = std::make_error_code(
	    m_stop.stop_requested() ? std::errc::operation_canceled : std::errc::host_unreachable);
	for (const addrinfo* at = addresses.get(); at != nullptr; at = at->ai_next) {
		m_socket = Descriptor(socket(at->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
		if (m_socket.IsOpen() && connect(m_socket.Get(), at->ai_addr, at->ai_addrlen) == 0) {
			return {};
		}
		error = LastError();
		if (error == std::errc::operation_in_progress) {
			// Each address gets the whole patience anew, so three silent ones take three times as
			// long.
			error = WaitFor(POLLOUT);
			if (!error) {
				error = TakePendingError(m_socket);
			}
		}
		if (!error || m_stop.stop_requested()) {
			break;
		}
	}
	return error;
}

std::error_code TcpStream::Send(std::string_view bytes)
{
	while (!bytes.empty()) {
		std::size_t count = 0;
		std::error_code error = platform::Send(m_socket, bytes.data(), bytes.size(), count);
		if (error == std::errc::operation_would_block) {
			// After a wait `count` is still 0, so the loop tries the same bytes again.
			error = WaitFor(POLLOUT);
		}
		if (error) {
			return error;
		}
		bytes.remove_prefix(count);
	}
	return {};
}

std::error_code TcpStream::Receive(void* to, std::size_t size, std::size_t& count)
{
	for (;;) {
		std::error_code error = platform::Receive(m_socket, to, size, count);
		if (error == std::errc::operation_would_block) {
			error = WaitFor(POLLIN);
			if (!error) {
				continue;
			}
		}
		return error;
	}
}

std::error_code TcpStream::WaitFor(short events) const
{
	using Clock = std::chrono::steady_clock;
	const Clock::time_point end = Clock::now() + m_patience;
	pollfd waiting{m_socket.Get(), events, 0};
	while (!m_stop.stop_requested()) {
		// Also true for an error or a hang-up, which the next call on the socket then reports.
		if (poll(&waiting, 1, static_cast<int>(LOOK_FOR_STOP.count())) > 0) {
			return {};
		}
		// Looked at after each 50 ms: a patience of 120 ms ends after about 150.
		if (Clock::now() >= end) {
			return std::make_error_code(std::errc::timed_out);
		}
	}
	return std::make_error_code(std::errc::operation_canceled);
}

} // namespace platform
