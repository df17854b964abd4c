#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <stop_token>
#include <string>
#include <string_view>
#include <system_error>

#include "libs/platform/Descriptor.h"

namespace platform {

/// A TCP connection for a thread that has nothing else to do: its calls wait. They fail with `timed_out` when
/// nothing moves for the given time, and soon after a stop request with `operation_canceled`.
class TcpStream {
public:
	TcpStream(std::stop_token stop, std::chrono::milliseconds patience);

	/// @param host an address or a name that the system looks up: only for hosts of the user's own settings
	[[nodiscard]] std::error_code Connect(const std::string& host, uint16_t port);
	[[nodiscard]] std::error_code Send(std::string_view bytes);
	/// At least one byte; `count` 0 without an error when the other side sends no more.
	[[nodiscard]] std::error_code Receive(void* to, std::size_t size, std::size_t& count);

private:
	std::error_code WaitFor(short events) const;

	std::stop_token m_stop;
	std::chrono::milliseconds m_patience;
	Descriptor m_socket;
};

} // namespace platform
