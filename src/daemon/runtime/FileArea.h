#pragma once

#include <cstdint>
#include <span>
#include <vector>

class CFileAutoClose;

/// The bytes of one stretch of a file, on their way from the disk or to it.
class CFileArea {
public:
	/// Throws what CFileAutoClose::ReadAt throws; the area is empty then.
	void ReadAt(CFileAutoClose& file, uint64_t offset, std::size_t count);
	/// Makes room for bytes that FlushAt will write.
	void StartWriteAt(std::size_t count) { m_buffer.assign(count, 0); }
	/// Writes the first count bytes and empties the area; false when it is empty already.
	bool FlushAt(CFileAutoClose& file, uint64_t offset, std::size_t count);
	void Close() { m_buffer = {}; }

	[[nodiscard]] uint8_t* GetBuffer() { return m_buffer.data(); }
	[[nodiscard]] std::span<const uint8_t> GetData() const { return m_buffer; }

private:
	std::vector<uint8_t> m_buffer;
};
