#pragma once

#include <string>
#include <vector>

/// The names of the files that the system was told to bring to the disk since the last call, in that order.
/// After a power failure the others may be empty.
[[nodiscard]] std::vector<std::string> TakeFlushedFiles();
