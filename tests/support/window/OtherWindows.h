#pragma once

#include <string>

// Windows of other programs on the test's screen, by their title or a part of it.

[[nodiscard]] bool HasOtherWindow(const std::string& title);
void WaitForOtherWindow(const std::string& title);
/// Waits for it, and closes it as the button of its frame would.
void CloseOtherWindow(const std::string& title);
/// Waits for it, and gives it another size as a user would at its frame.
void ResizeOtherWindow(const std::string& title, unsigned width, unsigned height);
/// Waits for it, and lets it have the keyboard.
void FocusOtherWindow(const std::string& title);
/// The same, and presses a key there.
/// @param key of the toolkit, such as WXK_RETURN
void PressKeyInOtherWindow(const std::string& title, int key, int modifiers = 0);
/// For Alt the toolkit presses the key that has the symbol "Meta": the right one gets it, too. Newer keymaps
/// have it only on a key that does nothing.
void MakeAltUsable();
