#pragma once

#include <cstddef>
#include <system_error>

#include <wx/string.h>

/// What the system says about an error number; also for numbers that it doesn't know.
[[nodiscard]] wxString ErrorText(int error);
[[nodiscard]] inline wxString ErrorText(const std::error_code& error)
{
	return ErrorText(error.value());
}

/// The C library has a function of this name, but with another result on each system.
namespace text {

/// Copies the description of the error number. Returns 0, or -1 with errno: EINVAL for an unknown number,
/// ERANGE when the buffer holds only the beginning.
int strerror_r(int error, char* buffer, std::size_t length);

} // namespace text
