/*
 * Writes the process number to a file and takes it away again. Write replaces only what
 * IsReplaceable accepts, and remembers the path once that has succeeded. Remove deletes the file
 * only while its content is still exactly OwnNumber.
 */
#include "app/PidFile.h"

#include <cstdio>
#include <filesystem>

#include <wx/utils.h>

#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/Path.h"
#include "libs/platform/ReplaceFile.h"

namespace {

/// Whether the file is free for us: it is missing, empty or somebody's old number.
bool IsReplaceable(const CPath& path)
{
	std::error_code error;
	if (!std::filesystem::exists(path.GetNative(), error)) {
		return true;
	}
	std::string content;
	// The order counts: nothing is read before FileExists has agreed. An empty file or "1234\n"
	// may be replaced, "12a" may not, nor may a file that can't be read.
	return path.FileExists() && // a terminal would let us wait
	       !platform::ReadWholeFile(path.GetNative(), content) &&
	       content.find_first_not_of("0123456789 \r\n") == content.npos;
}

std::string OwnNumber()
{
	return std::to_string(wxGetProcessId()) + "\n";
}

} // namespace

void CPidFile::Remove()
{
	std::string content;
	if (!m_path.empty() && !platform::ReadWholeFile(m_path, content) && content == OwnNumber()) {
		std::remove(m_path.c_str());
	}
}

bool CPidFile::Write(const wxString& path)
{
	const CPath file(path);
	const std::string name = file.GetNative();
	const std::error_code error = IsReplaceable(file)
	                                  ? platform::ReplaceFile(name, OwnNumber(), platform::ACCESS_NORMAL)
	                                  : std::make_error_code(std::errc::file_exists);
	if (error) {
		AddLogLine(CFormat("Can't write the pid file '%s' (%s)") % file.GetPrintable() % ErrorText(error),
		    LOG_CRITICAL);
		return false;
	}
	// Set only after success, so that Remove leaves a refused file alone.
	m_path = name;
	return true;
}
