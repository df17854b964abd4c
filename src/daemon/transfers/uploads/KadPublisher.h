#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include <wx/string.h>

#include "daemon/transfers/uploads/PublishKeywordList.h"
#include "kademlia/kademlia/SearchTypes.h"
#include "kademlia/kademlia/SearchUser.h"

class CKnownFile;
class CPath;
class CTransfers;

/// Tells Kad of our files: that we have them, under which words they are found, and what the user thinks of
/// them. Times are seconds since 1970.
class CKadPublisher : public Kademlia::CSearchUser {
public:
	explicit CKadPublisher(CTransfers& transfers);
	~CKadPublisher() override;
	CKadPublisher(const CKadPublisher&) = delete;
	CKadPublisher& operator=(const CKadPublisher&) = delete;

	/// About once a second: publishes one thing of each kind when it is time, and when others take more.
	/// @param clock seconds since 1970
	void Publish(uint32_t clock);

	/// A file is shared from now on. When others still know from an earlier run that we have it, they may
	/// have forgotten its words already.
	void OnShared(const CKnownFile& file, uint32_t clock);
	/// The user has just got this file. Others hear of it before the rest of his collection, which may take
	/// hours.
	void OnNews(const CKnownFile& file);
	/// Downloads have to wait until they are complete.
	void AddKeywords(const CKnownFile& file);
	void RemoveKeywords(const CKnownFile& file);
	void OnRenamed(const CKnownFile& file, const CPath& oldName);

	[[nodiscard]] CKnownFile* FindFile(const CMD4Hash& hash) override;
	void OnStored(uint32_t search) override;
	void OnEnd(uint32_t search, uint32_t answers) override;

private:
	/// Goes round all shared files.
	struct Round {
		CMD4Hash last;
		uint32_t nextTime = 0;
	};

	/// Whether the nodes that store things of this kind keep up.
	[[nodiscard]] bool HasRoomFor(Kademlia::SearchType type) const;
	void PublishNextKeyword(uint32_t now);
	/// Returns whether there was a new file.
	bool PublishNews(uint32_t now);
	/// Others hear of its words before those of the rest of the collection.
	void PreferKeywords(const CKnownFile& file);
	/// Goes on until one was published, or all were looked at.
	/// @param publish returns whether it has begun to
	void PublishNextFile(Round& round, uint32_t now, bool (CKadPublisher::*publish)(CKnownFile&, uint32_t));

	/// Null when none is due.
	[[nodiscard]] CPublishKeyword* FindMostUrgentKeyword(uint32_t now);
	// These return whether a publication has begun.
	bool PublishKeyword(CPublishKeyword& keyword, uint32_t now);
	bool PublishSource(CKnownFile& file, uint32_t now);
	bool PublishNotes(CKnownFile& file, uint32_t now);
	bool StartLookup(Kademlia::SearchType type, const CKnownFile& file);

	/// What a running search publishes: one file, or some under a keyword.
	struct Publication {
		Kademlia::SearchType type;
		std::vector<CMD4Hash> files;
		wxString keyword;
		bool isStored = false; ///< by others
	};

	CTransfers& m_transfers;
	CPublishKeywordList m_keywords;
	std::size_t m_lastKind = 0;   ///< of the word that had the last turn
	std::vector<CMD4Hash> m_news; ///< until others know that we have them; the last one is next
	bool m_wasNews = false;       ///< the file that had the last turn
	Round m_sources;
	Round m_notes;
	uint32_t m_clock = 0;   ///< at the last Publish
	uint32_t m_putBack = 0; ///< how far the clock was, altogether: else nothing would be due for as long
	uint32_t m_now = 0;     ///< the clock as if nobody had put it back
	std::map<uint32_t, Publication> m_searches; ///< that run
};
