#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace platform {

/// The system's own words for an errno value, "" for a number it does not know. Safe in every thread.
[[nodiscard]] std::string ErrorText(int error);

/// From now on the calling thread runs only when nobody else wants to.
void YieldToOthers();

/// Lets this process open as many files and sockets as the system grants it at all. Not for programs that
/// wait with select().
void RaiseDescriptorLimit();

/// How many files and sockets this process may have open at once.
[[nodiscard]] std::size_t GetDescriptorLimit();

/// Opens those of the three standard streams that whoever started the program has closed. Otherwise their
/// numbers, and what is printed, would go to the next files that are opened. Call it first in main().
void ReserveStandardStreams();

/// Undoes what whoever started the program may have left behind: signals that are held back, so that nobody
/// can end it, and a mask that keeps us out of our own new files. And a write beyond the user's limit for
/// files fails from now on, as on a full disk, instead of ending the program. Call it before there are
/// threads.
void BeginAfresh();

/// Large blocks of memory go back to the system as soon as they are free. By default the first one that is
/// freed makes the process keep all others of its size. Call it at the beginning.
void ReturnFreeMemory();

/// Prints on standard output. Where that would have to wait, for a terminal that somebody has paused or for
/// the reader of a full pipe, the text is dropped.
void PrintWithoutWaiting(std::string_view text);

/// Ends the process after so many seconds, whatever it is stuck in.
void EndProcessAfter(unsigned seconds);

} // namespace platform
