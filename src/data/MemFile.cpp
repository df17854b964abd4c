/*
 * Implements a file over one block of bytes, either its own vector or memory of the caller, which
 * m_buffer points to in both cases. The position and the length of the data move independently of
 * the buffer size, and only a file that owns its bytes can grow. Reads stop at the data's end,
 * while writes enlarge the buffer first and then extend the data. In an owned buffer the bytes
 * behind the data are kept zero, so a gap left by seeking forward reads as zeros.
 */
#include "data/MemFile.h"

#include <algorithm>
#include <limits>
#include <new>

#include "libs/common/Exceptions.h"

namespace {

constexpr uint64_t MAX_SIZE = std::numeric_limits<uint32_t>::max();

/// Throws CInvalidParamsEx when positions of 32 bits cannot reach every byte.
uint32_t CheckedSize(std::size_t size)
{
	VARK_REQUIRE(size <= MAX_SIZE, CInvalidParamsEx, "CMemFile: Too much for one buffer.");
	return static_cast<uint32_t>(size);
}

uint64_t RoundUp(uint64_t size, uint32_t step)
{
	// With a step of 1024, 1025 becomes 2048 and 1024 stays. The sum has 64 bits, so sizes near 4
	// GB don't wrap.
	return step == 0 ? size : (size + step - 1) / step * step;
}

} // namespace

CMemFile::CMemFile(uint32_t growthRate) : m_growthRate(growthRate), m_delete(true) {}

// m_storage is declared before m_buffer, so the bytes have moved in before their address is taken.
// The growth rate stays 0: such a file grows to exactly the size needed.
CMemFile::CMemFile(std::vector<uint8_t> content)
    : m_storage(std::move(content)), m_buffer(m_storage.data()), m_BufferSize(CheckedSize(m_storage.size())),
      m_dataLength(m_BufferSize), m_delete(true)
{
}

// The const_cast relies on m_readonly, which makes doWrite, SetLength and ResetData refuse.
CMemFile::CMemFile(std::span<const uint8_t> bytes)
    : m_buffer(const_cast<uint8_t*>(bytes.data())), m_BufferSize(CheckedSize(bytes.size())),
      m_dataLength(m_BufferSize), m_readonly(true)
{
}

CMemFile::CMemFile(uint8_t* buffer, uint32_t size) : m_buffer(buffer), m_BufferSize(size), m_dataLength(size)
{
	VARK_REQUIRE(buffer, CInvalidParamsEx, "CMemFile: Attempted to attach invalid buffer.");
}

void CMemFile::SetLength(uint32_t newLength)
{
	VARK_REQUIRE(!m_readonly, CInvalidStateEx, "CMemFile: Attempted to change lenght on a read-only buffer.");
	if (newLength > m_BufferSize) {
		enlargeBuffer(newLength);
	}
	// Clears what is cut off, or it would reappear when the length grows again. Bytes of the
	// caller are left as they are.
	if (m_delete && newLength < m_dataLength) {
		std::fill_n(m_buffer + newLength, m_dataLength - newLength, uint8_t{0});
	}
	m_position = std::min(m_position, newLength);
	m_dataLength = newLength;
}

uint64_t CMemFile::Rewind()
{
	return static_cast<uint64_t>(doSeek(0));
}

int64_t CMemFile::GetAvailable() const
{
	return int64_t{m_dataLength} - m_position;
}

void CMemFile::ResetData()
{
	wxCHECK_RET(!m_readonly, "Trying to reset read-only buffer");
	// Behind the data an owned buffer is zero already; one of the caller is cleared to its end.
	std::fill_n(m_buffer, m_delete ? m_dataLength : m_BufferSize, uint8_t{0});
	m_dataLength = 0;
	m_position = 0;
}

int64_t CMemFile::doRead(void* buffer, std::size_t count)
{
	VARK_REQUIRE(buffer, CInvalidParamsEx, "CMemFile: Attempting to read to invalid buffer");
	// Seeking beyond the data is allowed; without this test the subtraction below would wrap.
	if (m_position > m_dataLength) {
		return 0;
	}
	const auto length = static_cast<uint32_t>(std::min<std::size_t>(count, m_dataLength - m_position));
	std::copy_n(m_buffer + m_position, length, static_cast<uint8_t*>(buffer));
	m_position += length;
	return length;
}

int64_t CMemFile::doWrite(const void* buffer, std::size_t count)
{
	VARK_REQUIRE(buffer, CInvalidParamsEx, "CMemFile: Attempting to write to invalid buffer");
	VARK_REQUIRE(!m_readonly, CInvalidStateEx, "CMemFile: Attempted to write to a read-only buffer.");
	const uint64_t end = m_position + count;
	// An end above 32 bits skips the growth and fails at the check below.
	if (end > m_BufferSize && end <= MAX_SIZE) {
		enlargeBuffer(end);
	}
	VARK_REQUIRE(
	    m_position + count <= m_BufferSize, CInvalidStateEx, "CMemFile: Buffer not resized to needed size.");
	std::copy_n(static_cast<const uint8_t*>(buffer), count, m_buffer + m_position);
	m_position = static_cast<uint32_t>(end);
	m_dataLength = std::max(m_dataLength, m_position);
	return static_cast<int64_t>(count);
}

int64_t CMemFile::doSeek(int64_t offset)
{
	VARK_REQUIRE(offset >= 0, CInvalidParamsEx, "CMemFile: Invalid seek, position, must be positive.");
	m_position = static_cast<uint32_t>(offset);
	return m_position;
}

void CMemFile::enlargeBuffer(uint64_t size)
{
	VARK_REQUIRE(size >= m_BufferSize, CInvalidParamsEx, "CMemFile: Attempted to shrink buffer.");
	VARK_REQUIRE(m_delete, CInvalidStateEx, "CMemFile: Attempted to grow an attached buffer.");
	const uint64_t rounded = RoundUp(size, m_growthRate);
	bool allocated = rounded <= MAX_SIZE;
	if (allocated) {
		try {
			m_storage.resize(rounded); // doubles its capacity, and clears what is new
		} catch (const std::bad_alloc&) {
			allocated = false;
		}
	}
	VARK_REQUIRE(allocated, CInvalidStateEx, "CMemFile: Failed to (re)allocate buffer");
	// The resize may have moved the bytes, so pointers and spans taken earlier are no longer
	// valid.
	m_buffer = m_storage.data();
	m_BufferSize = static_cast<uint32_t>(rounded);
}
