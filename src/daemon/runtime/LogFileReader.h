#pragma once

#include <string>

#include <wx/file.h>
#include <wx/string.h>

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
	[[nodiscard]] bool ReadLine();

	wxString m_path;
	wxFile m_file;
	std::string m_buffer; ///< read and not yet given out
	std::size_t m_lineStart = 0;
	std::size_t m_lineEnd = 0; ///< behind the line end that ReadLine found
};
