/*
 * Reads the end of a log file and cuts it to whole lines.
 */
#include "daemon/core/LogAccess.h"

#include <algorithm>
#include <string>

#include <wx/intl.h>

#include "libs/common/PathText.h"
#include "libs/common/TextEncoding.h"
#include "libs/platform/File.h"

namespace {

/// Also the byte before the tail, which tells whether the tail begins with a whole line.
std::error_code ReadTail(const wxString& path, std::size_t maxBytes, std::string& tail, bool& isWholeFile)
{
	platform::File file;
	std::error_code error = file.Open(ToNativePath(path), platform::File::Mode::ReadQuietly);
	if (error) {
		return error;
	}
	const uint64_t length = file.GetLength();
	isWholeFile = length <= maxBytes;
	// With 5000 bytes and a limit of 1000, 1001 bytes are read from position 3999.
	tail.resize(isWholeFile ? length : maxBytes + 1);
	error = file.Seek(length - tail.size());
	std::size_t count = 0;
	if (!error) {
		error = file.Read(tail.data(), tail.size(), count);
	}
	// Drops what wasn't read, in case the log has shrunk meanwhile.
	tail.resize(count);
	return error;
}

} // namespace

wxString ReadLogTail(const wxString& path, std::size_t maxBytes)
{
	std::string tail;
	bool isWholeFile = false;
	if (ReadTail(path, maxBytes, tail, isWholeFile)) {
		return _("ERROR: can't open logfile");
	}
	if (tail.empty()) {
		return _("WARNING: logfile is empty. Something is wrong.");
	}
	if (!isWholeFile) {
		// If the extra byte is a line break, it goes alone. Without any line break the minimum
		// picks the last index, and everything is erased.
		tail.erase(0, std::min(tail.find('\n'), tail.size() - 1) + 1);
	}
	return TextOfLines(tail);
}
