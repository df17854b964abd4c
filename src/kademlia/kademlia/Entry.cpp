#include "kademlia/kademlia/Entry.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <optional>

#include "data/Keywords.h"
#include "data/MemFile.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/net/SearchTerm.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/LetterCase.h"

namespace Kademlia {

namespace {

/// Of an answer with one result: our id, the keyword, the count, and the id of the result.
constexpr std::size_t ANSWER_HEADER_SIZE = 16 + 16 + 2 + 16;
constexpr std::size_t MAX_PUBLISHERS = 100;
constexpr std::size_t MAX_NAMES = 100;
constexpr uint32_t FAST_REFRESH = 4 * 3600;
constexpr uint32_t PUBLISHER_LIFETIME = 24 * 3600;
constexpr uint32_t TRUST_INTERVAL = 600;
constexpr double FULL_TRUST = 10.0;

std::string ToLower(const std::string& text)
{
	return ToLowerCase(wxString::FromUTF8(text)).utf8_string();
}

bool Compare(SSearchTerm::Kind kind, uint64_t value, uint64_t wanted)
{
	switch (kind) {
	case SSearchTerm::TermGreaterEqual:
		return value >= wanted;
	case SSearchTerm::TermLessEqual:
		return value <= wanted;
	case SSearchTerm::TermGreater:
		return value > wanted;
	case SSearchTerm::TermLess:
		return value < wanted;
	case SSearchTerm::TermEqual:
		return value == wanted;
	case SSearchTerm::TermNotEqual:
		return value != wanted;
	default:
		return false;
	}
}

} // namespace

const std::string& CEntry::GetCommonFileName() const
{
	static const std::string NO_NAME;
	return m_filenames.empty() ? NO_NAME : m_filenames.front().name;
}

void CEntry::TakeTags(TagList tags)
{
	for (CTag& tag : tags) {
		if (tag.GetNameId() == TAG_FILENAME) {
			if (m_filenames.empty() && !tag.GetStr().empty()) {
				m_filenames.push_back({tag.GetStr().utf8_string()});
			}
		} else if (tag.GetNameId() == TAG_FILESIZE) {
			m_size = m_size == 0 ? tag.GetInt() : m_size;
		} else if (tag.IsValid()) {
			m_taglist.push_back(std::move(tag));
		}
	}
	m_taglist.shrink_to_fit();
}

CI2PAddress CEntry::GetAddress(uint8_t tag) const
{
	const CTag& found = m_taglist.Find(tag);
	return found.GetType() == TAGTYPE_ADDRESS ? found.GetAddress() : CI2PAddress();
}

void CEntry::WriteTagList(CMemFile& file) const
{
	const auto start = static_cast<int64_t>(file.GetPosition());
	file.WriteUInt8(0);
	unsigned count = 0;
	for (const CTag& tag : m_taglist) {
		count += tag.WriteTo(file, tag.GetEncoding()) ? 1 : 0;
	}
	if (const std::string& name = GetCommonFileName(); !name.empty()) {
		count += CTagString(TAG_FILENAME, wxString::FromUTF8(name)).WriteTo(file, EncodingUtf8) ? 1 : 0;
	}
	if (m_size != 0) {
		count += CTagInt64(TAG_FILESIZE, m_size).WriteTo(file, EncodingUtf8) ? 1 : 0;
	}
	const auto end = static_cast<int64_t>(file.GetPosition());
	file.Seek(start);
	file.WriteUInt8(static_cast<uint8_t>(count));
	file.Seek(end);
}

bool CEntry::IsWritable() const
{
	if (m_taglist.size() + 2 > TagList::MAX_TAGS) {
		return false;
	}
	CMemFile tags;
	WriteTagList(tags);
	return ANSWER_HEADER_SIZE + tags.GetLength() <= CPacket::GetMaxUDPDataSize();
}

std::size_t CEntry::GetMemoryUse() const
{
	constexpr std::size_t OBJECT = 256; // with its place in an index
	std::size_t size = OBJECT + m_taglist.capacity() * sizeof(CTag);
	for (const CTag& tag : m_taglist) {
		size += tag.IsStr()                        ? tag.GetStr().length() * sizeof(wchar_t)
		        : tag.GetType() == TAGTYPE_ADDRESS ? CI2PAddress::RAW_SIZE
		        : tag.GetType() == TAGTYPE_BLOB    ? tag.GetBlob().size()
		                                           : 0;
	}
	for (const FileNameRecord& record : m_filenames) {
		size += sizeof(record) + record.name.capacity();
	}
	return size;
}

void CPublishTracking::AdjustGlobalPublishTracking(uint32_t publisher, bool increase)
{
	if (increase) {
		++m_counts[publisher];
	} else if (const auto found = m_counts.find(publisher); found != m_counts.end() && --found->second == 0) {
		m_counts.erase(found);
	}
}

uint32_t CPublishTracking::GetCount(uint32_t publisher) const
{
	const auto found = m_counts.find(publisher);
	return found != m_counts.end() ? found->second : 0;
}

void CKeyEntry::UpdateLowerName()
{
	m_lowerName = ToLower(GetCommonFileName());
}

void CKeyEntry::StartTracking(uint32_t publisher, CPublishTracking& tracking, uint32_t now)
{
	UpdateLowerName();
	AddPublisher(publisher, tracking, now);
}

void CKeyEntry::ResumeTracking(CPublishTracking& tracking)
{
	UpdateLowerName();
	for (const PublisherRecord& publisher : m_publishingIPs) {
		tracking.AdjustGlobalPublishTracking(publisher.dest, true);
	}
}

void CKeyEntry::AddPublisher(uint32_t publisher, CPublishTracking& tracking, uint32_t now)
{
	m_publishingIPs.push_back({publisher, now});
	tracking.AdjustGlobalPublishTracking(publisher, true);
	if (m_publishingIPs.size() > MAX_PUBLISHERS) {
		tracking.AdjustGlobalPublishTracking(m_publishingIPs.front().dest, false);
		m_publishingIPs.erase(m_publishingIPs.begin());
	}
	ReCalculateTrustValue(tracking, now);
}

void CKeyEntry::MergeIPsAndFilenames(
    CKeyEntry&& older, uint32_t publisher, CPublishTracking& tracking, uint32_t now)
{
	m_publishingIPs = std::exchange(older.m_publishingIPs, {});
	m_trustValue = older.m_trustValue;
	m_lastTrustValueCalc = older.m_lastTrustValueCalc;
	const auto known = std::ranges::find(m_publishingIPs, publisher, &PublisherRecord::dest);
	const bool isRefresh = known != m_publishingIPs.end();
	const bool isFastRefresh = isRefresh && now - known->lastPublish < FAST_REFRESH;

	const std::vector<FileNameRecord> newNames = std::exchange(m_filenames, std::move(older.m_filenames));
	AddName(newNames.front().name, !isFastRefresh);
	UpdateLowerName();

	if (isRefresh) {
		known->lastPublish = now;
		std::rotate(known, std::next(known), m_publishingIPs.end());
	} else {
		AddPublisher(publisher, tracking, now);
	}
	LOG_DEBUG(LogCategory::KadEntryTracking,
	    CFormat("Indexed Keyword, Refresh: %s, Current Publisher: %x, Total Publishers: %u, Total different "
	            "Names: %u, TrustValue: %.2f, file: %s") %
	        (isRefresh ? "Yes" : "No") % (publisher & 0xFFFF) % m_publishingIPs.size() % m_filenames.size() %
	        double{m_trustValue} % m_sourceID.ToHexString());
}

void CKeyEntry::AddName(const std::string& name, bool isNewOpinion)
{
	const std::string lower = ToLower(name);
	const auto sameName = [&lower](const FileNameRecord& known) { return ToLower(known.name) == lower; };
	auto found = std::ranges::find_if(m_filenames, sameName);
	if (found == m_filenames.end()) {
		if (m_filenames.size() >= MAX_NAMES) {
			m_filenames.pop_back();
		}
		m_filenames.push_back({name});
		return;
	}
	found->popularity += isNewOpinion ? 1 : 0;
	const auto place = std::ranges::find_if(m_filenames.begin(), found,
	    [&found](const FileNameRecord& other) { return other.popularity < found->popularity; });
	std::rotate(place, found, std::next(found));
}

void CKeyEntry::CleanUpTrackedPublishers(CPublishTracking& tracking, uint32_t now)
{
	const auto firstKept = std::ranges::find_if(m_publishingIPs, [now](const PublisherRecord& publisher) {
		return uint64_t{publisher.lastPublish} + PUBLISHER_LIFETIME >= now;
	});
	for (auto expired = m_publishingIPs.begin(); expired != firstKept; ++expired) {
		tracking.AdjustGlobalPublishTracking(expired->dest, false);
	}
	m_publishingIPs.erase(m_publishingIPs.begin(), firstKept);
}

void CKeyEntry::ReleasePublishers(CPublishTracking& tracking)
{
	for (const PublisherRecord& publisher : m_publishingIPs) {
		tracking.AdjustGlobalPublishTracking(publisher.dest, false);
	}
	m_publishingIPs.clear();
}

void CKeyEntry::ReCalculateTrustValue(const CPublishTracking& tracking, uint32_t now)
{
	m_lastTrustValueCalc = now;
	double trust = 0;
	for (const PublisherRecord& publisher : m_publishingIPs) {
		if (const uint32_t count = tracking.GetCount(publisher.dest); count > 0) {
			trust += FULL_TRUST / count;
		}
	}
	m_trustValue = static_cast<float>(trust);
}

std::size_t CKeyEntry::GetMemoryUse() const
{
	constexpr std::size_t TRACKING_OF_PUBLISHER = 40;
	return CEntry::GetMemoryUse() + m_lowerName.length() +
	       m_publishingIPs.size() * (sizeof(PublisherRecord) + TRACKING_OF_PUBLISHER);
}

double CKeyEntry::GetTrustValue(const CPublishTracking& tracking, uint32_t now)
{
	if (now - m_lastTrustValueCalc > TRUST_INTERVAL) {
		ReCalculateTrustValue(tracking, now);
	}
	return m_trustValue;
}

bool CKeyEntry::SearchTermsMatch(const SSearchTerm& term) const
{
	switch (term.kind) {
	case SSearchTerm::TermAnd:
		return SearchTermsMatch(*term.left) && SearchTermsMatch(*term.right);
	case SSearchTerm::TermOr:
		return SearchTermsMatch(*term.left) || SearchTermsMatch(*term.right);
	case SSearchTerm::TermNot:
		return SearchTermsMatch(*term.left) && !SearchTermsMatch(*term.right);
	case SSearchTerm::TermWords:
		return !term.words.empty() && std::ranges::all_of(term.words, [this](const std::string& word) {
			return m_lowerName.find(word) != m_lowerName.npos;
		});
	case SSearchTerm::TermTagString:
		return HasTagString(term);
	default:
		return CompareNumber(term);
	}
}

bool CKeyEntry::HasTagString(const SSearchTerm& term) const
{
	if (term.tag == TAG_FILEFORMAT) {
		const std::size_t dot = m_lowerName.rfind('.');
		return dot != m_lowerName.npos && m_lowerName.compare(dot + 1, m_lowerName.npos, term.text) == 0;
	}
	const auto tag = std::ranges::find_if(
	    m_taglist, [&term](const CTag& own) { return own.GetNameId() == term.tag && own.IsStr(); });
	return tag != m_taglist.end() && std::ranges::equal(tag->GetStr().ToStdWstring(), term.wideText,
	                                     std::equal_to(), platform::ToLower);
}

bool CKeyEntry::CompareNumber(const SSearchTerm& term) const
{
	const auto tag = std::ranges::find_if(
	    m_taglist, [&term](const CTag& own) { return own.GetNameId() == term.tag && own.IsInt(); });
	if (tag != m_taglist.end()) {
		return Compare(term.kind, tag->GetInt(), term.number);
	}
	return term.tag == TAG_FILESIZE && m_size != 0 && Compare(term.kind, m_size, term.number);
}

void CKeyEntry::WritePublishTrackingDataToFile(CMemFile& file) const
{
	file.WriteUInt32(static_cast<uint32_t>(m_filenames.size()));
	for (const FileNameRecord& record : m_filenames) {
		file.WriteString(wxString::FromUTF8(record.name));
		file.WriteUInt32(record.popularity);
	}
	file.WriteUInt32(static_cast<uint32_t>(m_publishingIPs.size()));
	for (const PublisherRecord& publisher : m_publishingIPs) {
		file.WriteUInt32(publisher.dest);
		file.WriteUInt32(publisher.lastPublish);
	}
}

void CKeyEntry::ReadPublishTrackingDataFromFile(CMemFile& file)
{
	for (uint32_t i = file.ReadUInt32(); i > 0; --i) {
		std::string name = file.ReadString(true).utf8_string();
		m_filenames.push_back({std::move(name), file.ReadUInt32()});
	}
	std::ranges::stable_sort(m_filenames, std::greater(), &FileNameRecord::popularity);
	for (uint32_t i = file.ReadUInt32(); i > 0; --i) {
		const uint32_t dest = file.ReadUInt32();
		m_publishingIPs.push_back({dest, file.ReadUInt32()});
	}
}

} // namespace Kademlia
