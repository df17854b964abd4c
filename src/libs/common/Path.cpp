/*
 * Implements a path as one wide text in which bytes that are no valid characters have a code range
 * of their own. Comparing, splitting and joining work on that text alone, except that differing
 * spellings may be made absolute first. The wx functions take the text for simple disk work, while
 * the platform functions get the bytes from GetNative. Methods that alter a path return a new one.
 * Errors of renaming and copying go through Succeeded, which logs them and makes the result of
 * them.
 */
#include "libs/common/Path.h"

#include <algorithm>
#include <filesystem>
#include <string_view>

#include <wx/file.h>
#include <wx/filename.h>

#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/common/TextEncoding.h"
#include "libs/platform/CopyFile.h"
#include "libs/platform/Disk.h"
#include "libs/platform/File.h"
#include "libs/platform/LetterCase.h"
#include "libs/platform/ReplaceFile.h"

namespace {

bool IsRawByte(wxUniChar character)
{
	return character >= FIRST_RAW_BYTE + 0x80 && character <= FIRST_RAW_BYTE + 0xFF;
}

wxString WithoutEndSeparators(const wxString& directory)
{
	const wxString stripped = StripSeparators(directory, wxString::trailing);
	// The root consists of separators only and would be stripped to nothing, which means no path
	// at all.
	return stripped.empty() && !directory.empty() ? wxString("/") : stripped;
}

/// False when the text may be another spelling of a name: "a/../b", "a//b", "~/b".
bool IsPlainSpelling(std::wstring_view path)
{
	// The last test also rejects hidden files such as "a/.b". That costs only time, as IsSamePath
	// then normalises them.
	return !path.starts_with(L'~') && !path.starts_with(L'.') && path.find(L"//") == path.npos &&
	       path.find(L"/.") == path.npos;
}

wxString Normalised(const wxString& path)
{
	wxFileName name(path);
	name.Normalize(wxPATH_NORM_DOTS | wxPATH_NORM_TILDE | wxPATH_NORM_ABSOLUTE);
	return name.GetFullPath();
}

// Normalising is slow, so it is done only where it can matter. Two different texts that are both
// plain, and both absolute or both relative, name different places: "/a/b" and "/a/c" are told
// apart at once, "/a/b" and "/a/x/../b" are normalised. Symbolic links are not resolved.
bool IsSamePath(const wxString& first, const wxString& second)
{
	if (first == second) {
		return true;
	}
	const std::wstring_view a(first.wc_str(), first.length());
	const std::wstring_view b(second.wc_str(), second.length());
	const bool isComparable =
	    IsPlainSpelling(a) && IsPlainSpelling(b) && a.starts_with(L'/') == b.starts_with(L'/');
	return !isComparable && Normalised(first) == Normalised(second);
}

std::size_t ExtensionStart(const wxString& path)
{
	wxString extension;
	bool hasExtension = false;
	wxFileName::SplitPath(path, nullptr, nullptr, nullptr, &extension, &hasExtension);
	// Counts the dot in: "dir/file.txt" has 12 characters and gives 8. Without an extension it is
	// the length of the path, so that cutting there changes nothing.
	return path.length() - (hasExtension ? extension.length() + 1 : 0);
}

bool DifferInCaseOnly(const CPath& first, const CPath& second)
{
	const std::wstring a = first.GetRaw().ToStdWstring();
	const std::wstring b = second.GetRaw().ToStdWstring();
	return a != b && std::ranges::equal(a, b, {}, platform::ToLower, platform::ToLower);
}

/// For disks that don't tell capital letters from small ones: there a file is in the way of its own new name.
/// A network share would keep that answer for a second, so nobody may ask before.
std::error_code RenameInTwoSteps(const CPath& source, const CPath& target)
{
	// The name in between lies in the target's directory, so the second step stays on one file
	// system: "File.txt" goes by way of "File_.txt".
	const CPath between = target.GetPath().JoinPaths(CPath(FitFileName(target.GetFullName().GetRaw(), "_")));
	if (platform::RenameWithoutReplacing(source.GetNative(), between.GetNative())) { // taken, or too long
		// The source still has its old name here, so the direct way can be tried.
		return platform::RenameWithoutReplacing(source.GetNative(), target.GetNative());
	}
	// With the source out of the way, only a different file can still hold the target's name.
	const std::error_code error = platform::RenameWithoutReplacing(between.GetNative(), target.GetNative());
	if (error) { // it was another file
		(void)platform::RenameWithoutReplacing(between.GetNative(), source.GetNative());
	}
	return error;
}

bool Succeeded(const std::error_code& error, const char* action, const CPath& source, const CPath& target)
{
	if (error) {
		AddLogLine(CFormat("Failed to %s '%s' to '%s' (%s)") % action % source.GetPrintable() %
		           target.GetPrintable() % ErrorText(error));
	}
	return !error;
}

} // namespace

CPath CPath::FromUniv(const wxString& stored)
{
	// ToUniv writes characters up to 0xFF only, so a larger one shows that the text is no row of
	// bytes.
	const bool areBytes = std::ranges::all_of(stored, [](wxUniChar c) { return c <= 0xFF; });
	if (!areBytes) {
		return CPath(stored); // somebody wrote the name itself
	}
	return CPath(wxString(stored.To8BitData(), *wxConvFileName));
}

wxString CPath::ToUniv(const CPath& path)
{
	// "ä" is C3 A4 in UTF-8 and is stored as the two characters 0xC3 and 0xA4; FromUniv joins them
	// again.
	const std::string bytes = path.GetNative();
	return wxString::From8BitData(bytes.data(), bytes.size());
}

wxString CPath::GetPrintable() const
{
	if (std::ranges::none_of(m_filesystem, IsRawByte)) {
		return m_filesystem;
	}
	wxString printable;
	for (const wxUniChar character : m_filesystem) {
		// The byte's value is taken as the character: the lone byte 0xE9 is shown as "é". The
		// result no longer tells the two apart, so it can't lead back to the file.
		printable += IsRawByte(character) ? wxUniChar(character.GetValue() - FIRST_RAW_BYTE) : character;
	}
	return printable;
}

std::string CPath::GetNative() const
{
	return ToNativePath(m_filesystem);
}

bool CPath::IsSameAs(const CPath& other) const
{
	return IsSamePath(m_filesystem, other.m_filesystem);
}

bool CPath::IsSameDir(const CPath& other) const
{
	return IsSamePath(WithoutEndSeparators(m_filesystem), WithoutEndSeparators(other.m_filesystem));
}

bool CPath::StartsWith(const CPath& other) const
{
	if (!IsOk() || !other.IsOk()) {
		return false;
	}
	// The separator at both ends keeps "/ab" from counting as below "/a". The root becomes "/"
	// again and so holds every absolute path. Only spelling is compared; ".." is not resolved.
	const wxString path = StripSeparators(m_filesystem, wxString::trailing) + '/';
	return path.StartsWith(StripSeparators(other.m_filesystem, wxString::trailing) + '/');
}

wxString CPath::GetExt() const
{
	return m_filesystem.Mid(ExtensionStart(m_filesystem) + 1);
}

CPath CPath::RemoveExt() const
{
	return CPath(m_filesystem.Left(ExtensionStart(m_filesystem)));
}

CPath CPath::RemoveAllExt() const
{
	CPath current = *this;
	CPath next = RemoveExt();
	// Ends when a step changes nothing: "a.tar.gz", "a.tar", "a".
	while (next.m_filesystem != current.m_filesystem) {
		current = next;
		next = current.RemoveExt();
	}
	return current;
}

CPath CPath::AppendExt(const wxString& ext) const
{
	wxASSERT(ext.IsAscii());
	return CPath(m_filesystem + (ext.empty() || ext.StartsWith(".") ? "" : ".") + ext);
}

CPath CPath::AddPostfix(const wxString& postfix) const
{
	wxASSERT(postfix.IsAscii());
	wxString path = m_filesystem;
	return CPath(path.insert(ExtensionStart(path), postfix));
}

CPath CPath::GetPath() const
{
	return CPath(DoSplitPath(m_filesystem).directory);
}

CPath CPath::GetFullName() const
{
	return CPath(DoSplitPath(m_filesystem).file);
}

CPath CPath::Cleanup(bool keepSpaces, bool isFAT32) const
{
	return CPath(CleanupName(m_filesystem, keepSpaces, isFAT32));
}

CPath CPath::JoinPaths(const CPath& other) const
{
	return CPath(::JoinPaths(m_filesystem, other.m_filesystem));
}

wxString CPath::TruncatePath(const CPath& path, std::size_t length, bool isFilePath)
{
	constexpr std::size_t MARK_LENGTH = 5;
	wxString text = path.GetPrintable();
	if (text.length() <= length) {
		return text;
	}
	if (isFilePath) {
		auto [directory, file] = DoSplitPath(text);
		// The 1 is for the separator. With length 18, "/home/user/film.avi" keeps 18 - 8 - 5 - 1 =
		// 4 characters of the directory and becomes "[...]user/film.avi". When the directory can't
		// be kept, the file's name stands alone and is cut below if still too long.
		const bool keepsDirectory = length > directory.length() && length > file.length() + MARK_LENGTH + 1;
		directory = keepsDirectory ? "[...]" + directory.Right(length - file.length() - MARK_LENGTH - 1) : "";
		text = ::JoinPaths(directory, file);
		if (text.length() <= length) {
			return text;
		}
	}
	return length <= MARK_LENGTH ? wxString() : text.Left(length - MARK_LENGTH) + "[...]";
}

bool CPath::FileExists() const
{
	return wxFileExists(m_filesystem);
}

bool CPath::DirExists() const
{
	return wxDirExists(WithoutEndSeparators(m_filesystem));
}

bool CPath::IsFile(int access) const
{
	return FileExists() && ((access & writable) == 0 || wxIsWritable(m_filesystem)) &&
	       ((access & readable) == 0 || wxIsReadable(m_filesystem));
}

bool CPath::IsDir(int access) const
{
	return DirExists() && ((access & writable) == 0 || wxIsWritable(m_filesystem)) &&
	       ((access & readable) == 0 || wxIsReadable(m_filesystem));
}

int64_t CPath::GetFileSize() const
{
	platform::File file;
	// FileExists rules out directories. Open returns an error, so true means that it failed.
	if (!FileExists() || file.Open(GetNative(), platform::File::Mode::Read)) {
		return -1;
	}
	return static_cast<int64_t>(file.GetLength());
}

time_t CPath::GetModificationTime() const
{
	const std::optional<platform::FileStatus> status = platform::GetFileStatus(GetNative());
	// A file may really bear the time -1, a second before 1970; it becomes 0, because -1 tells the
	// caller that nothing is known.
	return !status ? -1 : status->modified == -1 ? 0 : static_cast<time_t>(status->modified);
}

int64_t CPath::GetFreeSpace() const
{
	const std::optional<uint64_t> space = platform::GetFreeSpace(GetNative());
	return space ? static_cast<int64_t>(*space) : -1;
}

bool CPath::MakeDir() const
{
	return wxMkdir(m_filesystem, 0777);
}

bool CPath::RemoveDir() const
{
	return wxRmdir(m_filesystem);
}

bool CPath::CreateFile() const
{
	return wxFile().Create(m_filesystem, false, 0666);
}

bool CPath::RenameFile(const CPath& source, const CPath& target, bool overwrite)
{
	std::error_code error;
	if (overwrite) {
		// This replaces an existing target, unlike the platform function below.
		std::filesystem::rename(source.GetNative(), target.GetNative(), error);
	} else {
		error = DifferInCaseOnly(source, target)
		            ? RenameInTwoSteps(source, target)
		            : platform::RenameWithoutReplacing(source.GetNative(), target.GetNative());
	}
	// The order matters: for another file system the result is false before Succeeded can log
	// anything.
	return error != std::errc::cross_device_link && Succeeded(error, "rename", source, target);
}

bool CPath::CopyFile(const CPath& source, const CPath& target, bool overwrite)
{
	return Succeeded(
	    platform::CopyFile(source.GetNative(), target.GetNative(), overwrite), "copy", source, target);
}

bool CPath::RemoveFile(const CPath& file)
{
	return wxRemoveFile(file.m_filesystem);
}

bool CPath::BackupFile(const CPath& source, const wxString& appendix)
{
	wxASSERT(appendix.IsAscii());
	return CopyFile(source, CPath(source.m_filesystem + appendix), true);
}
