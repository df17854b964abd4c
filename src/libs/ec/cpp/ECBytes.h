#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <utility>

/// A fixed number of bytes, up to 16 of them without an allocation: most values of a tag are that short.
class ECBytes {
public:
	ECBytes() = default;
	/// Zero bytes, to be filled in place.
	explicit ECBytes(uint32_t size) : m_size(size)
	{
		if (!IsInside()) {
			m_value.outside = new uint8_t[size](); // NOLINT(cppcoreguidelines-owning-memory)
		}
	}
	explicit ECBytes(std::span<const uint8_t> bytes) : ECBytes(static_cast<uint32_t>(bytes.size()))
	{
		std::copy(bytes.begin(), bytes.end(), Data());
	}
	ECBytes(const ECBytes& other) : ECBytes(std::span<const uint8_t>(other)) {}
	ECBytes(ECBytes&& other) noexcept { Swap(other); }
	ECBytes& operator=(ECBytes other) noexcept
	{
		Swap(other);
		return *this;
	}
	~ECBytes()
	{
		if (!IsInside()) {
			delete[] m_value.outside;
		}
	}

	[[nodiscard]] uint32_t Size() const { return m_size; }
	[[nodiscard]] uint8_t* Data() { return IsInside() ? m_value.inside : m_value.outside; }
	[[nodiscard]] const uint8_t* Data() const { return IsInside() ? m_value.inside : m_value.outside; }
	operator std::span<const uint8_t>() const { return {Data(), m_size}; }

	friend bool operator==(const ECBytes& a, const ECBytes& b)
	{
		return a.m_size == b.m_size && std::memcmp(a.Data(), b.Data(), a.m_size) == 0;
	}

private:
	[[nodiscard]] bool IsInside() const { return m_size <= sizeof m_value; }
	void Swap(ECBytes& other) noexcept
	{
		std::swap(m_value, other.m_value);
		std::swap(m_size, other.m_size);
	}

	union Value {
		uint8_t inside[16];
		uint8_t* outside;
	};

	Value m_value{};
	uint32_t m_size = 0;
};
