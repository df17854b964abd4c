#pragma once

#include <memory>
#include <netdb.h>
#include <stop_token>
#include <string>

namespace platform {

using AddressList = std::unique_ptr<addrinfo, decltype(&freeaddrinfo)>;

/// The stream addresses behind a host name, or null. Name servers may take long, so it is for threads that
/// may wait; a stop request ends it at once.
/// @param family AF_INET for IPv4 only, AF_UNSPEC for any
[[nodiscard]] AddressList LookUpHost(
    const std::string& host, const std::string& port, int family, const std::stop_token& stop);

/// The first IPv4 address behind a host name, in the dotted form; "" when there is none. Waits as LookUpHost.
[[nodiscard]] std::string FindAddress(const std::string& host, const std::stop_token& stop);
/// Whether a host name has an address of any kind. Waits likewise.
[[nodiscard]] bool IsKnownHost(const std::string& host, const std::stop_token& stop);

} // namespace platform
