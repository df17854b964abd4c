#pragma once

#include <atomic>
#include <cstdint>

/// The number by which remote controls name an object. All kinds of objects share one counter, and no number
/// comes back while the program runs. Any thread.
class CECID {
public:
	CECID() = default;
	/// The copy of an object that lives on the other side of the connection.
	explicit CECID(uint32_t id) : m_id(id) {}
	/// A copy is another object, with a number of its own.
	CECID(const CECID&) : CECID() {}
	CECID& operator=(const CECID&) { return *this; }

	[[nodiscard]] uint32_t GetECID() const { return m_id; }
	/// From now on the object counts as another one.
	void RenewECID() { m_id = ++s_last; }

private:
	inline static std::atomic<uint32_t> s_last{0};

	uint32_t m_id = ++s_last;
};
