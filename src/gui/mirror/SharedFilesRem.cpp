#include "gui/mirror/SharedFilesRem.h"

#include "gui/mirror/Mirror.h"

void CSharedFilesRem::SetFilePrio(const CKnownFile& file, FilePriority priority)
{
	CECTag tag(EC_TAG_PARTFILE, file.hash);
	tag.AddTag(CECTag(EC_TAG_PARTFILE_PRIO, uint32_t{priority}));
	CECPacket packet(EC_OP_SHARED_SET_PRIO);
	packet.AddTag(std::move(tag));
	m_mirror.Do(packet);
}

void CSharedFilesRem::SetCommentAndRating(const CKnownFile& file, const wxString& comment, uint8_t rating)
{
	CECPacket packet(EC_OP_SHARED_SET_COMMENT_RATING);
	packet.AddTag(CECTag(EC_TAG_KNOWNFILE, file.hash));
	packet.AddTag(CECTag(EC_TAG_KNOWNFILE_COMMENT, comment));
	packet.AddTag(CECTag(EC_TAG_KNOWNFILE_RATING, rating));
	m_mirror.Do(packet);
}

void CSharedFilesRem::RenameFile(const CKnownFile& file, const wxString& name, OnRefused onRefused)
{
	CECPacket packet(EC_OP_RENAME_FILE);
	packet.AddTag(CECTag(EC_TAG_KNOWNFILE, file.hash));
	packet.AddTag(CECTag(EC_TAG_PARTFILE_NAME, name));
	m_mirror.Do(packet, std::move(onRefused));
}

void CSharedFilesRem::Reload()
{
	m_mirror.Do(CECPacket(EC_OP_RELOAD_SHARED_FILES));
}
