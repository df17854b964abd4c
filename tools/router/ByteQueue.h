#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// Bytes that are added at the end and taken off the front.
class ByteQueue {
public:
	void Add(std::string_view bytes) { m_bytes.append(bytes); }
	void Drop(std::size_t count)
	{
		m_start += count;
		if (m_start >= m_bytes.size() / 2) { // half of it is used up: worth moving the rest
			m_bytes.erase(0, m_start);
			m_start = 0;
		}
	}
	[[nodiscard]] std::string_view View() const { return std::string_view(m_bytes).substr(m_start); }
	[[nodiscard]] std::size_t Size() const { return m_bytes.size() - m_start; }
	[[nodiscard]] bool IsEmpty() const { return Size() == 0; }

private:
	std::string m_bytes;
	std::size_t m_start = 0;
};
