#include "support/Mutate.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <random>
#include <string>

#include <gtest/gtest.h>

#ifdef __SANITIZE_ADDRESS__
// the compiler has the function, but not its header
extern "C" int __sanitizer_install_malloc_and_free_hooks(
    void (*onMalloc)(const volatile void*, std::size_t), void (*onFree)(const volatile void*));
#endif

namespace {

using Bytes = std::vector<uint8_t>;

std::atomic<std::size_t> g_largestAllocation{0};

void WatchAllocations()
{
#ifdef __SANITIZE_ADDRESS__
	static const int installed = __sanitizer_install_malloc_and_free_hooks(
	    [](const volatile void*, std::size_t size) {
		    g_largestAllocation = std::max(g_largestAllocation.load(), size);
	    },
	    [](const volatile void*) {});
	ASSERT_NE(installed, 0);
#endif
}

class Mutator {
public:
	explicit Mutator(const std::vector<Bytes>& samples) : m_samples(samples) {}

	Bytes Next()
	{
		if (Below(10) == 0) {
			return Noise(Below(100));
		}
		Bytes bytes = AnySample();
		for (std::size_t changes = 1 + Below(4); changes != 0; --changes) {
			Change(bytes);
		}
		return bytes;
	}

private:
	std::size_t Below(std::size_t limit) { return limit == 0 ? 0 : m_random() % limit; }
	const Bytes& AnySample() { return m_samples[Below(m_samples.size())]; }

	Bytes Noise(std::size_t length)
	{
		Bytes bytes(length);
		std::ranges::generate(bytes, [&] { return static_cast<uint8_t>(m_random()); });
		return bytes;
	}

	/// A piece of the bytes, mostly a short one.
	std::pair<std::ptrdiff_t, std::ptrdiff_t> Piece(const Bytes& bytes)
	{
		const std::size_t begin = Below(bytes.size());
		const std::size_t longest = bytes.size() - begin;
		const std::size_t length = std::min(longest, 1 + Below(Below(4) == 0 ? longest : 8));
		return {static_cast<std::ptrdiff_t>(begin), static_cast<std::ptrdiff_t>(begin + length)};
	}

	void Change(Bytes& bytes)
	{
		constexpr std::array<uint8_t, 6> EXTREMES{0x00, 0x01, 0x7F, 0x80, 0xFE, 0xFF};
		if (bytes.empty()) {
			return;
		}
		const auto [begin, end] = Piece(bytes);
		switch (Below(6)) {
		case 0:
			bytes[static_cast<std::size_t>(begin)] ^= static_cast<uint8_t>(1U << Below(8));
			break;
		case 1:
			std::fill(bytes.begin() + begin, bytes.begin() + end, EXTREMES[Below(EXTREMES.size())]);
			break;
		case 2:
			bytes.erase(bytes.begin() + begin, bytes.begin() + end);
			break;
		case 3: {
			const Bytes piece(bytes.begin() + begin, bytes.begin() + end);
			bytes.insert(bytes.begin() + begin, piece.begin(), piece.end());
			break;
		}
		case 4: {
			const Bytes& other = AnySample();
			bytes.resize(static_cast<std::size_t>(begin));
			bytes.insert(
			    bytes.end(), other.begin() + static_cast<std::ptrdiff_t>(Below(other.size())), other.end());
			break;
		}
		default:
			bytes.resize(static_cast<std::size_t>(begin));
		}
	}

	const std::vector<Bytes>& m_samples;
	std::mt19937 m_random{20240229}; // NOLINT: the same inputs in every run
};

} // namespace

void ForEachMutation(const std::vector<Bytes>& samples,
    const std::function<void(std::span<const uint8_t>)>& read, const MutationLimits& limits)
{
	const char* wanted = std::getenv("MUTATION_ROUNDS");
	const unsigned rounds = wanted == nullptr ? limits.rounds : static_cast<unsigned>(std::stoul(wanted));
	WatchAllocations();
	unsigned count = 0;
	const auto feed = [&](std::span<const uint8_t> input) {
		const testing::ScopedTrace trace(__FILE__, __LINE__, "input " + std::to_string(count++));
		const Bytes exact(input.begin(), input.end()); // a read behind its end is found
		g_largestAllocation = 0;
		try {
			read(exact);
		} catch (...) {
			ADD_FAILURE() << "unexpected exception";
			throw;
		}
		ASSERT_LE(g_largestAllocation, limits.allocation);
	};
	for (const Bytes& sample : samples) {
		const std::size_t step = 1 + sample.size() / rounds;
		for (std::size_t length = 0; length <= sample.size(); length += step) {
			feed(std::span(sample).first(length));
		}
	}
	Mutator mutator(samples);
	for (unsigned round = 0; round < rounds && !testing::Test::HasFatalFailure(); ++round) {
		feed(mutator.Next());
	}
}
