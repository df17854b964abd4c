#include "daemon/remote/FileEncoderMap.h"

#include <span>
#include <utility>

#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "libs/ec/cpp/ECTag.h"

namespace {

void AddCoded(CECTag& tag, ECTagName name, const RLE_Data::Coded& coded, bool isNeeded = false)
{
	if (coded.changed || isNeeded) {
		tag.AddTag(CECTag(name, std::span(coded.bytes)));
	}
}

void AddPartCounts(CECTag& tag, RLE_Data& coder, std::span<const uint16_t> counts)
{
	if (!counts.empty()) {
		AddCoded(tag, EC_TAG_PARTFILE_PART_STATUS, coder.Encode(std::vector(counts.begin(), counts.end())));
	}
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
		if (side.GetRequestFile() == &file && !side.GetClientFilename().empty()) {
			++counts[side.GetClientFilename()];
		}
	}
	return counts;
}

/// Makes those that are missing, too.
template <typename File, typename Encoder>
void Update(std::unordered_map<uint32_t, Encoder>& encoders, const std::vector<File*>& files)
{
	std::unordered_map<uint32_t, Encoder> present;
	for (const File* const file : files) {
		present.insert(encoders.extract(file->GetECID()));
		present.try_emplace(file->GetECID());
	}
	encoders = std::move(present);
}

template <typename Encoder, typename File>
void EncodeWith(Encoder& encoder, const File& file, CECTag& tag, bool isAll)
{
	if (isAll) {
		encoder.ResetEncoder();
	}
	encoder.Encode(file, tag);
}

} // namespace

void CKnownFile_Encoder::Encode(const CKnownFile& file, CECTag& tag)
{
	AddPartCounts(tag, m_parts, file.GetPartAvailability());
}

void CPartFile_Encoder::Encode(const CPartFile& file, CECTag& tag)
{
	AddPartCounts(tag, m_parts, file.IsPartFile() ? file.GetPartSourceCounts() : file.GetPartAvailability());
	AddCoded(tag, EC_TAG_PARTFILE_GAP_STATUS, m_gaps.Encode(ToValues(file.GetData().GetGaps())),
	    !std::exchange(m_areGapsTold, true));
	AddCoded(tag, EC_TAG_PARTFILE_REQ_STATUS, m_requests.Encode(ToValues(file.GetRequestedBlocks())));
	EncodeNames(file, tag);
}

void CPartFile_Encoder::ResetEncoder()
{
	m_parts.ResetEncoder();
	m_gaps.ResetEncoder();
	m_requests.ResetEncoder();
	m_areGapsTold = false;
}

void CPartFile_Encoder::EncodeNames(const CPartFile& file, CECTag& tag)
{
	std::map<wxString, uint32_t> counts = CountNames(file);
	CECTag changes = CECEmptyTag(EC_TAG_PARTFILE_SOURCE_NAMES);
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

void CFileEncoderMap::UpdateEncoders(
    const std::vector<CKnownFile*>& files, const std::vector<CPartFile*>& downloads)
{
	Update(m_encoders, files);
	Update(m_downloadEncoders, downloads);
}

void CFileEncoderMap::Encode(const CKnownFile& file, CECTag& tag, bool isAll)
{
	const auto download = m_downloadEncoders.find(file.GetECID());
	if (download != m_downloadEncoders.end()) {
		EncodeWith(download->second, static_cast<const CPartFile&>(file), tag, isAll);
	} else {
		EncodeWith(m_encoders[file.GetECID()], file, tag, isAll);
	}
}
