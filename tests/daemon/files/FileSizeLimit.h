#pragma once

#include <csignal>

#include <sys/resource.h>

/// Files can't grow beyond a size for as long as it lives: a write ends early, as on a full disk.
class FileSizeLimit {
public:
	explicit FileSizeLimit(rlim_t size)
	{
		std::signal(SIGXFSZ, SIG_IGN);
		getrlimit(RLIMIT_FSIZE, &m_old);
		const rlimit limit{size, m_old.rlim_max};
		setrlimit(RLIMIT_FSIZE, &limit);
	}
	~FileSizeLimit() { setrlimit(RLIMIT_FSIZE, &m_old); }
	FileSizeLimit(const FileSizeLimit&) = delete;
	FileSizeLimit& operator=(const FileSizeLimit&) = delete;

private:
	rlimit m_old{};
};
