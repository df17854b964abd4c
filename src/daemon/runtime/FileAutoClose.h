#pragma once

#include <cstdint>

#include "data/CFile.h"

/// A file that gives its handle back while nobody uses it, and opens itself again on the next access.
/// To its owner it is open all the time. One thread at a time.
class CFileAutoClose {
public:
	CFileAutoClose() = default;

	[[nodiscard]] bool Open(const CPath& path, CFile::OpenMode mode);
	[[nodiscard]] bool Create(const CPath& path, bool overwrite = false);
	[[nodiscard]] bool Close();

	[[nodiscard]] bool IsOpened() const { return m_isAutoClosed || m_file.IsOpened(); }
	/// Doesn't open the file again.
	[[nodiscard]] uint64_t GetLength() const;
	[[nodiscard]] const CPath& GetFilePath() const { return m_file.GetFilePath(); }

	/// Gives the handle back after 600 seconds without access, or at once. True when it is given back.
	bool Release(bool now = false);

	/// These throw the exceptions of CFileDataIO, also when the file can't be opened again.
	void ReadAt(void* buffer, uint64_t offset, std::size_t count);
	void WriteAt(const void* buffer, uint64_t offset, std::size_t count);
	[[nodiscard]] bool SetLength(uint64_t length);
	[[nodiscard]] bool Eof();

private:
	void Opened(CFile::OpenMode mode);
	void Reopen();

	CFile m_file;
	CFile::OpenMode m_openMode = CFile::ModeRead; ///< for the next Reopen
	bool m_isAutoClosed = false;
	uint64_t m_lengthWhileClosed = 0;
	uint32_t m_lastAccessTime = 0; ///< CoreSeconds
};
