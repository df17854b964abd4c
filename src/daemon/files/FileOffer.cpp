/*
 * Builds the offer in memory first, since the count precedes the files and is known only at the
 * end.
 */
#include "daemon/files/FileOffer.h"

#include "daemon/files/KnownFile.h"
#include "daemon/files/OfferedFile.h"
#include "data/MemFile.h"
#include "data/PartSize.h"

void WriteFileOffer(
    CFileDataIO& out, const std::vector<CKnownFile*>& files, const OfferReader& reader, std::size_t maxSize)
{
	uint32_t count = 0;
	CMemFile offer;
	for (const CKnownFile* file : files) {
		if (file->GetFileSize() > OLD_MAX_FILE_SIZE && !reader.acceptsLargeFiles) {
			continue;
		}
		const auto end = static_cast<uint32_t>(offer.GetLength());
		CreateOfferedFilePacket(offer, *file, reader);
		// The count's own four bytes use up room too. The first file that doesn't fit is cut off
		// again and ends the offer.
		if (sizeof count + offer.GetLength() > maxSize) {
			offer.SetLength(end);
			break;
		}
		++count;
	}
	out.WriteUInt32(count);
	out.WriteBytes(offer.GetData());
}
