/*
 * Looks names up on a detached thread, while the caller waits for the result or a stop request.
 * FindAddress and IsKnownHost go through LookUpHost and block likewise.
 */
#include "libs/platform/HostLookUp.h"

#include <array>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <sys/socket.h>
#include <system_error>
#include <thread>

namespace platform {

namespace {

// Shared by the caller and the thread, and destroyed with the last of them, so a result that comes
// too late is freed here.
struct LookUp {
	std::mutex mutex;
	std::condition_variable_any changed;
	std::optional<AddressList> result;

	void Run(const std::string& host, const std::string& port, int family)
	{
		addrinfo hints{};
		hints.ai_family = family;
		hints.ai_socktype = SOCK_STREAM;
		addrinfo* found = nullptr;
		const bool isFound = getaddrinfo(host.c_str(), port.c_str(), &hints, &found) == 0;
		const std::scoped_lock lock(mutex);
		// A failed look-up also sets result, to a null list; otherwise the caller would wait on.
		result.emplace(isFound ? found : nullptr, &freeaddrinfo);
		changed.notify_all();
	}
};

} // namespace

AddressList LookUpHost(
    const std::string& host, const std::string& port, int family, const std::stop_token& stop)
{
	const auto lookUp = std::make_shared<LookUp>();
	try {
		// Nothing ends the system's call early, so it has a thread that can be left behind.
		std::thread([=] { lookUp->Run(host, port, family); }).detach();
	} catch (const std::system_error&) {
		return {nullptr, &freeaddrinfo};
	}
	std::unique_lock lock(lookUp->mutex);
	// The predicate decides, so a result that is there already is returned even after a stop
	// request.
	if (!lookUp->changed.wait(lock, stop, [&] { return lookUp->result.has_value(); })) {
		return {nullptr, &freeaddrinfo};
	}
	return std::move(*lookUp->result);
}

std::string FindAddress(const std::string& host, const std::stop_token& stop)
{
	const AddressList found = LookUpHost(host, "0", AF_INET, stop);
	std::array<char, NI_MAXHOST> text{};
	if (found) {
		getnameinfo(found->ai_addr, found->ai_addrlen, text.data(), text.size(), nullptr, 0, NI_NUMERICHOST);
	}
	return text.data();
}

bool IsKnownHost(const std::string& host, const std::stop_token& stop)
{
	return LookUpHost(host, "0", AF_UNSPEC, stop) != nullptr;
}

} // namespace platform
