#include <charconv>
#include <chrono>
#include <cstdint>
#include <iostream>
#include <string_view>
#include <system_error>

#include "libs/platform/System.h"
#include "router/Bridge.h"
#include "router/Loop.h"

namespace {

template <typename Number>
bool Read(std::string_view text, Number& number)
{
	const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
	return error == std::errc() && end == text.data() + text.size();
}

} // namespace

// orvex-router [PORT [SILENCE]]: stands in for an I2P router until a signal ends it. SILENCE is how many
// seconds streams stay open whose other end has gone.
int main(int argc, char** argv)
{
	uint16_t port = 7656;
	unsigned silence = 0;
	if (argc > 3 || (argc > 1 && !Read(argv[1], port)) || (argc > 2 && !Read(argv[2], silence))) {
		std::cerr << "usage: orvex-router [PORT [SILENCE]]\n";
		return 2;
	}
	platform::RaiseDescriptorLimit();
	try {
		Loop loop(port);
		Bridge bridge(loop, {.silence = std::chrono::seconds(silence)});
		std::cout << "orvex-router: SAM bridge on 127.0.0.1:" << loop.GetPort()
		          << "; only programs on this machine can be reached through it" << std::endl;
		loop.Run(bridge);
	} catch (const std::system_error& failure) {
		std::cerr << "orvex-router: " << failure.what() << "\n";
		return 1;
	}
}
