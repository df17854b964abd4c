#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

/// A range of a filter list. Who is in it is blocked when the level lies below the user's.
struct IPFilterEntry {
	uint32_t first = 0;
	uint32_t last = 0; ///< inclusive; a careless list may name it first
	uint8_t level = 0;
};

/// Reads the lines of a filter list, in either of two forms:
///
///     10.0.0.0 - 10.0.0.255 , 100 , any description
///     any description:10.0.0.0-10.0.0.255
///
/// Blank lines and those that begin with "#" don't count, all others are malformed.
class IPFilterScanner {
public:
	/// The text must outlive the scanner.
	explicit IPFilterScanner(std::string_view text) : m_text(text) {}

	/// The next range; nothing at the end of the text.
	[[nodiscard]] std::optional<IPFilterEntry> Lex();
	[[nodiscard]] unsigned GetMalformedCount() const { return m_malformed; }

private:
	std::string_view m_text; ///< what is left
	unsigned m_line = 0;
	unsigned m_malformed = 0;
};
