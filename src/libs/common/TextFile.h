#pragma once

#include <string>
#include <vector>

#include <wx/string.h>

#include "libs/common/Path.h"

/// What a reader of lines leaves out; values can be added.
enum TextReadFlags {
	TextReadSkipEmpty = 1,
	TextReadSkipComments = 2, ///< lines that begin with "#", blanks aside
	TextReadStrip = 4,        ///< white space at both ends
	TextReadAll = 7,          ///< all three
};

/// A small file of UTF-8 lines, kept in memory. New content takes the place of the old whole or not at all:
/// at WriteLines, or when the file is closed.
class CTextFile {
public:
	enum class EOpenMode { read, write };
	using enum EOpenMode;

	CTextFile() = default;
	~CTextFile() { Close(); }
	CTextFile(const CTextFile&) = delete;
	CTextFile& operator=(const CTextFile&) = delete;

	/// A missing file cannot be read; that is not reported.
	bool Open(const CPath& path, EOpenMode mode);
	bool Open(const wxString& path, EOpenMode mode) { return Open(CPath(path), mode); }
	/// False, and the old content is still there, when the new one could not be saved.
	bool Close();
	[[nodiscard]] bool IsOpened() const { return m_isOpen; }
	[[nodiscard]] bool Eof() const { return !m_isOpen || m_isAtEnd; }

	/// @param isUsable false when the flags leave the line out
	wxString GetNextLine(int flags = 0, bool* isUsable = nullptr);
	/// The usable lines up to the end of the file.
	[[nodiscard]] std::vector<wxString> ReadLines(int flags = 0);

	/// Line ends, also those inside the text, are written as CR LF; none follows the last line.
	bool WriteLine(const wxString& line);
	bool WriteLines(const std::vector<wxString>& lines);

private:
	bool Save();

	CPath m_path;
	EOpenMode m_mode = read;
	bool m_isOpen = false;
	std::string m_content;
	std::size_t m_position = 0; ///< of the next line to read
	bool m_isAtEnd = false;
	bool m_isSaved = true;
};
