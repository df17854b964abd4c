#pragma once

#include <csignal>

#include <sys/resource.h>

/// For as long as it lives no file grows beyond the size: a write ends early, as on a full disk.
class FullDisk {
public:
	explicit FullDisk(rlim_t size)
	{
		std::signal(SIGXFSZ, SIG_IGN);
		getrlimit(RLIMIT_FSIZE, &m_old);
		const rlimit limit{size, m_old.rlim_max};
		setrlimit(RLIMIT_FSIZE, &limit);
	}
	~FullDisk() { setrlimit(RLIMIT_FSIZE, &m_old); }
	FullDisk(const FullDisk&) = delete;
	FullDisk& operator=(const FullDisk&) = delete;

private:
	rlimit m_old{};
};
