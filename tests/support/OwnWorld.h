#pragma once

/// Separates the calling process from others as `unshare` does. Users may do this as the masters of a world
/// of their own, and only while they have a single thread. Throws std::system_error.
/// @param kinds such as CLONE_NEWNET
void LeaveTheOthers(int kinds);
