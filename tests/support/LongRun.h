#pragma once

#include <cstdlib>

/// What a test of long runs takes from the environment, such as its seconds and its seed.
inline unsigned GetSetting(const char* name, unsigned standard)
{
	const char* text = std::getenv(name);
	return text == nullptr ? standard : static_cast<unsigned>(std::atoi(text));
}
