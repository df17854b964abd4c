#pragma once

#include <wx/string.h>

/// From now on OnUnhandledException has the last word.
void InstallVarkDebugTerminateHandler();

/// Reports the exception in flight, if there is one, and a backtrace on standard error, then aborts.
[[noreturn]] void OnUnhandledException();

/// A line for each function that the thread is in, innermost first.
/// @param skip how many of the innermost to leave out
[[nodiscard]] wxString get_backtrace(unsigned skip);
/// The same on standard error.
void print_backtrace(unsigned skip);
