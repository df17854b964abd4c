#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "data/TagList.h"
#include "kademlia/kademlia/SearchTypes.h"
#include "kademlia/kademlia/SearchUser.h"
#include "kademlia/routing/Contact.h"

class CKnownFile;
class CMemFile;

namespace Kademlia {

struct Node;

/// The hash of the file or user that has this id.
[[nodiscard]] CMD4Hash ToHash(const CUInt128& id);

/// Finds the way to the nodes near to a target, and asks them for what they have or gives them what they are
/// to keep. It asks one contact after the other, always the closest that is left, and ends when nobody is
/// left who is closer than those who have answered.
class CSearch {
public:
	/// @param user hears of results and of the end; null when only the way counts
	CSearch(Node& node, SearchType type, const CUInt128& target, uint32_t id, CSearchUser* user);

	/// Begins with the closest contacts that we know.
	void Go();
	/// Asks the next contact, if it is time. False when the search is over.
	[[nodiscard]] bool JumpStart();
	/// The search is over, and its user is told.
	void Finish();
	/// Nobody is told of anything any more.
	void Abandon() { m_user = nullptr; }

	/// The ids under which he was asked: liars may have named him under false ones.
	[[nodiscard]] std::set<CUInt128> GetIdsAsked(const CI2PAddress& dest) const;

	// What others have answered.
	/// False when this search can't have asked for it.
	bool ProcessResponse(const CI2PAddress& from, const std::vector<ContactPtr>& contacts);
	void processSearchResultList(CMemFile& in, const CI2PAddress& from);
	void ProcessPublishResult(CMemFile& in, const CI2PAddress& from);

	[[nodiscard]] SearchType GetType() const { return m_type; }
	[[nodiscard]] uint32_t GetID() const { return m_id; }
	/// Whoever is next has been asked so much that he takes nothing now.
	[[nodiscard]] bool IsWaiting() const { return m_isWaiting; }

	std::vector<wxString> m_words;            ///< that names of found files must have
	std::vector<uint8_t> m_search_terms_data; ///< the whole condition, as it is sent
	std::vector<CMD4Hash> m_file_ids;         ///< that are published under a keyword

private:
	enum class State {
		Known,    ///< can be asked for others
		Close,    ///< has named others, and can be asked for what the search is about
		Asked,    ///< has yet to answer
		Complete, ///< has given all that we want of him
		Dead,     ///< didn't answer, or is no help
	};
	struct Candidate {
		ContactPtr contact;
		State state = State::Known;
		uint32_t deadline = 0;     ///< to answer
		bool gotRequest = false;   ///< he was asked for what the search is about
		bool hasCompleted = false; ///< once; what he says later doesn't keep the search alive
		uint32_t resultsLeft = 0;  ///< that he may still send
	};
	/// By their distance from the target. Liars may say that an id has another destination: then both are
	/// asked.
	using Candidates = std::multimap<CUInt128, Candidate>;

	[[nodiscard]] bool IsLookup() const { return m_kind.purpose == SearchKind::FindsNodes; }
	/// Whether others who look for the target ask us, too. Else nobody but us publishes it here, and our
	/// index would tell strangers what we share.
	[[nodiscard]] bool ComesToUs() const;
	/// How many nodes near to the target are to answer.
	[[nodiscard]] std::size_t GetBestCompleteLimit() const;
	/// Ids cost nothing: somebody may have put many of his own around the target. Returns how many more have
	/// answered there than chance brings.
	[[nodiscard]] std::size_t CountCrowd() const;
	/// There is a crowd, or one whose members only name one another and never get to answer what matters.
	[[nodiscard]] bool IsSurrounded() const;
	/// The distance within which a crowd would be.
	[[nodiscard]] CUInt128 GetCrowdEnd() const;
	[[nodiscard]] bool IsFinished() const;
	/// Whom to ask next; none when nobody is left for now.
	[[nodiscard]] Candidates::iterator ChooseNext();
	/// Who was asked for what the search is about.
	[[nodiscard]] Candidates::iterator FindRequested(const CI2PAddress& dest);
	/// The largest distance while nobody has completed.
	[[nodiscard]] CUInt128 GetWorstComplete() const;
	void AddCandidate(const ContactPtr& contact, State state = State::Known);
	/// He has said by himself which id is his: nobody else needs to be believed. Or he has many, and would
	/// be asked for ever.
	void ForgetOtherIds(const CI2PAddress& dest);
	/// Returns how many the routing table has for us.
	std::size_t AddClosestContacts();
	void AskNext();
	void Charge(Candidate& candidate);
	void GiveUpSilentContacts();
	void Rest(const CI2PAddress& from);
	void AddToCompletedPeers(Candidate& candidate);
	/// The nodes near to an id were looked for, and have answered.
	void OnNodesFound();
	void SendFindPeersForTarget(const CContact& contact);

	// What the search is about.
	void SendRequestTo(Candidate& candidate);
	void SendKeywordSearch(const CContact& contact);
	void SendSourceSearch(const CContact& contact, const CKnownFile& file);
	void SendNotesSearch(const CContact& contact, const CKnownFile& file);
	void PublishSource(const CContact& contact, const CKnownFile& file);
	void PublishKeywords(const CContact& contact);
	void PublishNotes(const CContact& contact, const CKnownFile& file);
	void Send(const CMemFile& payload, uint8_t opcode, const CContact& contact);
	/// The file with the target's hash; null when it is gone.
	[[nodiscard]] CKnownFile* FindFile() const;

	/// True when the user has taken it.
	bool processSearchResult(const CUInt128& id, TagList tags, const CI2PAddress& from);
	bool ProcessResultKeyword(const CUInt128& id, TagList tags, const CI2PAddress& from);
	bool ProcessResultFile(const CUInt128& id, const TagList& tags);
	bool ProcessResultNotes(const CUInt128& id, const TagList& tags);
	/// The file hears how many sources it has. A single node may say anything.
	void ReportSources();

	Node& m_node;
	SearchType m_type;
	const SearchKind& m_kind;
	CUInt128 m_target;
	uint32_t m_id;
	CSearchUser* m_user;

	Candidates m_candidates;
	std::set<CI2PAddress> m_heard;        ///< who have answered
	std::set<CI2PAddress> m_namedSources; ///< of the file, by any of them
	bool m_wasOutside = false;            ///< the last one who was asked is too far away for a crowd
	std::chrono::milliseconds m_nextStep;
	uint32_t m_created;        ///< seconds since 1970
	uint32_t m_lastAnswer = 0; ///< the same; 0 before the first one
	uint32_t m_completed_peers = 0;
	uint32_t m_answers = 0;
	std::vector<uint32_t> m_sourceCounts; ///< of the published file, by each node that has stored it
	std::vector<uint32_t> m_copyCounts;   ///< the same, of its complete sources
	std::optional<uint8_t> m_lowestLoad;  ///< in percent, of all others who have stored something
	bool m_isWaiting = false;
	bool m_stopping = false; ///< there is nothing left to ask for
};

} // namespace Kademlia
