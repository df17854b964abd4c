#pragma once

#include <wx/string.h>

/// From now on OnUnhandledException has the last word.
void InstallVarkDebugTerminateHandler();

/// Reports the exception in flight, if there is one, and a backtrace on standard error, then aborts.
[[noreturn]] void OnUnhandledException();

/// Tells of an assertion that has failed, with a backtrace, on standard error. For wxApp::OnAssertFailure.
/// @param message may be null, as the other texts
void ReportAssertion(
    const wxChar* file, int line, const wxChar* function, const wxChar* condition, const wxChar* message);

/// A line for each function that the thread is in, innermost first.
/// @param skip how many of the innermost to leave out
[[nodiscard]] wxString get_backtrace(unsigned skip);
/// The same on standard error.
void print_backtrace(unsigned skip);
