/*
 * Turns requests to find or publish something into searches, keeps these by target and direction,
 * and hands incoming answers to the search they belong to. A condition is first reduced to a few
 * words, and each of them gets its own search. StartSearch only creates a search: its caller adds
 * words or files where needed and then calls Go. JumpStart has to be called again and again, as it
 * moves the searches on, finishes those that are over and frees those that were stopped.
 */
#include "kademlia/kademlia/SearchManager.h"

#include <algorithm>
#include <array>
#include <set>
#include <string>
#include <tuple>
#include <utility>

#include <wx/intl.h>

#include "data/FileTypes.h"
#include "data/Keywords.h"
#include "data/MD4.h"
#include "data/MemFile.h"
#include "kademlia/kademlia/Node.h"
#include "kademlia/kademlia/Search.h"
#include "kademlia/net/SearchTerm.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/Path.h"

namespace Kademlia {

namespace {

/// Only words that can be a keyword.
std::vector<wxString> OnlyKeywords(const std::vector<wxString>& words)
{
	std::vector<wxString> keywords;
	for (const wxString& word : words) {
		// One word may be split into several here, or yield none at all.
		const std::vector<wxString> parts = GetWords(word, true);
		keywords.insert(keywords.end(), parts.begin(), parts.end());
	}
	return keywords;
}

/// A file is hardly ever published under its extension.
bool IsExtension(const wxString& word)
{
	return GetFileType(CPath("name." + word)) != FILETYPE_ANY;
}

/// One of the words; none when there is none.
std::vector<wxString> ChooseKeyword(const std::vector<wxString>& words)
{
	// The first word that is no extension wins. If all are extensions, the first word is taken
	// nevertheless, as a poor keyword is better than none.
	const auto found = std::ranges::find_if_not(words, IsExtension);
	const auto chosen = found != words.end() ? found : words.begin();
	return chosen != words.end() ? std::vector{*chosen} : std::vector<wxString>();
}

/// What has to be looked up for a condition.
struct LookUp {
	// These are alternatives: each one is looked up by itself, and the results add up.
	std::vector<wxString> words;
	bool findsAll = false; ///< each file that meets the condition has one of the words at least
};

// Walks down the condition and returns the words to look up. A kind of term without words returns
// none, and the term above it has to make do with its other side.
LookUp ChooseKeywords(const SSearchTerm& term)
{
	switch (term.kind) {
	case SSearchTerm::TermWords: {
		// A file must have all of these words, so looking up a single one finds it.
		const std::vector<wxString> words = ChooseKeyword(OnlyKeywords(GetDemandedWords(term)));
		return {words, !words.empty()};
	}
	case SSearchTerm::TermNot:
		// Only the left side says what files must have. The right side takes some of them away and
		// offers nothing to look up.
		return ChooseKeywords(*term.left);
	case SSearchTerm::TermAnd: {
		const auto cost = [](const LookUp& side) {
			// The tuple is compared from left to right, and false is less than true: a side with
			// words wins, then one that finds all, then one without extensions, then the one with
			// fewer words. So one word is chosen over two alternatives that are otherwise equal.
			// On a tie the left side is taken.
			return std::tuple(side.words.empty(), !side.findsAll,
			    std::ranges::any_of(side.words, IsExtension), side.words.size());
		};
		return std::min(ChooseKeywords(*term.left), ChooseKeywords(*term.right),
		    [&cost](const auto& a, const auto& b) { return cost(a) < cost(b); });
	}
	case SSearchTerm::TermOr: {
		LookUp both = ChooseKeywords(*term.left);
		const LookUp right = ChooseKeywords(*term.right);
		// If one side can't be looked up completely, neither can both together: "linux" or a term
		// without words gives the word "linux", but findsAll is false.
		both.findsAll &= right.findsAll;
		for (const wxString& word : right.words) {
			if (std::ranges::find(both.words, word) == both.words.end()) {
				both.words.push_back(word);
			}
		}
		return both;
	}
	default:
		return {};
	}
}

} // namespace

CUInt128 KadGetKeywordHash(const wxString& keyword)
{
	// The hash is taken over the UTF-8 bytes, so everybody must spell a word in the same way: a
	// capital letter would lead to another target.
	const std::string text = keyword.utf8_string();
	const CMD4Hash hash = CalculateMD4({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
	return CUInt128(hash.GetHash());
}

CSearchManager::CSearchManager(Node& node) : m_node(node) {}

// The destructor is defined here because the header only declares CSearch, and unique_ptr needs
// the whole type to delete it.
CSearchManager::~CSearchManager() = default;

CSearch* CSearchManager::Find(const Subject& subject) const
{
	const auto found = m_searches.find(subject);
	return found != m_searches.end() ? found->second.get() : nullptr;
}

CSearch* CSearchManager::StartSearch(SearchType type, const CUInt128& target, CSearchUser* user)
{
	// Users who are told of the end in StopAllSearches may want to start something new. Without
	// this test its loop might never be done.
	if (m_isStopping) {
		return nullptr;
	}
	// The place is taken before the search is created, so a refused request uses up no id. Finding
	// and publishing have separate places for the same target.
	const auto [place, isNew] =
	    m_searches.try_emplace({target, KindOf(type).purpose == SearchKind::Publishes});
	if (!isNew) {
		return nullptr;
	}
	place->second = std::make_unique<CSearch>(m_node, type, target, ++m_lastSearchID, user);
	return place->second.get();
}

std::optional<uint32_t> CSearchManager::PrepareLookup(
    SearchType type, const CUInt128& target, CSearchUser& user)
{
	CSearch* const search = StartSearch(type, target, &user);
	if (search == nullptr) {
		return std::nullopt;
	}
	search->Go();
	return search->GetID();
}

std::optional<uint32_t> CSearchManager::PublishKeyword(
    const CUInt128& keyword, std::vector<CMD4Hash> files, CSearchUser& user)
{
	// The index is asked first, so no search is created while it refuses. CSearch::Finish reports
	// the load of a keyword to the same index.
	if (!m_node.index.SendStoreRequest(keyword, m_node.GetTime())) {
		return std::nullopt;
	}
	CSearch* const search = StartSearch(SearchType::StoreKeyword, keyword, &user);
	if (search == nullptr) {
		return std::nullopt;
	}
	// The files must be there before Go, which may already send a request to ourselves.
	search->m_file_ids = std::move(files);
	search->Go();
	return search->GetID();
}

CSearchManager::KeywordSearch CSearchManager::PrepareFindKeywords(
    const wxString& text, std::span<const uint8_t> conditions, CSearchUser& user)
{
	std::vector<wxString> demanded = GetWords(text, true);
	std::vector<wxString> keywords = ChooseKeyword(demanded);
	if (!conditions.empty()) {
		try {
			CMemFile file(conditions);
			const auto term = CreateSearchExpressionTree(file);
			// Conditions replace what came from the text. The demanded words are those that each
			// found name must have, while the keywords are only the ones to look up.
			demanded = OnlyKeywords(GetDemandedWords(*term));
			keywords = ChooseKeywords(*term).words;
		} catch (const CInvalidPacket&) { // others would refuse it, too
			return {.ids = {}, .refusal = _("Search expression is too complex")};
		}
	}
	if (keywords.empty()) {
		return {.ids = {}, .refusal = _("Kademlia: search keyword too short")};
	}
	KeywordSearch started;
	for (const wxString& keyword : keywords) {
		LOG_DEBUG(LogCategory::KadSearch, CFormat("Keyword for search: %s") % keyword);
		if (CSearch* const search = StartSearch(SearchType::Keyword, KadGetKeywordHash(keyword), &user)) {
			// Words and conditions have to be set before Go, which sends the first request at
			// once.
			search->m_words = demanded;
			search->m_search_terms_data.assign(conditions.begin(), conditions.end());
			search->Go();
			started.ids.insert(search->GetID());
		}
	}
	// One new search is enough for success. Words that are already being looked up are passed
	// over, and there is a refusal only when this is true of all of them.
	if (started.ids.empty()) {
		started.refusal = _("Kademlia: Search keyword is already on search list: ") + keywords.front();
	}
	return started;
}

void CSearchManager::StopSearch(uint32_t id)
{
	const auto found =
	    std::ranges::find_if(m_searches, [id](const auto& search) { return search.second->GetID() == id; });
	if (found != m_searches.end()) {
		found->second->Abandon();
		// The search may be the caller further up the stack, so it is kept until the next
		// JumpStart and not deleted here.
		m_stopped.push_back(std::move(found->second));
		m_searches.erase(found);
	}
}

std::size_t CSearchManager::GetCount(SearchType type) const
{
	return static_cast<std::size_t>(std::ranges::count_if(
	    m_searches, [type](const auto& search) { return search.second->GetType() == type; }));
}

std::size_t CSearchManager::CountWaiting(SearchType type) const
{
	return static_cast<std::size_t>(std::ranges::count_if(m_searches, [type](const auto& search) {
		return search.second->GetType() == type && search.second->IsWaiting();
	}));
}

void CSearchManager::FindNode(const CUInt128& target, bool complete)
{
	const SearchType type = complete ? SearchType::NodeComplete : SearchType::Node;
	if (CSearch* const search = StartSearch(type, target, nullptr)) {
		search->Go();
	}
}

void CSearchManager::JumpStart()
{
	// This frees the stopped searches, so JumpStart must not be called from within a search.
	m_stopped.clear();
	std::vector<Subject> ended;
	// Ended searches are only noted here, since removing them would disturb the loop over the map.
	for (const auto& [subject, search] : m_searches) {
		if (!search->JumpStart()) {
			ended.push_back(subject);
		}
	}
	for (const Subject& subject : ended) { // each tells its user, who may stop others then, or start some
		// A search that was stopped in the meantime gives an empty handle and is skipped. Taking
		// it out before Finish frees its place, so its user can start another one for the same
		// target.
		if (const auto search = m_searches.extract(subject)) {
			search.mapped()->Finish();
		}
	}
}

void CSearchManager::StopAllSearches()
{
	m_isStopping = true;
	while (!m_searches.empty()) {
		// The loop takes the first one anew each time, as a user may stop other searches while he
		// is told. The extracted search lives until its Finish returns.
		m_searches.extract(m_searches.begin()).mapped()->Finish();
	}
}

void CSearchManager::ProcessResponse(
    const CUInt128& target, const CI2PAddress& from, const std::vector<ContactPtr>& contacts)
{
	const std::array searches{Find({target, false}), Find({target, true})};
	std::set<CUInt128> ids; // a liar may have named him to one of them
	for (const CSearch* search : searches) {
		ids.merge(search != nullptr ? search->GetIdsAsked(from) : std::set<CUInt128>());
	}
	// Being asked under the same id by both searches still gives one id. With two different ids
	// the routing table learns nothing.
	if (ids.size() == 1) { // else nobody knows for which one he has answered
		m_node.routing.OnAnsweredAs(*ids.begin(), from, m_node.GetTime());
	}
	for (CSearch* search : searches) {
		// One answer belongs to one question: the first search that accepts it ends the loop, and
		// the other one goes on waiting for its own.
		if (search != nullptr && search->ProcessResponse(from, contacts)) {
			return;
		}
	}
	LOG_DEBUG(LogCategory::KadSearch,
	    CFormat("CSearchManager::ProcessResponse : Search for %s from %s either never existed or receiving "
	            "late results") %
	        target.ToHexString() % from.GetHashCodeText());
}

void CSearchManager::processSearchResultList(CMemFile& in, const CI2PAddress& from)
{
	if (CSearch* const search = Find({in.ReadUInt128(), false})) {
		search->processSearchResultList(in, from);
	} else {
		LOG_DEBUG(LogCategory::KadSearch,
		    "Search either never existed or receiving late results (CSearchManager::processResult)");
	}
}

void CSearchManager::processPublishResults(CMemFile& in, const CI2PAddress& from)
{
	const CUInt128 key = in.ReadUInt128();
	if (CSearch* const search = Find({key, true})) {
		search->ProcessPublishResult(in, from);
	} else {
		LOG_DEBUG(LogCategory::KadSearch, CFormat("Search for key %s either never existed or receiving late "
		                                          "results (CSearchManager::processPublishResults)") %
		                                      key.ToHexString());
		// Nobody reads the rest, so it is skipped up to the end.
		in.Seek(0, wxFromEnd);
	}
}

} // namespace Kademlia
