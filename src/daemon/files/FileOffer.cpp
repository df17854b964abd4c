#include "daemon/files/FileOffer.h"

#include <algorithm>
#include <span>

#include "daemon/files/KnownFile.h"
#include "daemon/files/OfferedFile.h"
#include "data/MemFile.h"
#include "data/PartSize.h"

CFileOffer::CFileOffer(const std::vector<CKnownFile*>& files, const OfferReader& reader, std::size_t maxSize)
{
	CMemFile out;
	for (const CKnownFile* file : files) {
		if (file->GetFileSize() > OLD_MAX_FILE_SIZE && !reader.acceptsLargeFiles) {
			continue;
		}
		CreateOfferedFilePacket(out, *file, reader);
		if (out.GetLength() > maxSize) {
			break;
		}
		m_ends.push_back(out.GetLength());
	}
	const std::span<const uint8_t> all = out.GetData().first(m_ends.empty() ? 0 : m_ends.back());
	m_files.assign(all.begin(), all.end());
}

void CFileOffer::Write(CFileDataIO& out, std::size_t maxSize) const
{
	const auto end = std::ranges::upper_bound(m_ends, maxSize - std::min(maxSize, sizeof(uint32_t)));
	out.WriteUInt32(static_cast<uint32_t>(end - m_ends.begin()));
	out.WriteBytes(std::span(m_files).first(end == m_ends.begin() ? 0 : *std::prev(end)));
}
