#pragma once

#include <cstdint>

/// How often others asked for a file and got it: since the start of the program, and ever.
class CFileStatistic {
public:
	struct Counts {
		uint32_t requests = 0;
		uint32_t accepts = 0;
		uint64_t transferred = 0; ///< bytes
	};

	void AddRequest()
	{
		++m_session.requests;
		++m_allTime.requests;
	}
	void AddAccepted()
	{
		++m_session.accepts;
		++m_allTime.accepts;
	}
	void AddTransferred(uint64_t bytes)
	{
		m_session.transferred += bytes;
		m_allTime.transferred += bytes;
	}

	[[nodiscard]] const Counts& GetSession() const { return m_session; }
	[[nodiscard]] const Counts& GetAllTime() const { return m_allTime; }
	void SetAllTime(const Counts& counts) { m_allTime = counts; }

private:
	Counts m_session;
	Counts m_allTime;
};
