#pragma once

#include <cstddef>
#include <string>

/// An empty disk of its own behind a directory, for as long as it lives. Only this thread and the programs
/// that it starts see it.
class SmallDisk {
public:
	/// @param files how many may be there; 0 when only the bytes count
	SmallDisk(std::string directory, std::size_t bytes, std::size_t files = 0);
	~SmallDisk();
	SmallDisk(const SmallDisk&) = delete;
	SmallDisk& operator=(const SmallDisk&) = delete;

	/// False where this user may not mount anything. In a program with threads only root may.
	[[nodiscard]] bool IsMounted() const { return m_isMounted; }

private:
	std::string m_directory;
	bool m_isMounted = false;
};
