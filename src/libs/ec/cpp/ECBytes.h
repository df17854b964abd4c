/*
 * Holds a run of bytes whose size alone tells where they are: up to 16 lie in the object, from 17
 * on they are on the heap and owned by it. Each access asks IsInside, so size and storage must
 * change together, which Swap does for moving and assigning.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <utility>

/// A fixed number of bytes, up to 16 of them without an allocation: most values of a tag are that short.
class CECBytes {
public:
	CECBytes() = default;
	/// Zero bytes, to be filled in place.
	explicit CECBytes(uint32_t size) : m_size(size)
	{
		if (!IsInside()) {
			m_value.outside = new uint8_t[size](); // NOLINT(cppcoreguidelines-owning-memory)
		}
	}
	explicit CECBytes(std::span<const uint8_t> bytes) : CECBytes(static_cast<uint32_t>(bytes.size()))
	{
		std::ranges::copy(bytes, Data());
	}
	CECBytes(const CECBytes& other) : CECBytes(std::span<const uint8_t>(other)) {}
	CECBytes(CECBytes&& other) noexcept { Swap(other); }
	// Takes its argument by value: the copy or move is done before anything changes here, and the
	// old bytes go away with the argument.
	CECBytes& operator=(CECBytes other) noexcept
	{
		Swap(other);
		return *this;
	}
	~CECBytes()
	{
		if (!IsInside()) {
			delete[] m_value.outside;
		}
	}

	[[nodiscard]] uint32_t Size() const { return m_size; }
	[[nodiscard]] uint8_t* Data() { return IsInside() ? m_value.inside : m_value.outside; }
	[[nodiscard]] const uint8_t* Data() const { return IsInside() ? m_value.inside : m_value.outside; }
	operator std::span<const uint8_t>() const { return {Data(), m_size}; }

	friend bool operator==(const CECBytes& a, const CECBytes& b)
	{
		return a.m_size == b.m_size && std::memcmp(a.Data(), b.Data(), a.m_size) == 0;
	}

private:
	[[nodiscard]] bool IsInside() const { return m_size <= sizeof m_value; }
	void Swap(CECBytes& other) noexcept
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
