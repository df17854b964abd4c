#include "libs/common/ErrorText.h"

#include <array>
#include <cerrno>
#include <cstring>

#include "libs/common/Format.h"

wxString ErrorText(int error)
{
	std::array<char, 256> text{};
	text::strerror_r(error, text.data(), text.size());
	return text.front() != 0 ? wxString::FromUTF8(text.data()) : CFormat("Unknown error %d") % error;
}

namespace text {

int strerror_r(int error, char* buffer, std::size_t length)
{
	if (buffer == nullptr || length == 0) {
		errno = ERANGE;
		return -1;
	}
	const char* description = strerrordesc_np(error);
	if (description == nullptr) {
		errno = EINVAL;
		return -1;
	}
	std::strncpy(buffer, description, length - 1);
	buffer[length - 1] = 0;
	if (std::strlen(description) < length) {
		return 0;
	}
	errno = ERANGE;
	return -1;
}

} // namespace text
