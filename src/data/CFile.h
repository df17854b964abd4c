#pragma once

#include "data/SafeFile.h"
#include "libs/common/Path.h"

/// A file on disk.
class CFile : public CFileDataIO {
public:
	enum OpenMode {
		ModeRead,
		ModeWrite,     ///< created or emptied
		ModeReadWrite, ///< must exist
		ModeAppend,
		ModeWriteExclusive, ///< must not exist
		ModeSafeWrite,      ///< writes NAME.new, which replaces NAME when Close succeeds
	};

	static constexpr int ACCESS_DEFAULT = 0666;
	static constexpr int ACCESS_PRIVATE = 0600; ///< for files that hold a secret

	CFile() = default;
	/// Ask IsOpened whether it worked.
	explicit CFile(const CPath& path, OpenMode mode = ModeRead, int access = ACCESS_DEFAULT);
	explicit CFile(const wxString& path, OpenMode mode = ModeRead, int access = ACCESS_DEFAULT);
	/// An unfinished safe write leaves the old file as it was.
	~CFile() override;
	CFile(const CFile&) = delete;
	CFile& operator=(const CFile&) = delete;

	bool Open(const CPath& path, OpenMode mode = ModeRead, int access = ACCESS_DEFAULT);
	bool Open(const wxString& path, OpenMode mode = ModeRead, int access = ACCESS_DEFAULT);
	bool Create(const CPath& path, bool overwrite = false, int access = ACCESS_DEFAULT);
	bool Create(const wxString& path, bool overwrite = false, int access = ACCESS_DEFAULT);
	void Reopen(OpenMode mode);
	[[nodiscard]] bool Close();
	bool Flush();
	bool SetLength(uint64_t newLength);

	[[nodiscard]] bool IsOpened() const { return m_fd != -1; }
	[[nodiscard]] int GetFD() const { return m_fd; }
	[[nodiscard]] const CPath& GetFilePath() const { return m_path; }
	[[nodiscard]] uint64_t GetPosition() const override;
	[[nodiscard]] uint64_t GetLength() const override;
	[[nodiscard]] virtual uint64_t GetAvailable() const;

protected:
	int64_t doRead(void* buffer, std::size_t count) override;
	int64_t doWrite(const void* buffer, std::size_t count) override;
	int64_t doSeek(int64_t offset) override;

private:
	int m_fd = -1;
	CPath m_path; ///< while a safe write is open: the name with ".new"
	bool m_safeWrite = false;
};
