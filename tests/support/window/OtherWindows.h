#pragma once

#include <string>

/// Waits for a window of another program on the test's screen, and closes it as its frame's button would.
/// @param title or a part of it
void CloseOtherWindow(const std::string& title);
