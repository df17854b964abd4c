#pragma once

#include <cstddef>
#include <cstdint>

namespace platform {

/// Tells the system that an open file will be read from begin to end, so that it reads ahead further.
void ExpectSequentialReading(int descriptor);

/// Reads only what is in memory already, without waiting for the disk. Returns the number of bytes, 0 also
/// where the file system can't do this.
[[nodiscard]] std::size_t ReadCached(int descriptor, uint64_t position, void* to, std::size_t size);

/// Tells the disk of an open file from all others.
[[nodiscard]] uint64_t GetDiskNumber(int descriptor);

} // namespace platform
