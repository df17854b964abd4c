#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "kademlia/kademlia/SearchTypes.h"
#include "kademlia/utils/UInt128.h"

class CFileDataIO;
class CI2PAddress;
class CMemFile;

namespace Kademlia {

class CContact;
class CSearch;
class CSearchUser;
struct Node;

/// Owns all running searches. For each target there is one at most that looks for something, and one that
/// publishes. The user of a search outlives it, or stops it. Main thread only.
class CSearchManager {
public:
	explicit CSearchManager(Node& node);
	~CSearchManager();
	CSearchManager(const CSearchManager&) = delete;
	CSearchManager& operator=(const CSearchManager&) = delete;

	/// Looks for the sources or the notes of a file, or publishes them.
	/// @return the id of the search; nothing while there is one for the same target
	std::optional<uint32_t> PrepareLookup(SearchType type, const CUInt128& target, CSearchUser& user);
	/// Publishes files under a keyword that all their names have.
	/// @return nothing while there is a search for it, or when the nodes there want a rest
	std::optional<uint32_t> PublishKeyword(
	    const CUInt128& keyword, std::vector<CMD4Hash> files, CSearchUser& user);

	struct KeywordSearch {
		std::set<uint32_t> ids; ///< one for each word that is looked up: alternatives need several
		wxString refusal;       ///< tells the user why it can't run; empty when it does
	};
	/// Looks for files.
	/// @param text what the user has typed
	/// @param conditions as SSearchTerm describes them; empty for all words of the text
	KeywordSearch PrepareFindKeywords(
	    const wxString& text, std::span<const uint8_t> conditions, CSearchUser& user);
	/// Ends the search at once and tells nobody.
	void StopSearch(uint32_t search);

	/// How many searches of a kind are running.
	[[nodiscard]] std::size_t GetCount(SearchType type) const;
	/// How many of them wait until somebody takes requests again.
	[[nodiscard]] std::size_t CountWaiting(SearchType type) const;

	// --- For the node itself
	/// Looks for the nodes near to an id.
	/// @param complete not only for one
	void FindNode(const CUInt128& target, bool complete);
	/// Lets each search ask its next contact, as often as it may.
	void JumpStart();
	/// Ends all and tells their users.
	void StopAllSearches();
	/// Searches that end now are cut off.
	[[nodiscard]] bool IsStopping() const { return m_isStopping; }
	void ProcessResponse(const CUInt128& target, const CI2PAddress& from,
	    const std::vector<std::shared_ptr<CContact>>& contacts);
	void processSearchResultList(CMemFile& in, const CI2PAddress& from);
	void processPublishResults(CMemFile& in, const CI2PAddress& from);

private:
	struct Subject {
		CUInt128 target;
		bool isPublished = false;
		[[nodiscard]] auto operator<=>(const Subject&) const = default;
	};
	/// Nothing, and no id is used, when there is a search for the same.
	CSearch* StartSearch(SearchType type, const CUInt128& target, CSearchUser* user);
	[[nodiscard]] CSearch* Find(const Subject& subject) const;

	Node& m_node;
	std::map<Subject, std::unique_ptr<CSearch>> m_searches;
	std::vector<std::unique_ptr<CSearch>> m_stopped; ///< one may be stopped while it hands over a result
	uint32_t m_lastSearchID = 0;
	bool m_isStopping = false;
};

/// The id under which files with this word in their names are published.
/// @param keyword in small letters
[[nodiscard]] CUInt128 KadGetKeywordHash(const wxString& keyword);

} // namespace Kademlia
