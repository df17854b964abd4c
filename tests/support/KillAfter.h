#pragma once

#include <functional>

/// Does the work in a process of its own, which is killed soon after it has told of so many steps.
/// @param work calls its argument after each step
/// @return how many steps were done: more than asked for when the kill came late, fewer when the work ended
/// first
unsigned KillAfter(unsigned steps, const std::function<void(const std::function<void()>& onStep)>& work);
