/*
 * Gives up a file's handle while it is idle and gets it back on demand. Release closes the file
 * but notes its length; ReadAt, WriteAt, SetLength and Eof first go through Reopen, which also
 * renews the time of the last access. m_isAutoClosed tells such a file from one that its owner has
 * closed.
 */
#include "daemon/runtime/FileAutoClose.h"

#include "app/TickClock.h"
#include "libs/common/Log.h"

namespace {

constexpr uint32_t IDLE_SECONDS = 600;

/// A file that we created or wrote anew is there now: to open it in the same mode would empty it.
CFile::OpenMode ModeForReopen(CFile::OpenMode mode)
{
	return mode == CFile::ModeRead || mode == CFile::ModeAppend ? mode : CFile::ModeReadWrite;
}

} // namespace

bool CFileAutoClose::Open(const CPath& path, CFile::OpenMode mode)
{
	Opened(mode);
	return m_file.Open(path, mode);
}

bool CFileAutoClose::Create(const CPath& path, bool overwrite)
{
	Opened(CFile::ModeWrite);
	return m_file.Create(path, overwrite);
}

void CFileAutoClose::Opened(CFile::OpenMode mode)
{
	m_openMode = ModeForReopen(mode);
	m_isAutoClosed = false;
	m_lastAccessTime = CoreSeconds;
}

bool CFileAutoClose::Close()
{
	// After Release there is no handle left to close: clearing the flag is enough, and keeps a
	// later access from opening the file again.
	return std::exchange(m_isAutoClosed, false) || m_file.Close();
}

uint64_t CFileAutoClose::GetLength() const
{
	return m_isAutoClosed ? m_lengthWhileClosed : m_file.GetLength();
}

bool CFileAutoClose::Release(bool now)
{
	if (m_isAutoClosed) {
		return true;
	}
	// With the last access at second 1000, the file stays open at 1599 and is closed from 1600 on.
	if (!m_file.IsOpened() || (!now && CoreSeconds - m_lastAccessTime < IDLE_SECONDS)) {
		return false;
	}
	// Must come before the file is closed, as GetLength answers with this value until the next
	// Reopen.
	m_lengthWhileClosed = m_file.GetLength();
	m_isAutoClosed = true;
	const wxString name = m_file.GetFilePath().GetPrintable();
	if (!m_file.Close()) {
		AddLogLine(LogCategory::CFile, "Failed to close " + name, LOG_CRITICAL);
	}
	LOG_DEBUG(LogCategory::CFile, "AutoClosed file " + name + (now ? "(immediately)" : "(timed)"));
	return true;
}

void CFileAutoClose::Reopen()
{
	if (m_isAutoClosed) {
		LOG_DEBUG(LogCategory::CFile, "Reopen AutoClosed file " + m_file.GetFilePath().GetPrintable());
		// When this throws, the flag stays set, so the next access tries again.
		m_file.Reopen(m_openMode);
		m_isAutoClosed = false;
	}
	m_lastAccessTime = CoreSeconds;
}

void CFileAutoClose::ReadAt(void* buffer, uint64_t offset, std::size_t count)
{
	Reopen();
	m_file.Seek(static_cast<int64_t>(offset));
	m_file.Read(buffer, count);
}

void CFileAutoClose::WriteAt(const void* buffer, uint64_t offset, std::size_t count)
{
	Reopen();
	m_file.Seek(static_cast<int64_t>(offset));
	m_file.Write(buffer, count);
}

bool CFileAutoClose::SetLength(uint64_t length)
{
	Reopen();
	return m_file.SetLength(length);
}

bool CFileAutoClose::Eof()
{
	Reopen();
	return m_file.Eof();
}
