/*
 * Passes the user's changes to shared files on to the daemon. Each request about a file names it
 * by its hash, and nothing is changed here.
 */
#include "gui/mirror/SharedFilesRem.h"

#include "gui/mirror/Mirror.h"

void CSharedFilesRem::SetFilePrio(const CKnownFile& file, FilePriority priority)
{
	// The priority goes inside the tag of its file, not beside it as the values in the other
	// requests do.
	CECTag tag(EC_TAG_PARTFILE, file.hash);
	tag.AddTag(CECTag(EC_TAG_PARTFILE_PRIO, uint32_t{priority}));
	m_mirror.Do({EC_OP_SHARED_SET_PRIO, {std::move(tag)}});
}

void CSharedFilesRem::SetCommentAndRating(const CKnownFile& file, const wxString& comment, uint8_t rating)
{
	m_mirror.Do({EC_OP_SHARED_SET_COMMENT_RATING,
	    {CECTag(EC_TAG_KNOWNFILE, file.hash), CECTag(EC_TAG_KNOWNFILE_COMMENT, comment),
	        CECTag(EC_TAG_KNOWNFILE_RATING, rating)}});
}

void CSharedFilesRem::RenameFile(const CKnownFile& file, const wxString& name, OnRefused onRefused)
{
	m_mirror.Do(
	    {EC_OP_RENAME_FILE, {CECTag(EC_TAG_KNOWNFILE, file.hash), CECTag(EC_TAG_PARTFILE_NAME, name)}},
	    std::move(onRefused));
}

void CSharedFilesRem::Reload()
{
	m_mirror.Do(CECPacket(EC_OP_RELOAD_SHARED_FILES));
}
