#pragma once

#include <string>

/// Puts the number that every written tag carries into expected bytes, for each "#".
[[nodiscard]] inline std::string WithSequence(std::string text)
{
	for (std::size_t at = text.find('#'); at != text.npos; at = text.find('#')) {
		text.replace(at, 1, "01 00 00 00");
	}
	return text;
}
