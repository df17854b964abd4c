/*
 * Adds to a tag what one remote control has not yet been told about a file: the peers per part,
 * and for a download also its gaps, requested blocks and the names that its sources use. The map
 * finds or makes the encoders for a file by its remote-control id and hands the work to them. They
 * remember what they told last, so each reply builds on the one before, and a reset makes the next
 * one complete again.
 */
#include "daemon/remote/FileEncoderMap.h"

#include <span>
#include <utility>

#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "libs/ec/cpp/ECTag.h"

namespace {

// With isNeeded the tag goes out even if the encoder saw no change.
void AddCoded(CECTag& tag, ECTagName name, const RLE_Data::Coded& coded, bool isNeeded = false)
{
	if (coded.changed || isNeeded) {
		tag.AddTag(CECTag(name, std::span(coded.bytes)));
	}
}

/// How many peers have each part: sources of a download, or those who get the file from us.
std::span<const uint16_t> GetPartCounts(const CKnownFile& file)
{
	return file.IsPartFile() ? static_cast<const CPartFile&>(file).Sources().GetPartCounts()
	                         : file.GetPartAvailability();
}

/// The first and the last byte of each.
template <typename Ranges>
std::vector<uint64_t> ToValues(const Ranges& ranges)
{
	std::vector<uint64_t> values;
	for (const ByteRange& range : ranges) {
		values.push_back(range.start);
		values.push_back(range.end);
	}
	return values;
}

// Tells a new count for a name by its number alone, since the text went out together with the
// number. A count of 0 means that the number is no longer in use.
CECTag NameTag(uint32_t number, uint32_t count)
{
	CECTag tag(EC_TAG_PARTFILE_SOURCE_NAMES, number);
	tag.AddTag(CECTag(EC_TAG_PARTFILE_SOURCE_NAMES_CHANGED, count));
	return tag;
}

/// How many sources use each name.
std::map<wxString, uint32_t> CountNames(const CPartFile& file)
{
	std::map<wxString, uint32_t> counts;
	for (const CClientRef& source : file.GetSources()) {
		const DownloadSide& side = source->Download();
		// A source counts only while this very file is the one it is asked for, and once it has
		// told a name.
		if (side.GetRequestFile() == &file && !side.GetClientFilename().empty()) {
			++counts[side.GetClientFilename()];
		}
	}
	return counts;
}

} // namespace

void CKnownFile_Encoder::Encode(const CKnownFile& file, CECTag& tag)
{
	const std::span<const uint16_t> known = GetPartCounts(file);
	std::vector<uint16_t> counts(known.begin(), known.end());
	// An empty list is told as zeros in the length last told: after eight parts, eight zeros
	// replace the old counts. After a reset m_partCount is 0, and the list stays empty.
	if (counts.empty()) {
		counts.resize(m_partCount); // nobody has them any more
	}
	m_partCount = counts.size();
	AddCoded(tag, EC_TAG_PARTFILE_PART_STATUS, m_parts.Encode(counts));
}

void CKnownFile_Encoder::ResetEncoder()
{
	m_parts.ResetEncoder();
	m_partCount = 0;
}

void CPartFile_Encoder::Encode(const CPartFile& file, CECTag& tag)
{
	// The exchange gives false on the first call after construction or a reset, so the gaps then
	// go out whether or not they count as changed. Later calls leave that to the encoder.
	AddCoded(tag, EC_TAG_PARTFILE_GAP_STATUS, m_gaps.Encode(ToValues(file.GetData().GetGaps())),
	    !std::exchange(m_areGapsTold, true));
	AddCoded(tag, EC_TAG_PARTFILE_REQ_STATUS, m_requests.Encode(ToValues(file.GetRequestedBlocks())));
	EncodeNames(file, tag);
}

void CPartFile_Encoder::ResetEncoder()
{
	// m_names, m_lastName and m_sourceChanges stay as they are, so numbers that were given out
	// keep their meaning.
	m_gaps.ResetEncoder();
	m_requests.ResetEncoder();
	m_areGapsTold = false;
}

void CPartFile_Encoder::EncodeNames(const CPartFile& file, CECTag& tag)
{
	const uint32_t sourceChanges = file.Sources().CountChanges();
	// Spares the walk over all sources while none has changed. At first m_sourceChanges is empty
	// and equals no number, so the first call goes on.
	if (std::exchange(m_sourceChanges, sourceChanges) == sourceChanges) {
		return;
	}
	std::map<wxString, uint32_t> counts = CountNames(file);
	CECTag changes = CECEmptyTag(EC_TAG_PARTFILE_SOURCE_NAMES);
	// Each name told before is taken out of the counts, so that what is left is new. Say 1 is "a"
	// with 3 sources and 2 is "b" with 1, and now "a" has 3 and "c" has 2: nothing is told of "a",
	// 2 gets the count 0 and is erased, and "c" becomes 3.
	for (auto told = m_names.begin(); told != m_names.end();) {
		const auto counted = counts.extract(told->second.name);
		const uint32_t count = counted.empty() ? 0 : counted.mapped();
		if (count != told->second.count) {
			changes.AddTag(NameTag(told->first, count));
			told->second.count = count;
		}
		told = count == 0 ? m_names.erase(told) : std::next(told);
	}
	for (const auto& [name, count] : counts) {
		// Numbers only go up. A name that was erased and comes back gets a new one, with its text.
		CECTag entry(EC_TAG_PARTFILE_SOURCE_NAMES, ++m_lastName);
		entry.AddTag(CECTag(EC_TAG_PARTFILE_SOURCE_NAMES, name));
		entry.AddTag(CECTag(EC_TAG_PARTFILE_SOURCE_NAMES_CHANGED, count));
		changes.AddTag(std::move(entry));
		m_names.emplace(m_lastName, SourceName{name, count});
	}
	if (!changes.GetChildren().empty()) {
		tag.AddTag(std::move(changes));
	}
}

void CFileEncoderMap::UpdateEncoders(const CTransfers& transfers)
{
	const auto isGone = [&](const auto& entry) {
		const auto& [id, encoders] = entry;
		// The search goes by hash, the comparison by id. A file that is back under a new id is
		// found, but its id differs, so the entry of the old id goes.
		const CKnownFile* const shared = transfers.sharedfiles->GetFileByID(encoders.file);
		const CPartFile* const download = transfers.downloadqueue->GetFileByID(encoders.file);
		return (shared == nullptr || shared->GetECID() != id) &&
		       (download == nullptr || download->GetECID() != id);
	};
	std::erase_if(m_encoders, isGone);
}

void CFileEncoderMap::Encode(const CKnownFile& file, CECTag& tag, bool isAll)
{
	// Without an entry nothing was told that would have to be taken back. With one, the encoder
	// must still run to replace the old counts by zeros.
	if (GetPartCounts(file).empty() && !m_encoders.contains(file.GetECID())) {
		return; // as with nearly all files
	}
	CKnownFile_Encoder& encoder = GetEncoders(file).parts;
	if (isAll) {
		encoder.ResetEncoder();
	}
	encoder.Encode(file, tag);
}

void CFileEncoderMap::EncodeDownload(const CPartFile& file, CECTag& tag, bool isAll)
{
	Encode(file, tag, isAll);
	CPartFile_Encoder& encoder = GetEncoders(file).download;
	if (isAll) {
		encoder.ResetEncoder();
	}
	encoder.Encode(file, tag);
}

CFileEncoderMap::Encoders& CFileEncoderMap::GetEncoders(const CKnownFile& file)
{
	Encoders& encoders = m_encoders[file.GetECID()];
	// UpdateEncoders has only this hash to look the file up by.
	encoders.file = file.GetFileHash();
	return encoders;
}
