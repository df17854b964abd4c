#pragma once

namespace platform {

/// Tells the system that an open file will be read from begin to end, so that it reads ahead further.
void ExpectSequentialReading(int descriptor);

} // namespace platform
