#pragma once

#include <system_error>

#include "data/SafeFile.h"
#include "libs/common/Path.h"
#include "libs/platform/File.h"

/// A file on disk. Every typed field costs a system call: read long files whole into a CMemFile, and build
/// long records in one.
class CFile : public CFileDataIO {
public:
	enum OpenMode {
		ModeRead,
		ModeWrite,          ///< created or emptied
		ModeReadWrite,      ///< must exist
		ModeWriteExclusive, ///< must not exist
		ModeSafeWrite,      ///< writes NAME.new, which replaces NAME when Close succeeds
	};

	static constexpr int ACCESS_DEFAULT = platform::ACCESS_NORMAL;
	static constexpr int ACCESS_PRIVATE = platform::ACCESS_PRIVATE; ///< for files that hold a secret

	CFile() = default;
	/// Ask IsOpened whether it worked.
	explicit CFile(const CPath& path, OpenMode mode = ModeRead, int access = ACCESS_DEFAULT);
	/// An unfinished safe write leaves the old file as it was.
	~CFile() override;
	CFile(const CFile&) = delete;
	CFile& operator=(const CFile&) = delete;

	/// A safe write that is still open is given up: only Close puts it in place.
	bool Open(const CPath& path, OpenMode mode = ModeRead, int access = ACCESS_DEFAULT);
	/// For writing; false when the file is there and must not be overwritten.
	bool Create(const CPath& path, bool overwrite = false, int access = ACCESS_DEFAULT);
	/// After a failed safe write the old file is untouched.
	[[nodiscard]] bool Close();
	/// Returns when the content is on the disk.
	[[nodiscard]] bool Flush();
	[[nodiscard]] bool SetLength(uint64_t newLength);

	[[nodiscard]] bool IsOpened() const { return m_file.IsOpen(); }
	[[nodiscard]] int GetFD() const { return m_file.GetDescriptor(); }
	[[nodiscard]] const CPath& GetFilePath() const { return m_path; }
	[[nodiscard]] uint64_t GetPosition() const override;
	[[nodiscard]] uint64_t GetLength() const override;
	[[nodiscard]] uint64_t GetAvailable() const;

protected:
	int64_t doRead(void* buffer, std::size_t count) override;
	int64_t doWrite(const void* buffer, std::size_t count) override;
	int64_t doSeek(int64_t offset) override;

private:
	/// Closes without putting a safe write in place.
	void Abandon();
	/// Logs an error; returns whether there was none.
	bool CheckSyscallResult(const std::error_code& error, const char* action) const;

	platform::File m_file;
	CPath m_path; ///< while a safe write is open: the name with ".new"
	bool m_safeWrite = false;
};
