/*
 * Reads and writes whole text files through one string in memory. Opening for reading loads and
 * converts everything, and GetNextLine then moves a position through it. Opening for writing
 * starts with an empty string to which lines are added; Save puts it in the file's place, from
 * WriteLines or Close.
 */
#include "libs/common/TextFile.h"

#include <string_view>

#include <wx/textbuf.h>

#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/StringFunctions.h"
#include "libs/common/TextEncoding.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

namespace {

bool IsComment(std::string_view line)
{
	const std::size_t first = line.find_first_not_of(" \t");
	return first != line.npos && line[first] == '#';
}

/// Files that other programs wrote may begin with a byte-order mark.
std::error_code ReadUtf8(const CPath& path, std::string& content)
{
	std::error_code error = platform::ReadWholeFile(path.GetNative(), content);
	if (content.starts_with(UTF8_MARK)) {
		content.erase(0, UTF8_MARK.size());
	} else if (!error && (content.starts_with("\xFF\xFE") || content.starts_with("\xFE\xFF"))) {
		const wxString text = StrictTextOf(content, wxConvAuto());
		// Conversion gives an empty text on failure. Only a file of nothing but the two-byte mark
		// is rightly empty.
		if (text.empty() && content.size() > 2) {
			error = std::make_error_code(std::errc::illegal_byte_sequence);
		}
		content = text.utf8_string();
	}
	return error;
}

/// Whether the file can be written, which creates it when it is missing.
std::error_code TryToWrite(const CPath& path)
{
	return platform::File().Open(path.GetNative(), platform::File::Mode::Append, platform::ACCESS_PRIVATE);
}

} // namespace

bool CTextFile::Open(const CPath& path, EOpenMode mode)
{
	// Must come before the members change, because it may still save the previous file from them.
	Close();
	m_path = path;
	m_mode = mode;
	m_content.clear();
	m_position = 0;
	m_isAtEnd = false;
	// A file opened for writing counts as unsaved at once, so closing it without a line leaves it
	// empty.
	m_isSaved = mode == read;
	if (mode == read && !path.FileExists()) {
		return false;
	}
	const std::error_code error = mode == read ? ReadUtf8(path, m_content) : TryToWrite(path);
	if (error) {
		AddLogLine(CFormat("Can't open '%s' (%s)") % path.GetPrintable() % ErrorText(error));
	}
	m_isOpen = !error;
	return m_isOpen;
}

bool CTextFile::Close()
{
	const bool saved = !m_isOpen || Save();
	m_isOpen = false;
	return saved;
}

bool CTextFile::Save()
{
	if (m_isSaved) {
		return true;
	}
	const std::error_code error = platform::ReplaceFile(m_path.GetNative(), m_content);
	if (error) {
		AddLogLine(CFormat("Can't write '%s' (%s)") % m_path.GetPrintable() % ErrorText(error));
	}
	// After a failure the content stays unsaved, and Close tries once more.
	m_isSaved = !error;
	return m_isSaved;
}

wxString CTextFile::GetNextLine(int flags, bool* isUsable)
{
	wxCHECK_MSG(m_isOpen, wxString(), "Trying to read from closed file.");
	wxCHECK_MSG(!Eof(), wxString(), "Trying to read past EOF");
	wxCHECK_MSG(m_mode == read, wxString(), "Trying to read from non-readable file.");

	std::string_view line = std::string_view(m_content).substr(m_position);
	const std::size_t end = line.find('\n');
	// Only a line without a line feed is the last. "a\n" therefore gives "a" and then an empty
	// line, and an empty file gives one empty line.
	m_isAtEnd = end == line.npos;
	line = line.substr(0, end);
	// Moves past the line as it is in the file, before anything is cut from it.
	m_position += line.size() + 1;
	if (line.ends_with('\r') && !m_isAtEnd) {
		line.remove_suffix(1);
	}
	line = line.substr(0, line.find('\0'));
	if ((flags & TextReadStrip) != 0) {
		line = Strip(line);
	}
	const bool isComment = (flags & TextReadSkipComments) != 0 && IsComment(line);
	if (isUsable != nullptr) {
		*isUsable = !isComment && ((flags & TextReadSkipEmpty) == 0 || !line.empty());
	}
	if (isComment) {
		return {};
	}
	return TextOfBytes(line);
}

std::vector<wxString> CTextFile::ReadLines(int flags)
{
	std::vector<wxString> lines;
	// The mode matters: in a file open for writing GetNextLine takes nothing, and the loop would
	// not end.
	while (!Eof() && m_mode == read) {
		bool isUsable = true;
		wxString line = GetNextLine(flags, &isUsable);
		if (isUsable) {
			lines.push_back(std::move(line));
		}
	}
	return lines;
}

bool CTextFile::WriteLine(const wxString& line)
{
	wxCHECK(m_isOpen, false);
	wxCHECK(m_mode == write, false);
	if (!m_content.empty()) {
		m_content += "\r\n";
	}
	m_content += wxTextBuffer::Translate(line, wxTextFileType_Dos).utf8_string();
	m_isSaved = false;
	return true;
}

bool CTextFile::WriteLines(const std::vector<wxString>& lines)
{
	bool isWritten = true;
	for (const wxString& line : lines) {
		// WriteLine stands first so that it is called for the other lines even after a failure.
		isWritten = WriteLine(line) && isWritten;
	}
	return isWritten && Save();
}
