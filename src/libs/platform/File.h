#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <system_error>

#include "libs/platform/Descriptor.h"

namespace platform {

constexpr int ACCESS_NORMAL = 0666;  ///< what the user's umask leaves of it
constexpr int ACCESS_PRIVATE = 0600; ///< for whatever isn't meant for other users

/// A file on disk, without a buffer of its own. Calls that a signal interrupts go on by themselves.
/// Paths are bytes, as the file system has them.
class File {
public:
	enum class Mode {
		Read,
		ReadQuietly, ///< leaves the time of the last access, which a busy disk may be slow to take
		Write,       ///< created or emptied
		ReadWrite,   ///< must exist
		Append,      ///< created when missing; each write goes to the end, also when others have cut the file
		AppendNew,   ///< the same, but emptied first
		WriteNew,    ///< must not exist
	};

	/// Refuses a directory and a pipe in every mode. A file that is open already is closed first.
	[[nodiscard]] std::error_code Open(const std::string& path, Mode mode, int access = ACCESS_NORMAL);
	std::error_code Close() { return m_descriptor.Close(); }
	[[nodiscard]] bool IsOpen() const { return m_descriptor.IsOpen(); }
	[[nodiscard]] int GetDescriptor() const { return m_descriptor.Get(); }

	/// `count` is what was read: less than `size`, and then 0, only at the end of the file.
	[[nodiscard]] std::error_code Read(void* to, std::size_t size, std::size_t& count);
	/// Writes everything or tells why not; `count`, when given, is what was written.
	[[nodiscard]] std::error_code Write(const void* from, std::size_t size, std::size_t* count = nullptr);

	[[nodiscard]] std::error_code Seek(uint64_t position);
	[[nodiscard]] uint64_t GetPosition() const;
	[[nodiscard]] std::error_code GetLength(uint64_t& length) const;
	/// 0 when the system doesn't tell.
	[[nodiscard]] uint64_t GetLength() const;
	/// Cuts the file, or lengthens it with a hole that reads as zeros.
	[[nodiscard]] std::error_code SetLength(uint64_t length);
	/// Returns when the content is on the disk.
	[[nodiscard]] std::error_code FlushToDisk();

private:
	Descriptor m_descriptor;
};

[[nodiscard]] std::error_code ReadWholeFile(const std::string& path, std::string& content);

} // namespace platform
