#pragma once

#include <system_error>
#include <utility>

namespace platform {

/// Owns one descriptor of the system, whatever is behind it, and closes it at the end.
class Descriptor {
public:
	Descriptor() = default;
	explicit Descriptor(int number) : m_number(number) {}
	~Descriptor();
	Descriptor(Descriptor&& other) noexcept : m_number(std::exchange(other.m_number, -1)) {}
	Descriptor& operator=(Descriptor&& other) noexcept;

	[[nodiscard]] bool IsOpen() const { return m_number != -1; }
	[[nodiscard]] int Get() const { return m_number; }
	/// Gives the descriptor away: the caller closes it.
	[[nodiscard]] int Release() { return std::exchange(m_number, -1); }
	/// It is closed afterwards, also after an error.
	std::error_code Close();

private:
	int m_number = -1;
};

} // namespace platform
