#pragma once

#include <functional>

#include <wx/string.h>

/// Calls the function and logs what it throws: for the places behind which nobody could catch it.
/// False when it threw.
/// @param what names the work in the log line
bool RunGuarded(const wxString& what, const std::function<void()>& function);

/// The same for one step of the program's end: whatever fails there costs no other step, even when memory is
/// so short that not even the log line has room.
void TakeStep(const char* what, const std::function<void()>& step) noexcept;
