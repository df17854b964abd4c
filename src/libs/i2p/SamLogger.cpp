/*
 * Holds the loggers, which write nothing at first, and blanks out private keys in lines meant for
 * a log.
 */
#include "libs/i2p/SamLogger.h"

#include <algorithm>

namespace {

CSamLogger g_silent;

} // namespace

SamLoggers g_samLoggers{&g_silent, &g_silent, &g_silent, &g_silent, &g_silent};

std::string HidePrivateKeys(std::string_view line)
{
	std::string shown(line);
	if (!line.starts_with("SESSION") && !line.starts_with("DEST")) {
		return shown;
	}
	for (const std::string_view key : {" DESTINATION=", " PRIV="}) {
		const std::size_t found = shown.find(key);
		if (found != shown.npos) {
			const std::size_t begin = found + key.size();
			// The key ends at the next blank or with the line; what follows stays readable.
			const std::size_t end = std::min(shown.find_first_of(" \t\n", begin), shown.size());
			shown.replace(begin, end - begin, "...");
		}
	}
	return shown;
}
