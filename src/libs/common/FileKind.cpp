/*
 * Guesses a file's kind from its beginning: the signatures of archives and data files are tried
 * first, then whether all the bytes read could be text.
 */
#include "libs/common/FileKind.h"

#include <array>
#include <string_view>

#include "libs/common/Path.h"
#include "libs/common/TextEncoding.h"
#include "libs/platform/File.h"

namespace {

bool IsText(std::string_view start)
{
	for (std::size_t i = 0; i < start.size(); ++i) {
		const char c = start[i];
		const bool isReadable = (c >= ' ' && c <= '~') || (c >= '\t' && c <= '\r');
		// A byte of the UTF-8 mark passes only at its own place in the mark; other bytes outside
		// printable ASCII and white space rule out text.
		if (!isReadable && (i >= UTF8_MARK.size() || c != UTF8_MARK[i])) {
			return false;
		}
	}
	return true;
}

} // namespace

FileKind GuessFileType(const CPath& path)
{
	platform::File file;
	if (file.Open(path.GetNative(), platform::File::Mode::Read)) {
		return FileKindError;
	}
	std::array<char, 10> buffer{};
	std::size_t count = 0;
	// An empty file ends here too, so start.front() below has a byte to look at.
	if (file.Read(buffer.data(), buffer.size(), count) || count == 0) {
		return FileKindUnknown;
	}
	const std::string_view start(buffer.data(), count);
	if (start.starts_with("PK")) {
		return FileKindZip;
	}
	if (start.starts_with("\x1F\x8B")) {
		return FileKindGZip;
	}
	if (start.front() == '\xE0' || start.front() == '\x0E') {
		return FileKindMet;
	}
	return IsText(start) ? FileKindText : FileKindUnknown;
}
