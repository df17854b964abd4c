#pragma once

#include <string>

#include <wx/string.h>

/// The file that tells scripts the number of this process, for as long as it runs.
class CPidFile {
public:
	CPidFile() = default;
	~CPidFile() { Remove(); }
	CPidFile(const CPidFile&) = delete;
	CPidFile& operator=(const CPidFile&) = delete;

	/// Replaces an old file only when it holds nothing but a number; false, with a log line, otherwise.
	/// Call it when this is the only instance.
	bool Write(const wxString& path);
	/// As at the end, unless somebody else has written it since.
	void Remove();

private:
	std::string m_path; ///< empty as long as nothing was written
};
