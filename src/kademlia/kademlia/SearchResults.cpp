// What others have found, or say to what they were given, on its way to the user of the search.

#include <algorithm>
#include <utility>

#include "daemon/files/KnownFile.h"
#include "daemon/net/Network.h"
#include "data/Keywords.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Node.h"
#include "kademlia/kademlia/Search.h"
#include "libs/common/ContainerHelpers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace Kademlia {

namespace {

constexpr uint8_t MAX_LOAD = 100; ///< in percent
/// Of sources. The file's words are published soon after it, and are to say how many there are.
constexpr std::size_t ENOUGH_COUNTS = 3;

/// Each part of the searched words stands for another one in the name.
bool HasAllWords(const std::vector<wxString>& wanted, const wxString& name)
{
	// A part that is found is taken out, so a word that is wanted twice must stand in the name
	// twice: "live live" does not match "live at home". With no words wanted, all names match.
	std::vector<wxString> parts = GetParts(name);
	const auto take = [&parts](const wxString& part) {
		const auto found = std::ranges::find(parts, part);
		const bool isThere = found != parts.end();
		if (isThere) {
			parts.erase(found);
		}
		return isThere;
	};
	return std::ranges::all_of(
	    wanted, [&take](const wxString& word) { return std::ranges::all_of(GetParts(word), take); });
}

} // namespace

CMD4Hash ToHash(const CUInt128& id)
{
	CMD4Hash hash;
	id.ToByteArray(hash.GetHash());
	return hash;
}

// Takes results from candidates who were asked, passes them to the user through
// processSearchResult, and counts as answers those that are both new and taken.
void CSearch::processSearchResultList(CMemFile& in, const CI2PAddress& from)
{
	const auto found = FindRequested(from);
	if (found == m_candidates.end()) {
		LOG_DEBUG(LogCategory::KadSearch,
		    CFormat("#%i: results of %s ignored, who was not asked") % m_id % from.GetHashCodeText());
		return;
	}
	Candidate& sender = found->second;
	const uint16_t count = in.ReadUInt16();
	LOG_DEBUG(LogCategory::KadSearch, CFormat("#%i: processSearchResultList (%d results)") % m_id % count);
	// The count is the sender's own claim. The loop also ends when its allowance is used up, and
	// the rest of the packet then stays unread.
	for (uint16_t i = 0; i < count && sender.resultsLeft > 0; ++i) {
		const CUInt128 id = in.ReadUInt128();
		TagList tags(in, true);
		// Older nodes name hundreds of sources, and all of them the same ones first: these count once.
		const bool isNews =
		    m_type != SearchType::File || m_namedSources.insert(tags.GetAddress(TAG_SOURCEDEST)).second;
		// The tags are moved away here, so the address must have been looked up before.
		const bool isTaken = processSearchResult(id, std::move(tags), from);
		// If 50 sources are named and 30 of them are known already, 20 come off the allowance. The
		// known ones are still passed on, but do not count as answers.
		sender.resultsLeft -= isNews ? 1 : 0;
		m_answers += isNews && isTaken ? 1 : 0;
	}
	// A sender who has completed skips this, though its further results were still taken above.
	if (!sender.hasCompleted) {
		Rest(from);
		AddToCompletedPeers(sender);
	}
}

bool CSearch::processSearchResult(const CUInt128& id, TagList tags, const CI2PAddress& from)
{
	// The methods below use m_user without a test of their own and rely on this one.
	if (m_user == nullptr) {
		return false;
	}
	switch (m_type) {
	case SearchType::Keyword:
		return ProcessResultKeyword(id, std::move(tags), from);
	case SearchType::File:
		return ProcessResultFile(id, tags);
	case SearchType::Notes:
		return ProcessResultNotes(id, tags);
	default:
		return false;
	}
}

bool CSearch::ProcessResultKeyword(const CUInt128& id, TagList tags, const CI2PAddress& from)
{
	const wxString name = tags.GetStr(TAG_FILENAME);
	// FoundFile promises a name and a size to whoever gets it, so a result that lacks either is
	// dropped here.
	if (name.empty() || !tags.Find(TAG_FILESIZE).IsInt()) {
		LOG_DEBUG(LogCategory::KadSearch,
		    CFormat("No %s on search result, ignoring") % (name.empty() ? "filename" : "filesize"));
		return false;
	}
	// The words are compared first, so the user does not hear of a file whose name lacks one. His
	// answer then decides whether the result counts.
	return HasAllWords(m_words, name) && m_user->OnFile(m_id, {ToHash(id), std::move(tags), from});
}

bool CSearch::ProcessResultFile(const CUInt128& id, const TagList& tags)
{
	const uint64_t type = tags.GetInt(TAG_SOURCETYPE);
	LOG_DEBUG(LogCategory::KadSearch, CFormat("#%i: source type : %d") % m_id % type);
	// Other types are dropped before the user hears of them. PublishSource gives 1 for ourselves.
	const bool canBeCalled = type == 1 || type == 3;
	// Only the lowest byte of the encryption tag is kept: 258 would become 2.
	return canBeCalled &&
	       m_user->OnSource(m_id, {.dest = tags.GetAddress(TAG_SOURCEDEST),
	                                  .udpDest = tags.GetAddress(TAG_SOURCEUDEST),
	                                  .userHash = ToHash(id),
	                                  .connectOptions = static_cast<uint8_t>(tags.GetInt(TAG_ENCRYPTION))});
}

bool CSearch::ProcessResultNotes(const CUInt128& id, const TagList& tags)
{
	// The rating is capped before it is narrowed to a byte: 260 becomes 5, where the cast alone
	// would make it 4. Texts are cut, as their length is up to the sender.
	KadNote note{.author = ToHash(id),
	    .dest = tags.GetAddress(TAG_SOURCEDEST),
	    .fileName = tags.GetStr(TAG_FILENAME).Left(CEntry::MAX_NOTE),
	    .rating = static_cast<uint8_t>(std::min<uint64_t>(tags.GetInt(TAG_FILERATING), 5)),
	    .comment = tags.GetStr(TAG_DESCRIPTION).Left(CEntry::MAX_NOTE)};
	// A filtered comment costs the whole note, its rating and file name included.
	if (CPreferences::IsMessageFiltered(note.comment)) {
		return false;
	}
	// The file may have gone while the search was running.
	CKnownFile* const file = FindFile();
	if (file == nullptr) {
		LOG_DEBUG(LogCategory::KadSearch, "Comment received for unknown file");
		return false;
	}
	file->AddNote(std::move(note));
	return true;
}

void CSearch::ReportSources()
{
	// Both lists grow together, so a test of one is enough to keep GetMedian from an empty list.
	CKnownFile* const file = m_sourceCounts.empty() ? nullptr : FindFile();
	if (file == nullptr) {
		return;
	}
	// The median keeps a single far-off claim from swaying the result: 10, 12 and 5000 give 12.
	// The two medians are taken apart and may come from different nodes.
	const uint32_t total = GetMedian(m_sourceCounts);
	const uint32_t complete = GetMedian(m_copyCounts);
	file->ReportSources(total, complete);
	LOG_DEBUG(LogCategory::KadPublish, CFormat("#%i: known file %s published (sources ~ %u/%u)") % m_id %
	                                       file->GetFileName().GetPrintable() % complete % total);
}

// Takes the word of a node that it has stored something: counts of sources for a file, then
// perhaps its load, and at last the mark that it has answered.
void CSearch::ProcessPublishResult(CMemFile& in, const CI2PAddress& from)
{
	const auto found = FindRequested(from);
	if (found == m_candidates.end()) {
		// What comes from somebody who was not asked is skipped up to its end, so nothing of it is
		// left to read.
		in.Seek(0, wxFromEnd);
		return;
	}
	// The counts are read even from a node that has completed, because the load stands behind
	// them.
	if (m_type == SearchType::StoreFile) {
		const uint32_t total = in.ReadUInt32();
		const uint32_t complete = in.ReadUInt32();
		if (!found->second.hasCompleted) {
			m_sourceCounts.push_back(total);
			m_copyCounts.push_back(complete);
			// With == the report goes out once, just as the third count arrives; further ones do
			// not repeat it.
			if (m_sourceCounts.size() == ENOUGH_COUNTS) {
				ReportSources();
			}
		}
	}
	if (in.GetAvailable() > 0) {
		const uint8_t load = in.ReadUInt8();
		// Our own load says nothing about that of the others.
		if (from != m_node.network.own.datagramDest) {
			// Loads of 250, 40 and 70 leave 100, 40 and 40 here: the first is capped, and from
			// then on the lowest stays.
			m_lowestLoad = std::min(load, m_lowestLoad.value_or(MAX_LOAD));
		}
	}
	if (!found->second.hasCompleted) {
		Rest(from);
		++m_answers;
		AddToCompletedPeers(found->second);
		// Storing with ourselves counts as an answer, but the user hears only of other nodes.
		if (m_user != nullptr && from != m_node.network.own.datagramDest) {
			m_user->OnStored(m_id);
		}
	}
}

} // namespace Kademlia
