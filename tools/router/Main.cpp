#include <charconv>
#include <cstdint>
#include <iostream>
#include <string_view>
#include <system_error>

#include "libs/platform/System.h"
#include "router/Bridge.h"
#include "router/Loop.h"

// orvex-router [PORT]: stands in for an I2P router until a signal ends it.
int main(int argc, char** argv)
{
	uint16_t port = 7656;
	const std::string_view text = argc == 2 ? argv[1] : "7656";
	const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
	if (argc > 2 || error != std::errc() || end != text.data() + text.size()) {
		std::cerr << "usage: orvex-router [PORT]\n";
		return 2;
	}
	platform::RaiseDescriptorLimit();
	try {
		Loop loop(port);
		Bridge bridge(loop);
		std::cout << "orvex-router: SAM bridge on 127.0.0.1:" << loop.GetPort()
		          << "; only programs on this machine can be reached through it" << std::endl;
		loop.Run(bridge);
	} catch (const std::system_error& failure) {
		std::cerr << "orvex-router: " << failure.what() << "\n";
		return 1;
	}
}
