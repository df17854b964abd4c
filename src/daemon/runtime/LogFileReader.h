#pragma once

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
	/// The next whole line with its line end; false when there is none yet.
	[[nodiscard]] bool GetString(wxString& out);

private:
	bool ReadBlock();

	std::string m_path;
	platform::File m_file;
	std::string m_buffer;
	std::size_t m_next = 0; ///< where the next line begins in the buffer
};
