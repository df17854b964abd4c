/*
 * Keeps what is known of a complete file: its hashes, place, priorities, the user's opinion and
 * when it is next due in Kad. Changes to what is shown go through m_shown.Change(), and some
 * setters also enter the file in the list m_changed, if it has one. Comment and rating are read
 * from the configuration on first use, under the file hash, so the hash has to be set before.
 */
#include "daemon/files/KnownFile.h"

#include <wx/config.h>

#include "daemon/files/FileHashing.h"
#include "daemon/files/HashedFile.h"
#include "data/PartSize.h"
#include "prefs/Preferences.h"

namespace {

/// Where the configuration file keeps what the user thinks of a file.
wxString OpinionGroup(const CMD4Hash& hash)
{
	return "/" + hash.Encode();
}

} // namespace

CKnownFile::CKnownFile()
{
	SetUploadPriority(CPreferences::UAPPref ? PRIORITY_HIGH : PRIORITY_NORMAL);
	SetAutoUpPriority(CPreferences::UAPPref);
}

CKnownFile::CKnownFile(const HashedFile& hashed) : CKnownFile()
{
	SetFileHash(hashed.fileHash);
	CKnownFile::SetFileName(hashed.name);
	// Also passes the size on to the AICH hash set, before that gets its master hash.
	CKnownFile::SetFileSize(hashed.size);
	SetFilePath(hashed.directory);
	m_date = static_cast<uint32_t>(hashed.modified);
	m_origin = hashed.origin;
	m_hashlist = hashed.partHashes;
	if (hashed.aichRoot) {
		GetAICHHashSet().SetMasterHash(*hashed.aichRoot, AICHSET_COMPLETE);
	}
}

void CKnownFile::SetFilePath(const CPath& path)
{
	if (path.GetRaw() != m_shown->path.GetRaw()) {
		m_shown.Change().path = path;
	}
}

void CKnownFile::SetFileDate(uint32_t date)
{
	m_date = date;
	ReportChange();
}

void CKnownFile::SetFileName(const CPath& name)
{
	CAbstractFile::SetFileName(name);
	ReportChange();
}

void CKnownFile::SetFileSize(uint64_t size)
{
	CAbstractFile::SetFileSize(size);
	GetAICHHashSet().SetFileSize(size);
	ReportChange();
}

void CKnownFile::SetOrigin(const FileOrigin& origin)
{
	const bool isOther = origin != m_origin;
	m_origin = origin;
	// Only another origin enters the file in the list. Unlike in ReportChange, m_shown stays
	// untouched.
	if (isOther && m_changed != nullptr) {
		m_changed->push_back(this);
	}
}

void CKnownFile::ReportChange()
{
	// Called only to mark a change, as nothing is written through the result.
	static_cast<void>(m_shown.Change());
	if (m_changed != nullptr) {
		m_changed->push_back(this);
	}
}

uint16_t CKnownFile::GetPartCount() const
{
	return static_cast<uint16_t>(CountParts(GetFileSize()));
}

uint16_t CKnownFile::GetED2KPartCount() const
{
	// A size that is a multiple of PARTSIZE counts an empty last part as well: 19,456,000 bytes
	// give 3 here, but 2 in GetPartCount.
	return static_cast<uint16_t>(GetFileSize() == 0 ? 0 : GetFileSize() / PARTSIZE + 1);
}

uint16_t CKnownFile::GetED2KPartHashCount() const
{
	// Below one part, the hash of the only part is the file hash itself, so no list is kept.
	return GetFileSize() < PARTSIZE ? 0 : GetED2KPartCount();
}

bool CKnownFile::ArePartHashesOf(uint64_t size) const
{
	// Tells whether this file is just as long as the list of part hashes for a file of that size.
	// For 20,000,000 bytes these are 3 hashes of 16 bytes, so 48.
	return size >= PARTSIZE && GetFileSize() == (size / PARTSIZE + 1) * MD4HASH_LENGTH;
}

bool CKnownFile::SetPartHashes(std::vector<CMD4Hash> hashes)
{
	// The hashes must be as many as the size demands and together give the file hash, so both have
	// to be set before. An empty list passes for a file below one part. On failure the old list
	// stays.
	if (hashes.size() != GetED2KPartHashCount() ||
	    (!hashes.empty() && CreateHashFromHashlist(hashes) != GetFileHash())) {
		return false;
	}
	m_hashlist = std::move(hashes);
	return true;
}

CMD4Hash CKnownFile::GetPartHash(unsigned part) const
{
	wxCHECK_MSG(part < m_hashlist.size(), CMD4Hash(), "no such part hash");
	return m_hashlist[part];
}

bool CKnownFile::HasUsableAICHHashSet() const
{
	const CAICHHashSet& hashes = GetAICHHashSet();
	const EAICHStatus status = hashes.GetStatus();
	// A master hash alone isn't enough: it must also have been verified or come from a complete
	// tree.
	return hashes.IsMasterHashValid() && (status == AICHSET_VERIFIED || status == AICHSET_COMPLETE);
}

wxString CKnownFile::GetAICHMasterHash() const
{
	return HasUsableAICHHashSet() ? GetAICHHashSet().GetMasterHash().GetString() : wxString();
}

void CKnownFile::TakeOverFrom(const CKnownFile& older)
{
	if (GetFileSize() != older.GetFileSize()) {
		return; // one consists of the other's part hashes
	}
	Shown& shown = m_shown.Change();
	shown.stats.SetAllTime(older.GetStatistic().GetAllTime());
	shown.upPriority = older.GetUpPriority();
	shown.autoUpPriority = older.IsAutoUpPriority();
	if (GetFileName() == older.GetFileName()) { // else nobody knows the new name yet
		m_kadSourcePublished = older.m_kadSourcePublished;
		m_kadNotesDue = older.m_kadNotesDue;
	}
	m_tags = older.m_tags;
	m_commentLoaded = false; // the older one may have got another since
	// A usable hash of its own is never replaced by the older one.
	if (!HasUsableAICHHashSet() && older.HasUsableAICHHashSet()) {
		shown.aichSet.SetMasterHash(
		    older.GetAICHHashSet().GetMasterHash(), older.GetAICHHashSet().GetStatus());
	}
}

const wxString& CKnownFile::GetFileComment() const
{
	LoadCommentAndRating();
	return m_comment;
}

uint8_t CKnownFile::GetFileRating() const
{
	LoadCommentAndRating();
	return m_ownRating;
}

// Fills the cached opinion once; clearing m_commentLoaded makes the next call read it again.
void CKnownFile::LoadCommentAndRating() const
{
	if (m_commentLoaded) {
		return;
	}
	const wxConfigBase& config = *wxConfigBase::Get();
	const wxString group = OpinionGroup(GetFileHash());
	const bool isThere = config.HasGroup(group); // reading from one that is missing would create it
	m_comment = isThere ? config.Read(group + "/Comment", wxString()) : wxString();
	m_ownRating = isThere ? static_cast<uint8_t>(config.ReadLong(group + "/Rate", 0)) : 0;
	m_commentLoaded = true;
}

void CKnownFile::SetCommentAndRating(const wxString& comment, uint8_t rating)
{
	// Without this, the comparison would use values that were never read, and a later load would
	// overwrite the new ones in memory.
	LoadCommentAndRating();
	if (comment == m_comment && rating == m_ownRating) {
		return;
	}
	m_comment = comment;
	m_ownRating = rating;
	static_cast<void>(m_shown.Change());
	// Makes the notes due at once, whatever time was set before.
	m_kadNotesDue = 0;
	wxConfigBase& config = *wxConfigBase::Get();
	const wxString group = OpinionGroup(GetFileHash());
	// No opinion leaves no group behind, so loading finds none and returns an empty comment and 0.
	if (comment.empty() && rating == 0) {
		config.DeleteGroup(group);
	} else {
		config.Write(group + "/Comment", comment);
		config.Write(group + "/Rate", static_cast<long>(rating));
	}
}

void CKnownFile::SetUploadPriority(FilePriority priority)
{
	if (priority != m_shown->upPriority) {
		m_shown.Change().upPriority = priority;
	}
}

// A yes also records the file as published now, so ask only when about to publish.
bool CKnownFile::IsKadSourcePublishDue(uint32_t now)
{
	if (IsKadSourcePublished(now)) {
		return false;
	}
	m_kadSourcePublished = now;
	return true;
}

bool CKnownFile::IsKadNotesPublishDue(uint32_t now)
{
	// Without a comment or rating there is nothing to publish, and the due time stays as it was.
	if (now < m_kadNotesDue || (GetFileComment().empty() && GetFileRating() == 0)) {
		return false;
	}
	// A yes moves the due time on, so asking again before then gives false unless the opinion
	// changes.
	m_kadNotesDue = now + KAD_NOTES_INTERVAL;
	return true;
}
