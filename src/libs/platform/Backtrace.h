#pragma once

#include <string>
#include <vector>

namespace platform {

/// The functions that the calling thread is in, innermost first, each with its address.
/// @param skip how many of the innermost to leave out
[[nodiscard]] std::vector<std::string> GetBacktrace(unsigned skip);

/// Writes the same to standard error, with the symbols as they are. It takes no memory, so it also works when
/// the process has crashed while it took some.
void WriteBacktrace();

/// The readable name of a C++ symbol; any other text as it is.
[[nodiscard]] std::string Demangle(const std::string& symbol);

} // namespace platform
