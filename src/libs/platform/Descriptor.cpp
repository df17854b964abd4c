#include "libs/platform/Descriptor.h"

#include <unistd.h>

#include "libs/platform/SystemCall.h"

namespace platform {

Descriptor::~Descriptor()
{
	Close();
}

Descriptor& Descriptor::operator=(Descriptor&& other) noexcept
{
	if (this != &other) {
		Close();
		m_number = std::exchange(other.m_number, -1);
	}
	return *this;
}

std::error_code Descriptor::Close()
{
	if (m_number == -1) {
		return {};
	}
	// Linux frees the number also when it reports an error: a second try could close somebody else's file.
	return ErrorOf(close(std::exchange(m_number, -1)));
}

} // namespace platform
