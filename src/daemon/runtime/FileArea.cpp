/*
 * Holds one stretch of a file in memory between reading or writing it through CFileAutoClose.
 */
#include "daemon/runtime/FileArea.h"

#include "daemon/runtime/FileAutoClose.h"

void CFileArea::ReadAt(CFileAutoClose& file, uint64_t offset, std::size_t count)
{
	Close();
	// Read into a local vector first, so that m_buffer stays empty when ReadAt throws.
	std::vector<uint8_t> bytes(count);
	file.ReadAt(bytes.data(), offset, count);
	m_buffer.swap(bytes);
}

bool CFileArea::FlushAt(CFileAutoClose& file, uint64_t offset, std::size_t count)
{
	if (m_buffer.empty()) {
		return false;
	}
	wxCHECK_MSG(count <= m_buffer.size(), false, "More to write than there is.");
	file.WriteAt(m_buffer.data(), offset, count);
	// Not reached when WriteAt throws: the bytes are then still there.
	Close();
	return true;
}
