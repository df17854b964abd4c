#pragma once

#include <future>
#include <memory>
#include <utility>

#include <gtest/gtest.h>

#include "daemon/runtime/ThreadScheduler.h"

/// Tasks of one type wait as long as it lives.
class Obstacle {
public:
	explicit Obstacle(const wxString& type)
	{
		EXPECT_TRUE(CThreadScheduler::AddTask(std::make_unique<Task>(type, m_end.get_future())));
	}
	~Obstacle() { m_end.set_value(); }
	Obstacle(const Obstacle&) = delete;
	Obstacle& operator=(const Obstacle&) = delete;

private:
	class Task : public CThreadTask {
	public:
		Task(const wxString& type, std::future<void> end)
		    : CThreadTask(type, wxString("Obstacle ") << ++s_count, 100), m_end(std::move(end))
		{
		}

	private:
		void Entry() override { m_end.wait(); }

		static inline unsigned s_count = 0; ///< one may still wait for its turn when the next comes
		std::future<void> m_end;
	};

	std::promise<void> m_end;
};
