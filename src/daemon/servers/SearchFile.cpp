/*
 * Builds search results from the records that servers, peers and nodes of Kad send, and gathers
 * what they tell of one file in a single object. The constructor takes name, size and counts from
 * a record's tags. AddChild brings in a further record: while the names agree it is merged into
 * the file itself, and with the first different name the file gets children, one for each name.
 * From then on UpdateParent derives the parent's name and counts from them.
 */
#include "daemon/servers/SearchFile.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "data/ProtocolNumbers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"

namespace {

constexpr std::size_t MAX_NAMES = 200; ///< of one file: more are invented

uint32_t Sum(uint32_t first, uint32_t second)
{
	// Unsigned addition wraps around, and a wrapped sum is smaller than either operand: 4294967295
	// + 2 gives 1, so the maximum is returned instead.
	const uint32_t sum = first + second;
	return sum < first ? std::numeric_limits<uint32_t>::max() : sum;
}

/// Thousands of results are kept, and strangers may say anything about each.
void KeepUsualTags(TagList& tags)
{
	constexpr std::size_t MAX_TEXT = 250;
	constexpr std::size_t MAX_TAGS = 30;
	std::size_t room = 4 * MAX_TEXT; // for all texts together
	TagList usual;
	for (const CTag& tag : tags) {
		const std::size_t length = tag.IsStr() ? tag.GetStr().length() : 0;
		// Numbers use no room. After four texts of 250 characters the room is 0, and just numbers
		// and empty texts still pass. A text that is too long is left out whole, not cut.
		const bool isUsual = (tag.IsInt() || tag.IsStr()) && length <= std::min(room, MAX_TEXT);
		if (isUsual && usual.size() < MAX_TAGS) {
			usual.push_back(tag);
			room -= length;
		}
	}
	tags = std::move(usual);
}

} // namespace

SearchRecord ReadSearchRecord(CFileDataIO& in)
{
	SearchRecord record;
	record.file = in.ReadHash();
	record.client = in.ReadAddress();
	record.tags = in.ReadTagList(true);
	return record;
}

SearchRecord ReadOfferedFile(CFileDataIO& in, const CI2PAddress& peer)
{
	SearchRecord record{.file = in.ReadHash(), .client = peer, .tags = {}};
	(void)in.ReadUInt32(); // a server once called him by this number
	for (uint32_t left = in.ReadUInt32(); left > 0; --left) {
		record.tags.push_back(in.ReadTag(true));
	}
	return record;
}

CSearchFile::CSearchFile(SearchRecord record, uint32_t searchId, const CI2PAddress& server, bool isFromKad)
    : m_searchId(searchId), m_isFromKad(isFromKad)
{
	SetFileHash(record.file);
	if (record.client.IsValid()) {
		m_sourceDests.emplace(record.client, server);
	}
	m_tellers.insert(server);
	// The tags must be in place before the lookups below, and are trimmed only after them: a name
	// of more than 250 characters would otherwise be gone before it is read.
	m_tags = std::move(record.tags);
	const wxString& name = GetStrTagValue(TAG_FILENAME);
	SetFileName(CPath(name.empty() ? name : FitFileName(name)));
	SetFileSize(GetIntTagValue(TAG_FILESIZE));
	m_sourceCount = static_cast<uint32_t>(GetIntTagValue(TAG_SOURCES));
	m_completeSourceCount = static_cast<uint32_t>(GetIntTagValue(TAG_COMPLETE_SOURCES));
	KeepUsualTags(m_tags);
}

CSearchFile::CSearchFile(const CSearchFile& parent)
    : CAbstractFile(parent), CECID(parent), m_searchId(parent.m_searchId),
      m_sourceCount(parent.m_sourceCount), m_completeSourceCount(parent.m_completeSourceCount),
      m_isFromKad(parent.m_isFromKad), m_votes(parent.m_votes), m_status(parent.m_status),
      m_sourceDests(parent.m_sourceDests)
{
}

void CSearchFile::AddChild(std::unique_ptr<CSearchFile> file)
{
	const wxString name = file->GetFileName().GetRaw();
	const std::size_t tellers = m_tellers.size();
	// The merge takes over only tellers that are not yet known, so the growth of the set is the
	// vote of the new file: 1 from a new server, 0 from one that has told of this file before. It
	// comes before the early return so that merged files are counted, too.
	m_tellers.merge(file->m_tellers);
	file->m_votes = m_tellers.size() - tellers;
	if (!HasChildren()) {
		const wxString& ownName = GetFileName().GetRaw();
		if (name == ownName) {
			LOG_DEBUG(LogCategory::Searching, CFormat("Merged results for '%s'") % name);
			MergeFrom(*file);
			return;
		}
		LOG_DEBUG(LogCategory::Searching, CFormat("Created initial child for result '%s'") % ownName);
		// The copy keeps the name, votes, counts and clients that the file had so far. It has to
		// be made before the clients of the new name are added below. The tellers stay with the
		// parent.
		AdoptChild(std::unique_ptr<CSearchFile>(new CSearchFile(*this)));
	}
	m_sourceDests.insert(file->m_sourceDests.begin(), file->m_sourceDests.end());
	if (const auto known = m_childrenByName.find(name); known != m_childrenByName.end()) {
		known->second->MergeFrom(*file);
	} else if (m_children.size() < MAX_NAMES || file->m_votes > 0) { // each teller has one vote
		// Past the limit a name without a new teller is dropped, but its clients have already
		// joined those of the parent.
		AdoptChild(std::move(file));
	}
	UpdateParent();
}

void CSearchFile::AdoptChild(std::unique_ptr<CSearchFile> child)
{
	child->m_parent = this;
	m_childrenByName.emplace(child->GetFileName().GetRaw(), child.get());
	m_children.push_back(std::move(child));
}

void CSearchFile::MergeFrom(const CSearchFile& other)
{
	// With 50 and 70 sources this gives 70, while the sum below gives 120.
	if (m_isFromKad || other.m_votes == 0) { // the same ones: a server that was asked twice answers twice
		m_sourceCount = std::max(m_sourceCount, other.m_sourceCount);
		m_completeSourceCount = std::max(m_completeSourceCount, other.m_completeSourceCount);
	} else {
		AddSourceCounts(other);
	}
	m_sourceDests.insert(other.m_sourceDests.begin(), other.m_sourceDests.end());
	m_votes += other.m_votes;
}

void CSearchFile::AddSourceCounts(const CSearchFile& other)
{
	m_sourceCount = Sum(m_sourceCount, other.m_sourceCount);
	m_completeSourceCount = Sum(m_completeSourceCount, other.m_completeSourceCount);
}

void CSearchFile::UpdateParent()
{
	// All names from a single server share its one vote, which went to the name that came first,
	// so votes would say nothing about the others.
	const bool isOfOneServer = !m_isFromKad && m_tellers.size() == 1;
	const auto getWeight = [isOfOneServer](const auto& child) {
		return isOfOneServer ? std::size_t{child->m_sourceCount} : child->m_votes;
	};
	// AddChild has adopted at least one child by now, so there is a maximum. Among equals the
	// child that was adopted first wins.
	const CSearchFile& best = **std::ranges::max_element(m_children, {}, getWeight);
	SetFileName(best.GetFileName());
	if (m_isFromKad) { // each name comes with the sources of the whole file, and one may be a liar's
		m_sourceCount = best.m_sourceCount;
		m_completeSourceCount = best.m_completeSourceCount;
		return;
	}
	// The parent's old counts live on in its first child, so the sum starts at zero; otherwise
	// they would count twice.
	m_sourceCount = 0;
	m_completeSourceCount = 0;
	for (const auto& child : m_children) {
		AddSourceCounts(*child);
	}
}

void CSearchFile::SetDownloadStatus(FoundFileState status)
{
	m_status = status;
	for (const auto& child : m_children) {
		child->SetDownloadStatus(status);
	}
}
