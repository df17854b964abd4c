#pragma once

#include <cstdint>
#include <string>

#include <wx/string.h>

#include "libs/platform/File.h"

/// Reads a log file line by line for a remote control, and goes on when lines have been added.
/// Lines that are not meant for a remote control are left out.
class CLogFileReader {
public:
	explicit CLogFileReader(const wxString& path);

	/// Begins again at the start of the file.
	void Reset();
	/// The log goes on in a new file of that name: reads the rest of this one, and then that.
	void FollowNewFile() { m_hasSuccessor = true; }
	/// Begins so many lines before the end of the file.
	void SkipToLast(unsigned lines);
	/// The next whole line with its line end; false when there is none yet.
	[[nodiscard]] bool GetString(wxString& out);

	/// The lines up to here have reached the remote control.
	void Commit() { m_committed = m_position; }
	/// They have not: gives the lines since the last Commit again.
	void Rollback() { GoTo(m_committed); }

private:
	void GoTo(uint64_t position);
	bool ReadBlock();

	std::string m_path;
	platform::File m_file;
	std::string m_buffer;
	bool m_hasSuccessor = false;
	std::size_t m_next = 0;  ///< where the next line begins in the buffer
	uint64_t m_position = 0; ///< and in the file
	uint64_t m_committed = 0;
};
