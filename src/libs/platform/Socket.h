#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <system_error>

#include "libs/platform/Descriptor.h"

namespace platform {

// Between programs on this machine, over TCP where nothing else is said. No call here waits: where it would
// have to, it fails with `operation_would_block`, and a Poller tells when to try again.

/// Listens on 127.0.0.1; port 0 takes a free one. Not open, with `error` set, when the port is taken.
[[nodiscard]] Descriptor ListenOnLoopback(uint16_t port, std::error_code& error);
[[nodiscard]] uint16_t GetLocalPort(const Descriptor& socket);

/// The next waiting connection; not open, with `error` set, when there is none.
[[nodiscard]] Descriptor Accept(const Descriptor& listener, std::error_code& error);
/// A connection to a listener on 127.0.0.1; this one call waits, as briefly as the kernel takes.
[[nodiscard]] Descriptor ConnectToLoopback(uint16_t port, std::error_code& error);

/// `count` 0 without an error: the other side sends no more.
[[nodiscard]] std::error_code Receive(
    const Descriptor& socket, void* to, std::size_t size, std::size_t& count);
/// `count` may be less than `size`.
[[nodiscard]] std::error_code Send(
    const Descriptor& socket, const void* from, std::size_t size, std::size_t& count);
/// Tells the other side that no more will come; it may still send.
void EndSending(const Descriptor& socket);

/// Whether other programs reach this machine at that address, an IPv4 one in the dotted form.
[[nodiscard]] bool IsOwnAddress(const std::string& address);

/// Takes datagrams on 127.0.0.1; Receive gets one at a time. Not open, with `error` set, when the port is
/// taken.
[[nodiscard]] Descriptor ReceiveDatagrams(uint16_t port, std::error_code& error);
/// Send gives the datagrams to that port, whether anybody is there or not. The host is an IPv4 address.
[[nodiscard]] Descriptor SendDatagrams(const std::string& host, uint16_t port, std::error_code& error);

/// How many callers may wait until a listener accepts them. Whoever finds no room comes back after a second.
void SetMaxWaiting(int listener, int count);

/// Whose program has the other end of a TCP connection, by his number, when it is on this machine and still
/// open.
[[nodiscard]] std::optional<uint32_t> GetUserAtOtherEnd(int socket);
/// Whether that is our own user.
[[nodiscard]] bool HasOwnUserAtOtherEnd(int socket);

/// Asks the other machine, while nothing else is sent, whether it is still there. The connection is lost two
/// minutes after it has vanished.
void KeepAlive(int socket);
/// What the other side hasn't got yet when the socket is closed never reaches it. Otherwise the system goes
/// on trying for minutes.
void ForgetUnsent(int socket);
/// The other side hears at once, and not only after a while, that its bytes have arrived.
void AcknowledgeNow(int socket);

} // namespace platform
