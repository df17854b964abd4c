#pragma once

#include <string>

// Windows of other programs on the test's screen, by their title or a part of it.

void WaitForOtherWindow(const std::string& title);
/// Waits for it, and closes it as the button of its frame would.
void CloseOtherWindow(const std::string& title);
