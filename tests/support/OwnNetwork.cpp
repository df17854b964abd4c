#include "support/OwnNetwork.h"

#include <arpa/inet.h>
#include <cstring>
#include <net/if.h>
#include <netinet/in.h>
#include <sched.h>
#include <stdexcept>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <system_error>

#include "libs/platform/Descriptor.h"
#include "support/OwnWorld.h"

namespace {

bool g_isHere = false;

void Set(unsigned long what, ifreq& request, const char* interface)
{
	const platform::Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
	std::strncpy(request.ifr_name, interface, IFNAMSIZ - 1);
	if (ioctl(socket.Get(), what, &request) != 0) {
		throw std::runtime_error("this network can't be set up");
	}
}

} // namespace

OwnNetwork::OwnNetwork()
{
	try {
		LeaveTheOthers(CLONE_NEWNET);
	} catch (const std::system_error&) {
		return;
	}
	ifreq request{};
	request.ifr_flags = IFF_UP;
	Set(SIOCSIFFLAGS, request, "lo"); // with it comes 127.0.0.1
	SetAddress(ADDRESS);
	g_isHere = true;
}

void OwnNetwork::SetAddress(const char* address)
{
	ifreq request{};
	sockaddr_in place{};
	place.sin_family = AF_INET;
	inet_pton(AF_INET, address, &place.sin_addr);
	std::memcpy(&request.ifr_addr, &place, sizeof(place));
	Set(SIOCSIFADDR, request, "lo:1");
}

bool OwnNetwork::IsHere()
{
	return g_isHere;
}
