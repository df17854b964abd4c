#pragma once

#include <cstdint>
#include <utility>

/// A value that counts how often it was written to: whoever shows it can pass it by while the number stays.
template <typename T>
class CWatched {
public:
	CWatched() = default;
	explicit CWatched(T value) : m_value(std::move(value)) {}

	const T& operator*() const { return m_value; }
	const T* operator->() const { return &m_value; }
	/// The only way to write to it.
	[[nodiscard]] T& Change()
	{
		++m_changes;
		return m_value;
	}
	[[nodiscard]] uint32_t CountChanges() const { return m_changes; }

private:
	uint32_t m_changes = 0;
	T m_value{};
};
