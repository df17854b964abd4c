#pragma once

#include <span>
#include <vector>

#include "data/SafeFile.h"

/// A file in memory: grows as it is written, or reads and writes bytes that belong to the caller.
class CMemFile : public CFileDataIO {
public:
	/// Empty; its size is rounded up to a multiple of the growth rate.
	explicit CMemFile(uint32_t growthRate = 1024);
	/// Owns the content, such as that of a whole file, and starts before it.
	explicit CMemFile(std::vector<uint8_t> content);
	/// Reads the caller's bytes in place.
	explicit CMemFile(std::span<const uint8_t> bytes);
	/// Overwrites the caller's bytes in place.
	CMemFile(uint8_t* buffer, uint32_t size);
	CMemFile(const CMemFile&) = delete;
	CMemFile& operator=(const CMemFile&) = delete;

	[[nodiscard]] uint64_t GetPosition() const override { return m_position; }
	[[nodiscard]] uint64_t GetLength() const override { return m_dataLength; }

	void SetLength(uint32_t newLength);
	uint64_t Rewind();
	/// Bytes behind the position; negative when it lies beyond the data.
	[[nodiscard]] int64_t GetAvailable() const;
	/// Empties the file and keeps its storage.
	virtual void ResetData();

	/// Everything written so far, valid until the next write.
	[[nodiscard]] std::span<const uint8_t> GetData() const { return {m_buffer, m_dataLength}; }
	[[nodiscard]] uint32_t GetBufferSize() const { return m_BufferSize; }

protected:
	int64_t doRead(void* buffer, std::size_t count) override;
	int64_t doWrite(const void* buffer, std::size_t count) override;
	int64_t doSeek(int64_t offset) override;

	void enlargeBuffer(uint64_t size);
	[[nodiscard]] uint8_t* GetRawBuffer() { return m_buffer; }

private:
	std::vector<uint8_t> m_storage; ///< only of a file that owns its bytes
	uint8_t* m_buffer = nullptr;
	uint32_t m_growthRate = 0;
	uint32_t m_position = 0;
	uint32_t m_BufferSize = 0;
	uint32_t m_dataLength = 0;
	bool m_delete = false; ///< the bytes are ours
	bool m_readonly = false;
};
