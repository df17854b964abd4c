#include "data/CFile.h"

#include "libs/common/ErrorText.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Access.h"
#include "libs/platform/ReplaceFile.h"

namespace {

platform::File::Mode PlatformMode(CFile::OpenMode mode)
{
	switch (mode) {
	case CFile::ModeWrite:
	case CFile::ModeSafeWrite:
		return platform::File::Mode::Write;
	case CFile::ModeReadWrite:
		return platform::File::Mode::ReadWrite;
	case CFile::ModeWriteExclusive:
		return platform::File::Mode::WriteNew;
	case CFile::ModeRead:
		break;
	}
	return platform::File::Mode::Read;
}

wxString Describe(const CPath& path, const std::error_code& error)
{
	return path.GetPrintable() + " (" + ErrorText(error) + ")";
}

} // namespace

CFile::CFile(const CPath& path, OpenMode mode, int access)
{
	Open(path, mode, access);
}

CFile::~CFile()
{
	Abandon();
}

bool CFile::Open(const CPath& path, OpenMode mode, int access)
{
	VARK_REQUIRE(path.IsOk(), CInvalidParamsEx, "CFile: Cannot open, empty path.");
	Abandon();
	m_safeWrite = mode == ModeSafeWrite;
	m_path = m_safeWrite ? path.AppendExt(".new") : path;
	std::error_code error = m_file.Open(m_path.GetNative(), PlatformMode(mode), access);
	if (!error && access == ACCESS_PRIVATE && mode != ModeRead) {
		error = platform::MakePrivate(m_path.GetNative()); // the file may be an old one with wider rights
	}
	if (error) {
		m_file.Close();
	}
	return CheckSyscallResult(error, "opening file");
}

bool CFile::Create(const CPath& path, bool overwrite, int access)
{
	return (overwrite || !path.FileExists()) && Open(path, ModeWrite, access);
}

bool CFile::Close()
{
	VARK_REQUIRE(IsOpened(), CInvalidStateEx, "CFile: Cannot close closed file.");
	if (!m_safeWrite) {
		return CheckSyscallResult(m_file.Close(), "closing file");
	}
	const CPath written = m_path;
	m_path = written.RemoveExt();
	m_safeWrite = false;
	return CheckSyscallResult(
	    platform::MoveIntoPlace(m_file, written.GetNative(), m_path.GetNative()), "closing file");
}

void CFile::Abandon()
{
	m_file.Close();
	if (m_safeWrite) {
		m_path = m_path.RemoveExt();
		m_safeWrite = false;
	}
}

bool CFile::Flush()
{
	VARK_REQUIRE(IsOpened(), CInvalidStateEx, "CFile: Cannot flush closed file.");
	return CheckSyscallResult(m_file.FlushToDisk(), "flushing file");
}

bool CFile::SetLength(uint64_t newLength)
{
	VARK_REQUIRE(IsOpened(), CInvalidStateEx, "CFile: Cannot set length when no file is open.");
	return CheckSyscallResult(m_file.SetLength(newLength), "truncating file");
}

uint64_t CFile::GetLength() const
{
	VARK_REQUIRE(IsOpened(), CInvalidStateEx, "CFile: Cannot get length of closed file.");
	uint64_t length = 0;
	if (const std::error_code error = m_file.GetLength(length)) {
		throw CIOFailureException("Failed to retrieve length of file: " + Describe(m_path, error));
	}
	return length;
}

uint64_t CFile::GetPosition() const
{
	VARK_REQUIRE(IsOpened(), CInvalidStateEx, "Cannot get position in closed file.");
	return m_file.GetPosition();
}

uint64_t CFile::GetAvailable() const
{
	const uint64_t length = GetLength();
	const uint64_t position = GetPosition();
	return length > position ? length - position : 0;
}

int64_t CFile::doRead(void* buffer, std::size_t count)
{
	VARK_REQUIRE(buffer, CInvalidParamsEx, "CFile: Invalid buffer in read operation.");
	VARK_REQUIRE(IsOpened(), CInvalidStateEx, "CFile: Cannot read from closed file.");
	std::size_t done = 0;
	if (const std::error_code error = m_file.Read(buffer, count, done)) {
		throw CIOFailureException("Error reading from file: " + Describe(m_path, error));
	}
	return static_cast<int64_t>(done);
}

int64_t CFile::doWrite(const void* buffer, std::size_t count)
{
	VARK_REQUIRE(buffer, CInvalidParamsEx, "CFile: Invalid buffer in write operation.");
	VARK_REQUIRE(IsOpened(), CInvalidStateEx, "CFile: Cannot write to closed file.");
	if (const std::error_code error = m_file.Write(buffer, count)) {
		throw CIOFailureException("Error writing to file: " + Describe(m_path, error));
	}
	return static_cast<int64_t>(count);
}

int64_t CFile::doSeek(int64_t offset)
{
	VARK_REQUIRE(IsOpened(), CInvalidStateEx, "Cannot seek on closed file.");
	VARK_REQUIRE(offset >= 0, CInvalidParamsEx, "Invalid position, must be positive.");
	if (const std::error_code error = m_file.Seek(static_cast<uint64_t>(offset))) {
		throw CSeekFailureException("Seeking failed: " + Describe(m_path, error));
	}
	return offset;
}

bool CFile::CheckSyscallResult(const std::error_code& error, const char* action) const
{
	if (error) {
		AddLogLine(LogCategory::CFile,
		    CFormat("Error when %s (%s): %s") % action % m_path.GetPrintable() % ErrorText(error),
		    LOG_CRITICAL);
	}
	return !error;
}
