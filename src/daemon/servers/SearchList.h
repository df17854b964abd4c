#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include <wx/string.h>

#include "daemon/runtime/ObservableQueue.h"
#include "daemon/servers/SearchRequest.h"
#include "daemon/servers/SearchResults.h"
#include "kademlia/kademlia/SearchUser.h"
#include "libs/common/LoopTimer.h"
#include "libs/i2p/I2PAddress.h"

class CMemFile;
class CServer;
struct SearchRecord;
struct Servers;

/// The searches of the user: at most one runs at a time, and its results stay under its id until they are
/// removed. Main thread only.
class CSearchList : private Kademlia::CSearchUser {
public:
	/// How long a server may take to answer.
	static constexpr std::chrono::seconds PATIENCE{60};
	/// A global search begins to ask others when the server that we are connected to is silent for so long.
	static constexpr std::chrono::seconds HEAD_START{10};
	/// An answer may be so late. A new search waits as long before it asks others, as answers don't say to
	/// which question.
	static constexpr std::chrono::seconds LATE_ANSWERS{20};

	/// The first datagram to somebody is often lost, while the router looks for the way. So those that don't
	/// answer are asked a second time after this pause.
	static constexpr std::chrono::seconds ROUND_PAUSE{10};

	explicit CSearchList(Servers& servers);
	~CSearchList() override;

	/// Ends the search that runs. Returns the reason why there is no new one, else an empty text.
	wxString StartNewSearch(uint32_t searchId, SearchPlace place, const CSearchParams& params);
	/// A local search ends only with its answer.
	void StopSearch();
	/// There is no connection to a server any more. The search goes on with the next one.
	void OnServerLost();
	void OnServerConnected();
	/// A server that doesn't answer ends no search. Call it now and then.
	void Process();

	/// For a global search the percentage of servers that were asked, at least 1, and 0xffff while a local
	/// one runs; 0 after both. 0 while one in Kad runs and 0xfffe afterwards.
	[[nodiscard]] uint32_t GetSearchProgress() const;
	/// Also ends the search when it is still running.
	void RemoveResults(uint32_t searchId);
	/// The same, but some of them are still found: see CSearchResults.
	void PutResultsAside(uint32_t searchId);

	// Answers. What they throw is for whoever received them; what was read before stays.
	/// Of the server that we are connected to.
	void ProcessSearchAnswer(CMemFile& answer, const CI2PAddress& server);
	/// The server has refused our last request.
	void OnRequestRejected();
	/// One record of another server's.
	void ProcessUDPSearchAnswer(SearchRecord record, const CI2PAddress& server);

	CSearchResults results;

private:
	/// Sent to the server that we are connected to, which answers in the same order.
	struct ServerRequest {
		unsigned search;
		std::chrono::milliseconds sentAt;
	};

	bool OnFile(uint32_t search, Kademlia::FoundFile file) override;
	void OnEnd(uint32_t search, uint32_t answers) override;

	wxString StartKadSearch(const CSearchParams& params, const SearchRequest& request);
	void AskOwnServer();
	void EndSearch();
	[[nodiscard]] bool IsRunningOnServers() const;
	void EndOnServers();
	[[nodiscard]] bool TakeRequest();
	/// When it is a global search that hasn't begun yet.
	void BeginToAskOthers();
	void StopAskingOthers();
	void AskNextServer();
	[[nodiscard]] CServer* GetNextServer();
	void AskServer(CServer& server);

	/// @return whether it is a new file
	bool AddResult(SearchRecord record, const CI2PAddress& server);

	Servers& m_servers;
	unsigned m_searchNumber = 0; ///< tells searches apart that have the same id
	uint32_t m_currentSearchId = 0;
	SearchPlace m_searchPlace = LocalSearch;
	wxString m_typeFilter;            ///< that results must have; empty for any
	wxString m_ending;                ///< that their names must have, in comparable form
	std::vector<uint8_t> m_request;   ///< for all servers
	std::set<uint32_t> m_kadSearches; ///< Kad's own ids of it, while it runs

	// A search on servers has two halves, and runs until both are over. This is the first one: the server
	// that we are connected to.
	std::deque<ServerRequest> m_requests;              ///< of this connection, also those of earlier searches
	bool m_isAnswerDue = false;                        ///< to this search, from this server or the next one
	std::optional<std::chrono::milliseconds> m_lostAt; ///< the first connection: then it has PATIENCE

	// The second half is that of a global search, the datagrams to others. It runs as long as its timer.
	CLoopTimer m_nextQuestion{[this] { AskNextServer(); }};
	CQueueObserver<CServer*> m_pendingServers; ///< still to be asked in this round
	unsigned m_round = 0; ///< 0 until others are asked, then 1 and 2; they may still answer after its end
	std::map<CI2PAddress, unsigned> m_answered;               ///< how many records each server has sent
	std::chrono::milliseconds m_lastDatagram = -LATE_ANSWERS; ///< of any search
	std::optional<std::chrono::milliseconds> m_othersSince;   ///< when this search could begin to ask them
};
