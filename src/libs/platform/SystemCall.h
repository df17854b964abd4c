#pragma once

#include <cerrno>
#include <system_error>

namespace platform {

/// The error that the last system call of this thread left behind.
[[nodiscard]] inline std::error_code LastError()
{
	return {errno, std::generic_category()};
}

/// The error of a call that has just returned this: -1 when it failed.
template <typename Result>
[[nodiscard]] std::error_code ErrorOf(Result returned)
{
	return returned == -1 ? LastError() : std::error_code();
}

/// Repeats a call for as long as signals interrupt it.
template <typename Call>
auto Insist(Call call)
{
	auto result = call();
	while (result == -1 && errno == EINTR) {
		result = call();
	}
	return result;
}

} // namespace platform
