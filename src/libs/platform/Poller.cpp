/*
 * Waits on an epoll set that holds the added descriptors and an eventfd of its own. Wake writes to
 * that eventfd, which ends a Wait on another thread; the Poller's own address marks its event, so
 * it isn't handed to the caller.
 */
#include "libs/platform/Poller.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstdint>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "libs/platform/SystemCall.h"

namespace platform {

Poller::Poller() : m_epoll(epoll_create1(EPOLL_CLOEXEC)), m_wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
{
	if (!m_epoll.IsOpen() || !m_wake.IsOpen()) {
		throw std::system_error(LastError(), "cannot wait for sockets");
	}
	if (const std::error_code error = Add(m_wake, this)) {
		throw std::system_error(error, "cannot wait for sockets");
	}
}

std::error_code Poller::Add(const Descriptor& descriptor, void* owner)
{
	epoll_event event{};
	// With EPOLLET a socket that stays writable isn't reported again and again, so both directions
	// can stay registered.
	event.events = EPOLLIN | EPOLLOUT | EPOLLRDHUP | EPOLLET;
	event.data.ptr = owner;
	return ErrorOf(epoll_ctl(m_epoll.Get(), EPOLL_CTL_ADD, descriptor.Get(), &event));
}

void Poller::Remove(const Descriptor& descriptor)
{
	epoll_ctl(m_epoll.Get(), EPOLL_CTL_DEL, descriptor.Get(), nullptr);
}

std::vector<Poller::Event> Poller::Wait(std::optional<std::chrono::milliseconds> time)
{
	std::array<epoll_event, 64> happened{};
	const auto longest = std::chrono::milliseconds(INT_MAX);
	// To epoll_wait -1 means no limit, so a time already past, such as -5 ms, is raised to 0.
	const int timeout =
	    time ? static_cast<int>(std::clamp(*time, std::chrono::milliseconds(0), longest).count()) : -1;
	// A signal gives -1, and the list is then empty; what exceeds 64 events comes with a later
	// call.
	const int count = epoll_wait(m_epoll.Get(), happened.data(), static_cast<int>(happened.size()), timeout);
	std::vector<Event> events;
	for (int i = 0; i < count; ++i) {
		const epoll_event& event = happened[static_cast<std::size_t>(i)];
		if (event.data.ptr == this) {
			uint64_t calls = 0;
			[[maybe_unused]] const ssize_t ignored = read(m_wake.Get(), &calls, sizeof(calls));
			continue;
		}
		// An error or hang-up sets both, so that whichever operation the owner tries meets it.
		const bool failed = (event.events & (EPOLLHUP | EPOLLERR)) != 0;
		events.push_back({event.data.ptr, failed || (event.events & (EPOLLIN | EPOLLRDHUP)) != 0,
		    failed || (event.events & EPOLLOUT) != 0});
	}
	return events;
}

void Poller::Wake()
{
	const uint64_t one = 1;
	[[maybe_unused]] const ssize_t ignored = write(m_wake.Get(), &one, sizeof(one));
}

} // namespace platform
