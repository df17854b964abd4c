#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <vector>

class CECTag;
class CI2PAddress;
class CMD4Hash;
class wxString;

/// What one peer knows already about one object: the last value of each name that was sent to it.
///
/// There are millions of values, which are only compared. So 48 bits stand for each, and it is compared
/// before a tag is made of it.
class CECValueMap {
public:
	/// True, and remembered, when the peer doesn't have this tag yet.
	[[nodiscard]] bool Update(const CECTag& tag);
	/// The same for a tag that isn't made yet.
	template <typename T>
	[[nodiscard]] bool Update(uint16_t name, const T& value)
	{
		return Remember(name, DigestOf(value));
	}
	/// The same for a number that stands for all values of the object. It saves the trouble of looking at
	/// them.
	[[nodiscard]] bool UpdateState(uint64_t state) { return std::exchange(m_state, state) != state; }
	/// The peer drops the value of that name. False when he has none.
	bool Forget(uint16_t name);

private:
	// Different values differ in the upper 48 bits.
	static uint64_t DigestOf(std::unsigned_integral auto value)
	{
		return value * uint64_t{0x9E3779B97F4A7C15};
	}
	static uint64_t DigestOf(double value) { return DigestOf(std::bit_cast<uint64_t>(value)); }
	static uint64_t DigestOf(std::span<const uint8_t> bytes);
	static uint64_t DigestOf(const wxString& text);
	static uint64_t DigestOf(const std::string& text);
	static uint64_t DigestOf(const CMD4Hash& hash);
	static uint64_t DigestOf(const CI2PAddress& destination);

	bool Remember(uint16_t name, uint64_t digest);

	std::vector<uint64_t> m_values; ///< with the name in the lower 16 bits
	std::size_t m_next = 0;         ///< the tags of an object mostly come in the same order
	uint64_t m_state = UINT64_MAX;
};
