#pragma once

#include <cstdint>

/// The number by which remote controls name an object. All kinds of objects share one counter, and no number
/// comes back while the program runs. Each start begins with another one: who answers a question about file
/// 20 after the daemon was restarted means none that is 20 by now. Any thread.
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
	void RenewECID() { m_id = MakeNumber(); }

private:
	[[nodiscard]] static uint32_t MakeNumber();

	uint32_t m_id = MakeNumber();
};
