#include <ctime>

#include "daemon/files/FileHashing.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/OwnTags.h"
#include "daemon/files/PartMet.h"
#include "data/MemFile.h"
#include "data/PartSize.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace {

/// A time that was written while the clock was wrong would keep the file from being published. So would one
/// from before we had this destination, and by then others would know who had the old one.
/// @param future seconds from now that it may lie there at most
uint32_t SensibleTime(uint32_t time, uint32_t future = 0)
{
	return CPreferences::IsNewcomer || time > std::time(nullptr) + future ? 0 : time;
}

/// A tag for sixteen bytes carries it.
CMD4Hash ToHash(const FileOrigin& origin)
{
	CMemFile bytes;
	bytes.WriteUInt64(static_cast<uint64_t>(origin.changed));
	bytes.WriteUInt64(origin.folder);
	return CMD4Hash(bytes.GetData().data());
}

FileOrigin ToOrigin(const CMD4Hash& hash)
{
	CMemFile bytes({hash.GetHash(), MD4HASH_LENGTH});
	const auto changed = static_cast<int64_t>(bytes.ReadUInt64());
	return {.changed = changed, .folder = bytes.ReadUInt64()};
}

} // namespace

void CKnownFile::WriteToFile(CFileDataIO& file) const
{
	wxCHECK_RET(!IsPartFile(), "a download has a file of its own");
	file.WriteUInt32(m_date);
	WriteHashSet(file);
	WriteTagsToFile(file);
}

void CKnownFile::WriteHashSet(CFileDataIO& file) const
{
	LOG_DEBUG(LogCategory::KnownFiles, CFormat("Write file hash : %s") % GetFileHash().Encode());
	file.WriteHash(GetFileHash());
	LOG_DEBUG(LogCategory::KnownFiles, CFormat("Write parts : %lu") % m_hashlist.size());
	file.WriteUInt64(m_hashlist.size());
	for (std::size_t i = 0; i < m_hashlist.size(); ++i) {
		LOG_DEBUG(LogCategory::KnownFiles, CFormat("Write m_hashlist[%d]=%s") % i % m_hashlist[i].Encode());
		file.WriteHash(m_hashlist[i]);
	}
}

void CKnownFile::WriteTagsToFile(CFileDataIO& file) const
{
	const CFileStatistic::Counts& counts = GetStatistic().GetAllTime();
	TagList tags;
	tags.reserve(11 + m_tags.size());
	tags.push_back(CTagString(TAG_FILENAME, GetFileName().GetRaw(), EncodingUtf8Bom));
	tags.push_back(CTagString(TAG_FILENAME, CPath::ToUniv(GetFileName()), EncodingUtf8));
	tags.push_back(CTagInt64(TAG_FILESIZE, GetFileSize()));
	tags.push_back(CTagInt64(TAG_ATTRANSFERRED, counts.transferred));
	tags.push_back(CTagInt64(TAG_ATREQUESTED, counts.requests));
	tags.push_back(CTagInt64(TAG_ATACCEPTED, counts.accepts));
	tags.push_back(CTagInt64(TAG_ULPRIORITY, IsAutoUpPriority() ? PRIORITY_AUTO : GetUpPriority()));
	if (HasUsableAICHHashSet()) {
		tags.push_back(CTagString(TAG_AICH_HASH, GetAICHMasterHash(), EncodingUtf8));
	}
	if (m_kadSourcePublished != 0) {
		tags.push_back(CTagInt64(TAG_KADLASTPUBLISHSRC, m_kadSourcePublished));
	}
	if (m_kadNotesDue != 0) {
		tags.push_back(CTagInt64(TAG_KADLASTPUBLISHNOTES, m_kadNotesDue));
	}
	if (m_origin.IsKnown()) {
		tags.push_back(CTagHash(TAG_FILEORIGIN, ToHash(m_origin)));
	}
	for (const CTag& tag : m_tags) {
		if (tags.size() < TagList::MAX_TAGS) { // others may have given the file any number
			tags.push_back(tag);
		}
	}
	tags.WriteTo(file);
}

bool CKnownFile::LoadFromFile(CFileDataIO& file)
{
	m_date = file.ReadUInt32();
	const bool areHashesGood = LoadHashSet(file);
	const bool areTagsGood = LoadTagsFromFile(file);
	return areHashesGood && areTagsGood && !GetFileHash().IsEmpty() &&
	       m_hashlist.size() == GetED2KPartHashCount();
}

/// False, and no part hashes, when they don't prove the file hash.
bool CKnownFile::LoadHashSet(CFileDataIO& file)
{
	SetFileHash(file.ReadHash());
	const auto count = static_cast<uint16_t>(file.ReadUInt64());
	for (uint16_t i = 0; i < count; ++i) {
		m_hashlist.push_back(file.ReadHash());
	}
	// the only hash of a short file is not held against it
	const bool isProven = count <= 1 || CreateHashFromHashlist(m_hashlist) == GetFileHash();
	if (!isProven) {
		m_hashlist.clear();
	}
	return isProven;
}

/// False for a tag that makes no sense. All are read in any case, so that the next record is found.
bool CKnownFile::LoadTagsFromFile(CFileDataIO& file)
{
	TagList tags = file.ReadTagList(true);
	const bool areGood = ApplyTags(tags);
	for (const uint8_t name : {TAG_SOURCES, TAG_COMPLETE_SOURCES}) {
		AddTagUnique(CTagInt64(name, 0));
	}
	return areGood;
}

bool CKnownFile::ApplyTags(TagList& tags)
try {
	for (CTag& tag : tags) {
		if (!ApplyTag(tag)) {
			m_tags.push_back(std::move(tag));
		}
	}
	return true;
} catch (const CInvalidPacket& error) {
	LOG_DEBUG(LogCategory::KnownFiles, error.what());
	return false;
}

/// False for a tag that the file only keeps.
bool CKnownFile::ApplyTag(const CTag& tag)
{
	CFileStatistic::Counts counts = m_shown->stats.GetAllTime();
	switch (tag.GetNameId()) {
	case TAG_FILENAME:
		SetStoredName(tag.GetStr());
		return true;
	case TAG_FILESIZE:
		if (tag.GetInt() <= MAX_FILE_SIZE) {
			SetFileSize(tag.GetInt());
		}
		return true;
	case TAG_ULPRIORITY:
		SetStoredPriority(static_cast<uint8_t>(tag.GetInt()));
		return true;
	case TAG_KADLASTPUBLISHSRC:
		m_kadSourcePublished = SensibleTime(static_cast<uint32_t>(tag.GetInt()));
		return true;
	case TAG_KADLASTPUBLISHNOTES:
		m_kadNotesDue = SensibleTime(static_cast<uint32_t>(tag.GetInt()), KAD_NOTES_INTERVAL);
		return true;
	case TAG_AICH_HASH: {
		CAICHHash hash;
		if (hash.DecodeBase32(tag.GetStr())) {
			GetAICHHashSet().SetMasterHash(hash, AICHSET_COMPLETE);
		}
		return true;
	}
	case TAG_FILEORIGIN:
		m_origin = ToOrigin(tag.GetHash());
		return true;
	case TAG_ATTRANSFERRED:
		counts.transferred += tag.GetInt();
		break;
	case TAG_ATREQUESTED:
		counts.requests = static_cast<uint32_t>(tag.GetInt());
		break;
	case TAG_ATACCEPTED:
		counts.accepts = static_cast<uint32_t>(tag.GetInt());
		break;
	case TAG_KADLASTPUBLISHKEY:
	case TAG_SOURCES:
	case TAG_COMPLETE_SOURCES:
	case TAG_PERMISSIONS:
		return true;
	default:
		return false;
	}
	GetStatistic().SetAllTime(counts);
	return true;
}

/// A record holds the name twice. The second form also keeps names that are no proper text.
void CKnownFile::SetStoredName(const wxString& text)
{
	const CPath name = GetFileName().IsOk() ? CPath::FromUniv(text) : CPath(text);
	if (name.IsOk()) {
		SetFileName(name);
	}
}

void CKnownFile::SetStoredPriority(uint8_t priority)
{
	SetAutoUpPriority(priority == PRIORITY_AUTO);
	if (IsAutoUpPriority()) {
		SetUploadPriority(PRIORITY_HIGH);
	} else {
		SetUploadPriority(
		    priority <= PRIORITY_RELEASE ? static_cast<FilePriority>(priority) : PRIORITY_NORMAL);
	}
}

void CKnownFile::StoreIn(PartMet& met) const
{
	met.fileHash = GetFileHash();
	met.partHashes = m_hashlist;
	met.name = GetFileName().GetPrintable();
	met.upPriority = PartMet::Priority{GetUpPriority(), IsAutoUpPriority()};
	met.uploads = GetStatistic().GetAllTime();
	met.aichHash = HasUsableAICHHashSet() ? std::optional(GetAICHHashSet().GetMasterHash()) : std::nullopt;
	met.kadSourcePublished = m_kadSourcePublished;
	met.kadNotesDue = m_kadNotesDue;
	met.tags = m_tags;
}

void CKnownFile::TakeFrom(const PartMet& met)
{
	SetFileHash(met.fileHash);
	m_hashlist = met.partHashes;
	SetFileName(CPath(met.name));
	SetFileSize(met.size);
	m_date = met.fileDate.value_or(0);
	if (met.upPriority) {
		SetUploadPriority(met.upPriority->value);
		SetAutoUpPriority(met.upPriority->isAuto);
	}
	GetStatistic().SetAllTime(met.uploads);
	if (met.aichHash) {
		GetAICHHashSet().SetMasterHash(*met.aichHash, AICHSET_VERIFIED);
	}
	m_kadSourcePublished = SensibleTime(met.kadSourcePublished);
	m_kadNotesDue = SensibleTime(met.kadNotesDue, KAD_NOTES_INTERVAL);
	m_tags = met.tags;
}
