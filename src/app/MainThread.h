#pragma once

#include <functional>

/// Has a function run on the main thread: soon, never before the current event handler has returned, and in
/// the order of the calls. Any thread. Calls that still wait when the program ends are dropped.
///
/// Results of background work travel this way. The function captures values. Whoever may be gone when it runs
/// wraps it with his CLateResults.
void RunOnMainThread(std::function<void()> function);
