#pragma once

#include <cstdint>
#include <ctime>

#include <wx/string.h>

/// A file or directory: the name that the file system knows, and the one that is shown.
class CPath {
public:
	/// What IsFile and IsDir ask for besides existence; values can be added.
	enum EAccess { exists = 0, readable = 1, writable = 2 };

	CPath() = default;
	explicit CPath(const wxString& filename);

	/// The form in which configuration and record files keep a path: one character a byte.
	[[nodiscard]] static CPath FromUniv(const wxString& stored);
	[[nodiscard]] static wxString ToUniv(const CPath& path);

	[[nodiscard]] bool IsOk() const { return !m_filesystem.empty(); }
	[[nodiscard]] wxString GetPrintable() const { return m_printable; }
	[[nodiscard]] wxString GetRaw() const { return m_filesystem; }

	[[nodiscard]] bool operator<(const CPath& other) const;
	[[nodiscard]] bool operator==(const CPath& other) const { return IsSameAs(other); }
	[[nodiscard]] bool IsSameAs(const CPath& other) const;
	[[nodiscard]] bool IsSameDir(const CPath& other) const;
	/// True when this path is the other one or lies below it.
	[[nodiscard]] bool StartsWith(const CPath& other) const;

	[[nodiscard]] wxString GetExt() const;
	[[nodiscard]] CPath RemoveExt() const;
	[[nodiscard]] CPath RemoveAllExt() const;
	[[nodiscard]] CPath AppendExt(const wxString& ext) const;
	[[nodiscard]] CPath AddPostfix(const wxString& postfix) const;
	[[nodiscard]] CPath GetPath() const;
	[[nodiscard]] CPath GetFullName() const;
	[[nodiscard]] CPath Cleanup(bool keepSpaces = true, bool isFAT32 = false) const;
	[[nodiscard]] CPath JoinPaths(const CPath& other) const;
	[[nodiscard]] static CPath JoinPaths(const CPath& first, const CPath& second);
	[[nodiscard]] static wxString TruncatePath(const CPath& path, std::size_t length, bool isFilePath = false);

	[[nodiscard]] bool FileExists() const;
	[[nodiscard]] bool DirExists() const;
	[[nodiscard]] bool IsFile(int access = exists) const;
	[[nodiscard]] bool IsDir(int access = exists) const;
	[[nodiscard]] int64_t GetFileSize() const;      ///< -1 when unknown
	[[nodiscard]] time_t GetModificationTime() const; ///< -1 when unknown
	[[nodiscard]] int64_t GetFreeSpace() const;     ///< -1 when unknown

	bool MakeDir() const;
	bool RemoveDir() const;
	bool CreateFile() const;
	static bool RenameFile(const CPath& source, const CPath& target, bool overwrite = false);
	static bool CopyFile(const CPath& source, const CPath& target, bool overwrite = false);
	static bool RemoveFile(const CPath& file);
	static bool BackupFile(const CPath& source, const wxString& appendix);

	[[nodiscard]] static int64_t GetFileSize(const wxString& file);
	[[nodiscard]] static bool FileExists(const wxString& file);
	[[nodiscard]] static bool DirExists(const wxString& dir);

private:
	wxString m_printable;
	wxString m_filesystem;
};
