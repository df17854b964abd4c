#pragma once

namespace platform {

/// From now on Ctrl-C, SIGTERM and the end of the terminal don't end this process, but make the returned
/// descriptor readable, for a main loop to see. A process that hasn't ended after so many seconds is killed,
/// whatever it is stuck in. -1 when the system gives no descriptor: then all is as before.
/// Call it once.
[[nodiscard]] int CatchEndSignals(unsigned seconds);

} // namespace platform
