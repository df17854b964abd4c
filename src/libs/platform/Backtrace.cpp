/*
 * Collects the stack of the calling thread and makes its C++ names readable. GetBacktrace sends
 * each frame through DemangleFrame to Demangle, while WriteBacktrace hands the raw addresses
 * straight to standard error.
 */
#include "libs/platform/Backtrace.h"

#include <array>
#include <cstdlib>
#include <cxxabi.h>
#include <execinfo.h>
#include <memory>
#include <unistd.h>

namespace platform {

namespace {

// GetBacktrace itself, which would otherwise stand first in its own list.
constexpr unsigned OWN_FRAMES = 1;
constexpr int MAX_FRAMES = 100;

struct Free {
	void operator()(void* memory) const { std::free(memory); }
};

/// Only the first backtrace of a process takes memory: this one.
[[maybe_unused]] const int g_first = [] {
	void* frame = nullptr;
	return backtrace(&frame, 1);
}();

/// The system writes "program(symbol+offset) [address]"; the symbol is made readable.
std::string DemangleFrame(const std::string& frame)
{
	// Without a parenthesis, npos + 1 wraps to 0, which the check below relies on. In
	// "prog(_Z3foov+0x1c)" start is 5 and end is 12, which gives "prog(foo()+0x1c)".
	const std::size_t start = frame.find('(') + 1;
	const std::size_t end = frame.find('+', start);
	if (start == 0 || end == frame.npos) {
		return frame;
	}
	return frame.substr(0, start) + Demangle(frame.substr(start, end - start)) + frame.substr(end);
}

} // namespace

std::vector<std::string> GetBacktrace(unsigned skip)
{
	std::array<void*, MAX_FRAMES> addresses{};
	const int count = backtrace(addresses.data(), static_cast<int>(addresses.size()));
	// The array and its strings are one block, so a single free is enough. Null when memory ran
	// out: the result is empty then.
	const std::unique_ptr<char*[], Free> symbols(backtrace_symbols(addresses.data(), count));
	std::vector<std::string> frames;
	for (std::size_t i = skip + OWN_FRAMES; symbols && i < static_cast<std::size_t>(count); ++i) {
		frames.push_back(DemangleFrame(symbols[i]));
	}
	return frames;
}

void WriteBacktrace()
{
	std::array<void*, MAX_FRAMES> addresses{};
	const int count = backtrace(addresses.data(), MAX_FRAMES);
	backtrace_symbols_fd(addresses.data(), count, STDERR_FILENO);
}

std::string Demangle(const std::string& symbol)
{
	const std::unique_ptr<char, Free> name(abi::__cxa_demangle(symbol.c_str(), nullptr, nullptr, nullptr));
	return name ? name.get() : symbol;
}

} // namespace platform
