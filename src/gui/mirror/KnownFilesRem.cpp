#include "gui/mirror/KnownFilesRem.h"

namespace {

std::unique_ptr<CKnownFile> MakeFile(const CECTag& tag)
{
	if (tag.GetTagName() == EC_TAG_PARTFILE) {
		return std::make_unique<CPartFile>();
	}
	return std::make_unique<CKnownFile>();
}

void TakeFile(const CECTag& tag, CKnownFile& file)
{
	file.id = static_cast<uint32_t>(tag.GetInt());
	tag.AssignIfExist(EC_TAG_PARTFILE_HASH, file.hash);
	tag.AssignIfExist(EC_TAG_PARTFILE_NAME, file.name);
	tag.AssignIfExist(EC_TAG_PARTFILE_SIZE_FULL, file.size);
	if (auto* download = dynamic_cast<CPartFile*>(&file)) {
		tag.AssignIfExist(EC_TAG_PARTFILE_SIZE_DONE, download->completed);
		tag.AssignIfExist(EC_TAG_PARTFILE_SPEED, download->speed);
	}
}

} // namespace

const CPartFile* CKnownFilesRem::FindDownload(uint64_t id) const
{
	return dynamic_cast<const CPartFile*>(Find(id));
}

void CKnownFilesRem::ProcessUpdate(const CECTag& answer, MirrorChanges& changes)
{
	TakeAnswer(
	    answer, changes.files,
	    [](uint16_t name) { return name == EC_TAG_PARTFILE || name == EC_TAG_KNOWNFILE; }, MakeFile,
	    TakeFile);
}
