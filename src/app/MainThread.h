#pragma once

#include <functional>

/// Has a function run on the main thread: soon, never before the current event handler has returned, and in
/// the order of the calls. Any thread. Calls that still wait when the program ends are dropped.
///
/// Results of background work travel this way. The function captures values, and names by id whatever may be
/// gone when it runs.
void RunOnMainThread(std::function<void()> function);
