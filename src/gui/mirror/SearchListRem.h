#pragma once

#include <functional>
#include <map>

#include "data/SearchParams.h"
#include "gui/mirror/RemoteContainer.h"
#include "gui/mirror/SearchFile.h"
#include "libs/ec/cpp/ECPacket.h"

class CMirror;

/// What one search has found. A result stays until its tab closes, also when the daemon has forgotten it.
class CSearchResults : public CRemoteContainer<CSearchFile> {
public:
	CSearchResults() { BeginAnew(); } // and it never ends: no answer makes others go

	void ProcessUpdate(const CECTag& answer, MirrorChanges& changes);
	/// @param getStatus how the user stands to the file of a result now
	/// @return the results for which that is new
	MirrorChanges::Ids UpdateStatus(
	    const std::function<FoundFileState(const CSearchFile& result)>& getStatus);
};

/// The searches of this window, each with its results. The daemon has one at a time, for all remote controls.
class CSearchListRem {
public:
	struct Progress {
		bool isRunning = false;
		unsigned percent = 0; ///< of a global search; 0 for others, which can't tell

		[[nodiscard]] bool operator==(const Progress&) const = default;
	};
	/// @param refusal why there is no search; empty when it has begun
	using OnStarted = std::function<void(const wxString& refusal)>;

	explicit CSearchListRem(CMirror& mirror) : m_mirror(mirror) {}

	/// Ends the search before. The new one is current once the daemon has taken it, and is told by then.
	/// @param search a new number above 0
	void StartNewSearch(
	    uint32_t search, SearchPlace kind, const CSearchParams& params, const OnStarted& onStarted);
	/// It is over at once, whatever the daemon still waits for. Its results stay, and some may still come.
	void StopSearch();

	/// The search whose results still come; 0 is none.
	[[nodiscard]] uint32_t GetCurrentSearch() const { return m_current.id; }
	/// Of the current search.
	[[nodiscard]] Progress GetProgress() const { return m_current.progress; }

	/// None for an unknown search.
	[[nodiscard]] const CSearchResults& GetSearchResults(uint32_t search) const;
	[[nodiscard]] const CSearchFile* Find(uint32_t search, uint64_t result) const;
	/// Its tab closes. The current search ends.
	void RemoveResults(uint32_t search);

	/// It knows nothing of the searches that there were.
	void OnOtherDaemon() { OnEnd(); }
	/// Another remote control may have begun a search of its own.
	/// @param answer tells which one the daemon has now
	void CheckNumber(const CECPacket& answer);

	/// The daemon tells only for the current search which files the user has by now. For those before it, the
	/// downloads and shared files tell.
	/// @param files have changed, are new or gone
	void FollowFiles(const MirrorChanges::Ids& files);

	/// Asks what the current search has found, unless the last answer is still on its way.
	void RequestResults();

private:
	struct Search {
		uint32_t id = 0;     ///< 0 is none
		uint32_t number = 0; ///< the daemon's for it; 0 when it tells none
		SearchPlace kind = LocalSearch;
		Progress progress{};
		bool isStopped = false; ///< by the user: how far the daemon is no longer counts
	};

	[[nodiscard]] CECPacket AboutCurrent(ECOpCode opcode, ECDetailLevel detail = EC_DETAIL_FULL) const;
	void OnEnd();
	void OnResults(uint32_t search, const CECPacket& answer);
	void OnProgress(uint32_t search, const CECPacket& answer);

	CMirror& m_mirror;
	std::map<uint32_t, CSearchResults> m_results;
	Search m_current;
	bool m_isAnswerDue = false;
};
