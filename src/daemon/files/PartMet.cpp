/*
 * Turns the state of a download into the bytes of a part.met record and back. Writing puts
 * version, date and hashes first, then one list of tags: those of the download, its gaps, and
 * those of the known file. Reading picks one of two header layouts, then a TagReader puts tag
 * after tag straight into the PartMet, so that what came before a cut is kept. Gaps and corrupted
 * parts wait in the reader until the last tag, because they are checked against the file size,
 * which is itself a tag.
 */
#include "daemon/files/PartMet.h"

#include <algorithm>
#include <map>

#include "daemon/files/FileHashing.h"
#include "daemon/files/OwnTags.h"
#include "data/DataToText.h"
#include "data/MemFile.h"
#include "data/PartSize.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Number.h"
#include "libs/common/Path.h"
#include "libs/common/SeparatorTokenizer.h"

namespace {

constexpr uint8_t VERSION = 0xE0;
constexpr uint8_t VERSION_NEW_STYLE = 0xE1; ///< of some other clients; only read
constexpr uint8_t VERSION_LARGE_FILE = 0xE2;

/// Room for the tags that others gave the file: what a download needs itself comes first.
constexpr std::size_t MAX_KEPT_TAGS = 200;

// No choice at all is written as normal. An automatic priority loses its present value:
// ApplyPriority gives back high with the automatic mark, whatever stood there.
uint64_t PriorityTag(const std::optional<PartMet::Priority>& priority)
{
	return !priority ? PRIORITY_NORMAL : priority->isAuto ? PRIORITY_AUTO : priority->value;
}

wxString PartList(const std::vector<uint16_t>& parts)
{
	wxString list;
	for (const uint16_t part : parts) {
		list << (list.empty() ? "" : ",") << unsigned{part};
	}
	return list;
}

void AddUnlessZero(TagList& tags, uint8_t name, uint64_t value)
{
	if (value != 0) {
		tags.push_back(CTagInt64(name, value));
	}
}

TagList DownloadTags(const PartMet& met)
{
	TagList tags;
	tags.push_back(CTagString(TAG_FILENAME, met.name, EncodingUtf8Bom));
	tags.push_back(CTagString(TAG_FILENAME, met.name, EncodingUtf8));
	tags.push_back(CTagInt64(TAG_FILESIZE, met.size));
	tags.push_back(CTagInt64(TAG_TRANSFERRED, met.transferred));
	tags.push_back(CTagInt64(TAG_STATUS, met.isPaused ? 1 : 0));
	tags.push_back(CTagInt64(TAG_DLPRIORITY, PriorityTag(met.downPriority)));
	tags.push_back(CTagInt64(TAG_LASTSEENCOMPLETE, met.lastSeenComplete));
	tags.push_back(CTagInt64(TAG_ULPRIORITY, PriorityTag(met.upPriority)));
	AddUnlessZero(tags, TAG_CATEGORYID, met.categoryId); // before the number, see TagReader
	tags.push_back(CTagInt64(TAG_CATEGORY, met.category));
	// Only the low 32 bits: 5 GiB, 5368709120 bytes, stands here as 1073741824. The same tag from
	// KnownFileTags overwrites it on reading, so that list must stay behind this one.
	tags.push_back(CTagInt64(TAG_ATTRANSFERRED, static_cast<uint32_t>(met.uploads.transferred)));
	tags.push_back(CTagInt64(TAG_ATREQUESTED, met.uploads.requests));
	tags.push_back(CTagInt64(TAG_ATACCEPTED, met.uploads.accepts));
	if (!met.corruptedParts.empty()) {
		tags.push_back(CTagString(TAG_CORRUPTEDPARTS, PartList(met.corruptedParts)));
	}
	if (met.aichHash) {
		tags.push_back(CTagString(TAG_AICH_HASH, met.aichHash->GetString()));
	}
	AddUnlessZero(tags, TAG_KADLASTPUBLISHSRC, met.kadSourcePublished);
	AddUnlessZero(tags, TAG_KADLASTPUBLISHNOTES, met.kadNotesDue);
	AddUnlessZero(tags, TAG_DL_ACTIVE_TIME, met.activeSeconds);
	AddUnlessZero(tags, TAG_AUTOSWAP, met.isAutoSwap ? 1 : 0);
	return tags;
}

/// They come again at the end, as in the record of a known file. The reader takes the last transferred count,
/// which is whole only here.
TagList KnownFileTags(const PartMet& met)
{
	const CPath name(met.name);
	TagList tags;
	tags.push_back(CTagString(TAG_FILENAME, name.GetRaw(), EncodingUtf8Bom));
	tags.push_back(CTagString(TAG_FILENAME, CPath::ToUniv(name), EncodingUtf8));
	tags.push_back(CTagInt64(TAG_FILESIZE, met.size));
	tags.push_back(CTagInt64(TAG_ATTRANSFERRED, met.uploads.transferred));
	tags.push_back(CTagInt64(TAG_ATREQUESTED, met.uploads.requests));
	tags.push_back(CTagInt64(TAG_ATACCEPTED, met.uploads.accepts));
	tags.push_back(CTagInt64(TAG_ULPRIORITY, PriorityTag(met.upPriority)));
	if (met.aichHash) {
		tags.push_back(CTagString(TAG_AICH_HASH, met.aichHash->GetString()));
	}
	AddUnlessZero(tags, TAG_KADLASTPUBLISHSRC, met.kadSourcePublished);
	AddUnlessZero(tags, TAG_KADLASTPUBLISHNOTES, met.kadNotesDue);
	tags.insert(tags.end(), met.tags.begin(),
	    met.tags.begin() + static_cast<std::ptrdiff_t>(std::min(met.tags.size(), MAX_KEPT_TAGS)));
	return tags;
}

// Pairs of 64-bit numbers, the second one behind the last missing byte: a gap of bytes 0 to 9
// becomes 0 and 10. AddGap takes the one off again.
CTagBlob ExactGaps(const std::vector<ByteRange>& gaps)
{
	CMemFile bytes;
	for (const ByteRange& gap : gaps) {
		bytes.WriteUInt64(gap.start);
		bytes.WriteUInt64(gap.end + 1);
	}
	return {TAG_GAPS, CTag::Blob(bytes.GetData().begin(), bytes.GetData().end())};
}

/// Two tags for each gap. When there is no room for all of them, the last one spans the rest, and an exact
/// list follows for those who know it.
void AddGapTags(TagList& tags, std::vector<ByteRange> gaps, std::size_t room)
{
	std::optional<CTagBlob> exact;
	if (gaps.size() * 2 > room) {
		// Has to be made before the gaps are joined below, or it would be as coarse as they are.
		exact = ExactGaps(gaps);
		// One tag is kept for the exact list. With room for 10 tags, 6 gaps would need 12, so (10
		// - 1) / 2 = 4 gaps remain: 8 tags and the exact one. The room must be 3 at least, else no
		// gap is left to stretch.
		const std::size_t fitting = (room - 1) / 2;
		// In that example the fourth gap now reaches to the end of the sixth. Without the exact
		// list, bytes between them that are on the disk count as missing, but no hole is taken for
		// data.
		gaps[fitting - 1].end = gaps.back().end;
		gaps.resize(fitting);
	}
	for (std::size_t i = 0; i < gaps.size(); ++i) {
		tags.push_back(CTagCouple(TAG_GAP_START, i, gaps[i].start));
		tags.push_back(CTagCouple(TAG_GAP_END, i, gaps[i].end + 1));
	}
	if (exact) {
		tags.push_back(*exact);
	}
}

/// Reads the tags of a record one by one, so that a record that is cut gives what it has.
class TagReader {
public:
	TagReader(PartMet& met, bool isNewStyle) : m_met(met), m_isNewStyle(isNewStyle) {}

	/// Throws CInvalidPacket for a tag that makes no sense.
	void Apply(CTag tag);
	/// After the last tag.
	void SetGaps();
	void SetCorruptedParts();

private:
	struct Ends {
		std::optional<uint64_t> start;
		std::optional<uint64_t> behind;
	};

	void ApplyPriority(const CTag& tag);
	Ends& GapOf(const CTag& tag);
	void AddGap(const Ends& gap, CGapList& gaps) const;

	PartMet& m_met;
	bool m_isNewStyle;
	std::map<uint64_t, Ends> m_gaps; ///< by the numbers in the tags
	CTag m_exactGaps;
	bool m_hasCategory = false;
	wxString m_corruptedParts;
};

void TagReader::Apply(CTag tag)
{
	switch (tag.GetNameId()) {
	case TAG_FILENAME:
		if (m_met.name.empty()) {
			m_met.name = tag.GetStr();
		}
		break;
	case TAG_FILESIZE:
		m_met.size = tag.GetInt();
		break;
	case TAG_LASTSEENCOMPLETE:
		m_met.lastSeenComplete = static_cast<uint32_t>(tag.GetInt());
		break;
	case TAG_TRANSFERRED:
		m_met.transferred = tag.GetInt();
		break;
	case TAG_GAP_START:
		GapOf(tag).start = tag.GetCouple().second;
		break;
	case TAG_GAP_END:
		GapOf(tag).behind = tag.GetCouple().second;
		break;
	// Kept until SetGaps, where it takes the place of all numbered gaps, which may be coarser.
	case TAG_GAPS:
		m_exactGaps = std::move(tag);
		break;
	case TAG_STATUS:
		m_met.isPaused = tag.GetInt() == 1;
		break;
	case TAG_DLPRIORITY:
	case TAG_ULPRIORITY:
		ApplyPriority(tag);
		break;
	case TAG_KADLASTPUBLISHSRC:
		m_met.kadSourcePublished = static_cast<uint32_t>(tag.GetInt());
		break;
	case TAG_KADLASTPUBLISHNOTES:
		m_met.kadNotesDue = static_cast<uint32_t>(tag.GetInt());
		break;
	case TAG_DL_ACTIVE_TIME:
		m_met.activeSeconds = tag.IsInt() ? static_cast<uint32_t>(tag.GetInt()) : 0;
		break;
	case TAG_AUTOSWAP:
		m_met.isAutoSwap = tag.GetInt() != 0;
		break;
	case TAG_CORRUPTEDPARTS:
		m_corruptedParts = tag.GetStr();
		break;
	case TAG_AICH_HASH: {
		CAICHHash hash;
		if (hash.DecodeBase32(tag.GetStr())) {
			m_met.aichHash = hash;
		}
		break;
	}
	case TAG_ATTRANSFERRED:
		m_met.uploads.transferred = tag.GetInt();
		break;
	case TAG_ATREQUESTED:
		m_met.uploads.requests = static_cast<uint32_t>(tag.GetInt());
		break;
	case TAG_ATACCEPTED:
		m_met.uploads.accepts = static_cast<uint32_t>(tag.GetInt());
		break;
	case TAG_CATEGORY:
		m_met.category = static_cast<uint8_t>(tag.GetInt());
		m_hasCategory = true;
		break;
	// The id counts only when it comes before the category number, as DownloadTags writes them: id
	// 77 and then category 2 gives 77, category 2 and then id 77 gives 0.
	case TAG_CATEGORYID: // older versions keep it behind all others, also when the category is another one
		m_met.categoryId = m_hasCategory ? 0 : static_cast<uint32_t>(tag.GetInt());
		break;
	// Dropped here: without these cases they would land in met.tags, and KnownFileTags would write
	// them again.
	case TAG_FILETYPE:
	case TAG_KADLASTPUBLISHKEY:
	case TAG_PERMISSIONS:
		break;
	default:
		m_met.tags.push_back(std::move(tag));
	}
}

void TagReader::ApplyPriority(const CTag& tag)
{
	const uint64_t value = tag.GetInt();
	if (m_isNewStyle) {
		return; // other numbers with other meanings
	}
	const bool isDownload = tag.GetNameId() == TAG_DLPRIORITY;
	// Starts as normal, and stays so for a number out of range. The greatest one taken is
	// PRIORITY_HIGH for a download and PRIORITY_RELEASE for an upload.
	PartMet::Priority priority;
	if (value == PRIORITY_AUTO) {
		priority = {PRIORITY_HIGH, true};
	} else if (value <= (isDownload ? PRIORITY_HIGH : PRIORITY_RELEASE)) {
		priority.value = static_cast<FilePriority>(value);
	}
	(isDownload ? m_met.downPriority : m_met.upPriority) = priority;
}

TagReader::Ends& TagReader::GapOf(const CTag& tag)
{
	if (tag.GetType() != TAGTYPE_UINT64UINT64) {
		throw CInvalidPacket("Invalid tag " + TagIdToString(tag.GetNameId()));
	}
	return m_gaps[tag.GetCouple().first];
}

// A gap counts only when both ends came, it isn't empty and it begins inside the file; its end is
// cut to the file. With a size of 100, 90 and 120 give bytes 90 to 99, while 100 and 120 give
// nothing.
void TagReader::AddGap(const Ends& gap, CGapList& gaps) const
{
	if (gap.start && gap.behind && *gap.start < *gap.behind && *gap.start < m_met.size) {
		gaps.AddGap(*gap.start, std::min(*gap.behind, m_met.size) - 1);
	}
}

// Only for a whole record whose size has been checked: reading sets met.gaps nowhere else, and
// ReadOne takes their presence as the sign that nothing was cut.
void TagReader::SetGaps()
{
	CGapList gaps;
	gaps.Init(m_met.size, false);
	if (m_exactGaps.IsValid()) {
		CMemFile bytes(std::span<const uint8_t>(m_exactGaps.GetBlob()));
		while (!bytes.Eof()) {
			const uint64_t start = bytes.ReadUInt64();
			AddGap({start, bytes.ReadUInt64()}, gaps);
		}
	} else {
		for (const auto& [number, gap] : m_gaps) {
			AddGap(gap, gaps);
		}
	}
	m_met.gaps.emplace(gaps.begin(), gaps.end());
}

// Passes over what is no number, lies beyond the last part or is there already: for a file of two
// parts, "1,5,1" gives just part 1.
void TagReader::SetCorruptedParts()
{
	CSeparatorTokenizer list(m_corruptedParts, ',');
	std::vector<uint16_t>& parts = m_met.corruptedParts;
	while (list.HasMore()) {
		const auto part = ReadNumber<uint16_t>(list.GetNextToken().utf8_string());
		if (part && *part < CountParts(m_met.size) && std::ranges::find(parts, *part) == parts.end()) {
			parts.push_back(*part);
		}
	}
}

void ReadHashSet(CMemFile& file, PartMet& met)
{
	met.fileHash = file.ReadHash();
	for (unsigned count = file.ReadUInt16(); count > 0; --count) {
		met.partHashes.push_back(file.ReadHash());
	}
}

/// The header of the other layout: with a hash set after four zero bytes, else with the date and the file
/// hash.
void ReadNewStyleHeader(CMemFile& file, PartMet& met)
{
	if (file.ReadUInt32() == 0) {
		ReadHashSet(file, met);
	} else {
		// Counted from the start: the hash begins at byte 6, one further than the version and the
		// number just read, 1 + 4 = 5. The date isn't taken, so fileDate stays empty.
		file.Seek(6);
		met.fileHash = file.ReadHash();
	}
}

/// There, part hashes may also stand behind the tags.
void ReadTrailingHashes(CMemFile& file, PartMet& met)
{
	if (file.GetAvailable() > 0) {
		(void)file.ReadUInt8();
	}
	for (uint64_t left = CountParts(met.size); left > 0 && file.GetAvailable() > int64_t{MD4HASH_LENGTH};
	     --left) {
		met.partHashes.push_back(file.ReadHash());
	}
}

// Reads the content as if it had our layout, into a record of its own, and sees whether the part
// hashes yield the file hash. Content that ends too early proves nothing.
bool HasProvedHashSet(std::span<const uint8_t> content)
try {
	constexpr int64_t START = 5; // behind version and date
	PartMet met;
	CMemFile file(content);
	file.Seek(START);
	ReadHashSet(file, met);
	return CreateHashFromHashlist(met.partHashes) == met.fileHash;
} catch (const CEOFException&) {
	return false;
}

/// In our layout the first part hash lies where others have their mark, and may look like it.
bool IsNewStyle(uint8_t version, std::span<const uint8_t> content)
{
	constexpr uint8_t MARK[] = {0, 0, 2, 1};
	// Version, date, file hash and hash count take 1 + 4 + 16 + 2 = 23 bytes, so bytes 24 to 27
	// lie inside our first part hash. The length is asked before subspan, which needs 24 + 4 = 28
	// bytes, and the hashes are computed only when the mark is there.
	return version == VERSION_NEW_STYLE ||
	       (version == VERSION && content.size() >= 28 && std::ranges::equal(content.subspan(24, 4), MARK) &&
	           !HasProvedHashSet(content));
}

/// False when the record ends before its last tag.
bool ReadTags(CMemFile& file, TagReader& reader)
try {
	for (unsigned count = file.ReadUInt8(); count > 0; --count) {
		reader.Apply(file.ReadTag(true));
	}
	return true;
} catch (const CEOFException&) {
	return false;
}

} // namespace

std::vector<uint8_t> WritePartMet(const PartMet& met)
{
	CMemFile file;
	file.WriteUInt8(met.size > OLD_MAX_FILE_SIZE ? VERSION_LARGE_FILE : VERSION);
	file.WriteUInt32(met.fileDate.value_or(0));
	file.WriteHash(met.fileHash);
	file.WriteUInt16(static_cast<uint16_t>(met.partHashes.size()));
	for (const CMD4Hash& hash : met.partHashes) {
		file.WriteHash(hash);
	}
	TagList tags = DownloadTags(met);
	const TagList more = KnownFileTags(met);
	// Stands for all being missing when the gaps aren't known. The size must not be 0 here, as
	// size - 1 would wrap round to the greatest number.
	const std::vector<ByteRange> everything{{0, met.size - 1}};
	AddGapTags(tags, met.gaps.value_or(everything), TagList::MAX_TAGS - tags.size() - more.size());
	tags.insert(tags.end(), more.begin(), more.end());
	tags.WriteTo(file);
	return {file.GetData().begin(), file.GetData().end()};
}

bool HasPartMetVersion(std::span<const uint8_t> content)
{
	constexpr uint8_t VERSIONS[] = {VERSION, VERSION_NEW_STYLE, VERSION_LARGE_FILE};
	return !content.empty() && std::ranges::find(VERSIONS, content[0]) != std::end(VERSIONS);
}

PartMet ReadPartMet(std::span<const uint8_t> content)
{
	if (!HasPartMetVersion(content)) {
		throw CInvalidPacket("Invalid part.met file version");
	}
	PartMet met;
	CMemFile file(content);
	const bool isNewStyle = IsNewStyle(file.ReadUInt8(), content);
	if (isNewStyle) {
		ReadNewStyleHeader(file, met);
	} else {
		met.fileDate = file.ReadUInt32();
		ReadHashSet(file, met);
	}
	TagReader tags(met, isNewStyle);
	const bool isWhole = ReadTags(file, tags);
	// This test comes first to tell the errors apart: a record cut before its size gives
	// CEOFException, a whole one without a size CInvalidPacket. ReadOne logs them differently.
	if (met.size == 0 && !isWhole) {
		throw CEOFException("The record ends before the size of the file");
	}
	if (met.size == 0 || met.size > MAX_FILE_SIZE || met.fileHash.IsEmpty()) {
		throw CInvalidPacket("No such file");
	}
	if (isNewStyle && isWhole) {
		ReadTrailingHashes(file, met);
	}
	// The gaps of a cut record are not used: one that was lost with its end would pass for data on
	// the disk.
	if (isWhole) {
		tags.SetGaps();
	}
	tags.SetCorruptedParts();
	if (!met.partHashes.empty() && CreateHashFromHashlist(met.partHashes) != met.fileHash) {
		met.partHashes.clear(); // they would condemn every good part
	}
	return met;
}
