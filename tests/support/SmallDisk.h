#pragma once

#include <cstddef>
#include <string>

/// An empty disk of its own behind a directory, for as long as it lives. Only this thread and the programs
/// that it starts see it.
class SmallDisk {
public:
	/// Throws std::system_error where this user may not mount anything.
	SmallDisk(std::string directory, std::size_t bytes);
	~SmallDisk();
	SmallDisk(const SmallDisk&) = delete;
	SmallDisk& operator=(const SmallDisk&) = delete;

private:
	std::string m_directory;
};
