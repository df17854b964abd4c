#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

struct MutationLimits {
	unsigned rounds = 5000;                        ///< random variants, after all truncations
	std::size_t allocation = std::size_t(1) << 20; ///< bytes that the reader may ask for at once
};

/// Feeds a reader of outside bytes with damaged copies of good samples: cut off at every byte, with flipped
/// bits, extreme values, missing, doubled and spliced pieces, and with plain noise. The same inputs in every
/// run.
///
///     ForEachMutation({sample}, [](std::span<const uint8_t> input) { ... });
///
/// The reader catches what it is allowed to throw. Anything else, a larger allocation too, fails the test.
/// For a long run by hand, MUTATION_ROUNDS in the environment stands for the number of rounds.
void ForEachMutation(const std::vector<std::vector<uint8_t>>& samples,
    const std::function<void(std::span<const uint8_t>)>& read, const MutationLimits& limits = {});

/// The bytes of a text, as a sample.
[[nodiscard]] inline std::vector<uint8_t> BytesOf(std::string_view text)
{
	return {text.begin(), text.end()};
}

/// The text of a mutated input.
[[nodiscard]] inline std::string_view TextOf(std::span<const uint8_t> bytes)
{
	return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
