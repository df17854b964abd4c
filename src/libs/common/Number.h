#pragma once

#include <charconv>
#include <optional>
#include <string_view>
#include <system_error>

/// The number that the whole text stands for in decimal digits; nothing for anything else, also when it is
/// too large for the type. Only types with a sign take one.
template <typename Number>
[[nodiscard]] std::optional<Number> ReadNumber(std::string_view text)
{
	Number number{};
	const char* const end = text.data() + text.size();
	const auto [stop, error] = std::from_chars(text.data(), end, number);
	return error == std::errc() && stop == end ? std::optional(number) : std::nullopt;
}
