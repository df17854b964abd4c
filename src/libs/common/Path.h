#pragma once

#include <cstdint>
#include <ctime>
#include <string>

#include <wx/string.h>

/// A file or directory. Its name is kept as the file system has it, also when that is not UTF-8; shown is
/// what can be read of it.
class CPath {
public:
	/// What IsFile and IsDir ask for besides existence; values can be added.
	enum EAccess { exists = 0, readable = 1, writable = 2 };

	CPath() = default;
	explicit CPath(const wxString& filename) : m_filesystem(filename) {}

	/// The form in which configuration and record files keep a path: one character a byte.
	[[nodiscard]] static CPath FromUniv(const wxString& stored);
	[[nodiscard]] static wxString ToUniv(const CPath& path);

	[[nodiscard]] bool IsOk() const { return !m_filesystem.empty(); }
	/// Any other one names another place when the program is started elsewhere.
	[[nodiscard]] bool IsAbsolute() const { return m_filesystem.StartsWith("/"); }
	/// For people, never for opening the file.
	[[nodiscard]] wxString GetPrintable() const;
	[[nodiscard]] const wxString& GetRaw() const { return m_filesystem; }
	/// The bytes that the system knows it by, as libs/platform takes them.
	[[nodiscard]] std::string GetNative() const;

	[[nodiscard]] bool operator<(const CPath& other) const { return m_filesystem < other.m_filesystem; }
	[[nodiscard]] bool operator==(const CPath& other) const { return IsSameAs(other); }
	/// True when both name the same file, seen from the working directory.
	[[nodiscard]] bool IsSameAs(const CPath& other) const;
	/// The same without regard to separators at the end.
	[[nodiscard]] bool IsSameDir(const CPath& other) const;
	/// True when this path is the other one or lies below it.
	[[nodiscard]] bool StartsWith(const CPath& other) const;

	/// Without the dot.
	[[nodiscard]] wxString GetExt() const;
	[[nodiscard]] CPath RemoveExt() const;
	[[nodiscard]] CPath RemoveAllExt() const;
	/// @param ext with or without its dot
	[[nodiscard]] CPath AppendExt(const wxString& ext) const;
	/// "_1" makes "dir/file_1.txt" of "dir/file.txt".
	[[nodiscard]] CPath AddPostfix(const wxString& postfix) const;
	[[nodiscard]] CPath GetPath() const;
	[[nodiscard]] CPath GetFullName() const;
	/// See CleanupName.
	[[nodiscard]] CPath Cleanup(bool keepSpaces = true, bool isFAT32 = false) const;
	/// The other one below this one.
	[[nodiscard]] CPath JoinPaths(const CPath& other) const;
	/// The printable name with "[...]" for what is too much.
	/// @param isFilePath shorten the directory, as long as the file's name fits
	[[nodiscard]] static wxString TruncatePath(
	    const CPath& path, std::size_t length, bool isFilePath = false);

	[[nodiscard]] bool FileExists() const;
	[[nodiscard]] bool DirExists() const;
	[[nodiscard]] bool IsFile(int access = exists) const;
	[[nodiscard]] bool IsDir(int access = exists) const;
	[[nodiscard]] int64_t GetFileSize() const;        ///< -1 when unknown
	[[nodiscard]] time_t GetModificationTime() const; ///< -1 when unknown
	[[nodiscard]] int64_t GetFreeSpace() const;       ///< -1 when unknown

	// These log why they failed.
	bool MakeDir() const;
	bool RemoveDir() const;
	/// An existing file is left alone, and the result is false.
	bool CreateFile() const;
	/// Fails, and logs nothing, when the target lies on another file system.
	static bool RenameFile(const CPath& source, const CPath& target, bool overwrite = false);
	/// The target is complete and on the disk, or as it was before.
	static bool CopyFile(const CPath& source, const CPath& target, bool overwrite = false);
	static bool RemoveFile(const CPath& file);
	/// Copies the file to its name with the appendix, over an older copy.
	static bool BackupFile(const CPath& source, const wxString& appendix);

private:
	wxString m_filesystem;
};
