#pragma once

#include <sys/resource.h>

/// This process can have only so many files and sockets open, for as long as the object lives. With 0 it can
/// open none, whatever it closes before.
///
/// Let the tested code run once without it: where the sanitizers haven't been before, they open some, too,
/// and end the test when they can't.
class DescriptorLimit {
public:
	explicit DescriptorLimit(rlim_t limit)
	{
		getrlimit(RLIMIT_NOFILE, &m_usual);
		const rlimit lowered{limit, m_usual.rlim_max};
		setrlimit(RLIMIT_NOFILE, &lowered);
	}
	~DescriptorLimit() { setrlimit(RLIMIT_NOFILE, &m_usual); }
	DescriptorLimit(const DescriptorLimit&) = delete;
	DescriptorLimit& operator=(const DescriptorLimit&) = delete;

private:
	rlimit m_usual{};
};
