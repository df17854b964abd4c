#pragma once

#include <cstdint>
#include <span>
#include <string_view>

// The same memory in its two types: files and streams take characters, packets and digests take bytes.

[[nodiscard]] inline std::span<const uint8_t> AsBytes(std::string_view characters)
{
	return {reinterpret_cast<const uint8_t*>(characters.data()), characters.size()};
}

[[nodiscard]] inline std::string_view AsCharacters(std::span<const uint8_t> bytes)
{
	return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
