/*
 * Gets the system's description of an error number, cut to the buffer if need be, and makes a
 * displayable text of it.
 */
#include "libs/common/ErrorText.h"

#include <array>
#include <cerrno>
#include <cstring>
#include <string>

#include "libs/common/Format.h"
#include "libs/platform/System.h"

wxString ErrorText(int error)
{
	std::array<char, 256> text{}; // far more than any description takes
	text::strerror_r(error, text.data(), text.size());
	// For an unknown number strerror_r leaves the zeroed buffer untouched, so an empty text means
	// that there is no description.
	return text.front() == 0 ? CFormat("Unknown error %d") % error : wxString::FromUTF8(text.data());
}

namespace text {

int strerror_r(int error, char* buffer, std::size_t length)
{
	if (buffer == nullptr || length == 0) {
		errno = ERANGE;
		return -1;
	}
	const std::string description = platform::ErrorText(error);
	if (description.empty()) {
		errno = EINVAL;
		return -1;
	}
	std::strncpy(buffer, description.c_str(), length - 1);
	// strncpy writes no final zero when the description fills the space.
	buffer[length - 1] = 0;
	if (description.size() < length) {
		return 0;
	}
	errno = ERANGE;
	return -1;
}

} // namespace text
