#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

/// One line of a client: two words, then KEY=VALUE pairs.
struct Command {
	std::string name; ///< the two words: "STREAM CONNECT"
	std::map<std::string, std::string, std::less<>> values;
	std::string payload; ///< what followed the line

	/// The value, or "" when the line has none.
	[[nodiscard]] std::string Get(std::string_view key) const;
	/// The value as a decimal number, if it is one.
	[[nodiscard]] std::optional<std::size_t> GetNumber(std::string_view key) const;
};

/// A value that begins with a double quote runs to the next one, blanks included.
[[nodiscard]] Command ReadCommand(std::string_view line);
