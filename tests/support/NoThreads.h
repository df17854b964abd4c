#pragma once

#include <cstddef>

#include <pthread.h>

/// The system starts no thread for this process: none has room for its stack.
class NoThreads {
public:
	NoThreads()
	{
		pthread_getattr_default_np(&m_usual);
		pthread_attr_t attributes;
		pthread_getattr_default_np(&attributes);
		pthread_attr_setstacksize(&attributes, std::size_t{1} << 50);
		pthread_setattr_default_np(&attributes);
		pthread_attr_destroy(&attributes);
	}
	~NoThreads()
	{
		pthread_setattr_default_np(&m_usual);
		pthread_attr_destroy(&m_usual);
	}
	NoThreads(const NoThreads&) = delete;
	NoThreads& operator=(const NoThreads&) = delete;

private:
	pthread_attr_t m_usual{};
};
