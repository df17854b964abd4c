#include "daemon/remote/FileEncoderMap.h"

#include <span>
#include <utility>

#include "daemon/files/KnownFile.h"
#include "libs/ec/cpp/ECTag.h"

void CKnownFile_Encoder::Encode(const CKnownFile& file, CECTag& tag)
{
	const std::span<const uint16_t> counts = file.GetPartAvailability();
	if (counts.empty()) {
		return;
	}
	const RLE_Data::Coded coded = m_parts.Encode(std::vector(counts.begin(), counts.end()));
	if (coded.changed) {
		tag.AddTag(CECTag(EC_TAG_PARTFILE_PART_STATUS, std::span(coded.bytes)));
	}
}

void CFileEncoderMap::UpdateEncoders(const std::vector<CKnownFile*>& files)
{
	std::unordered_map<uint32_t, CKnownFile_Encoder> present;
	for (const CKnownFile* const file : files) {
		present.insert(m_encoders.extract(file->GetECID()));
	}
	m_encoders = std::move(present);
}
