#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "daemon/transfers/downloads/DeadSourceList.h"
#include "daemon/transfers/messages/FileAnswer.h"
#include "daemon/transfers/messages/PartStatus.h"
#include "daemon/transfers/peers/ClientRef.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/TransferStates.h"
#include "libs/common/Watched.h"

/// What a source thinks of the file, and how he and his copy were called then.
struct SourceOpinion {
	CI2PAddress source;
	wxString userName;
	wxString fileName;
	FileOpinion said;
	bool hasGiven = false; ///< so much of the file that his word has weight
};

/// From so many sources on a download drops those who are of no use.
[[nodiscard]] std::size_t GetManySources();

/// Who has a file that we download: where we stand with each of them, and how many have each part. Main
/// thread only.
class CDownloadSources {
public:
	[[nodiscard]] const std::set<CClientRef>& GetAll() const { return *m_all; }
	/// Those who are asked for another file just now.
	[[nodiscard]] const std::set<CClientRef>& GetBusyElsewhere() const { return *m_busyElsewhere; }
	[[nodiscard]] const std::set<CClientRef>& GetSending() const { return m_sending; }
	/// One of them sends, and doesn't only drip, which makes up for no others.
	[[nodiscard]] bool HasGiver() const;
	/// Those who send, or have us in their queue.
	[[nodiscard]] std::size_t GetCurrentCount() const { return m_all->size() - m_idle; }
	[[nodiscard]] std::size_t GetIdleCount() const { return m_idle; }
	/// Those who have the file, as far as we know.
	[[nodiscard]] std::size_t GetValidCount() const { return m_valid; }
	/// None of them has sent anything for hours: they may only say that they have the file.
	[[nodiscard]] bool AreVain(std::chrono::milliseconds now) const;
	/// They are few, and the file comes, or did until lately: those who download it, too, get more.
	[[nodiscard]] bool MayHaveMoreSoon(std::chrono::milliseconds now) const;
	/// Another number when a source of either kind has come or gone, or tells something else of the file.
	[[nodiscard]] uint32_t CountChanges() const
	{
		return m_all.CountChanges() + m_busyElsewhere.CountChanges() + m_news;
	}

	void Add(CUpDownClient& source);
	/// False when he was none.
	bool Remove(CUpDownClient& source);
	void AddBusyElsewhere(CUpDownClient& source) { m_busyElsewhere.Change().insert(source.GetRef()); }
	void RemoveBusyElsewhere(CUpDownClient& source) { m_busyElsewhere.Change().erase(source.GetRef()); }
	/// He doesn't have the file, or sends nonsense: he isn't asked again soon.
	void AddDead(const CUpDownClient& source);
	void AddDead(const CI2PAddress& source, std::chrono::milliseconds now) { m_dead.Add(source, now); }
	[[nodiscard]] bool IsDead(const CUpDownClient& source) const;
	void ForgetDead() { m_dead = CDeadSourceList(CDeadSourceList::FILE_TIME); }

	/// One of them tells something else of the file.
	void OnNews() { ++m_news; }
	/// One is at another point of the conversation.
	/// @param before nothing for a new source
	/// @param now nothing for one who has gone
	void OnStateChanged(
	    CUpDownClient& source, std::optional<DownloadState> before, std::optional<DownloadState> now);
	/// Somebody else who sends data, at less than half of the speed; or null.
	/// @param speed in bytes per second
	[[nodiscard]] CUpDownClient* FindSlower(uint32_t speed, const CUpDownClient& asker) const;

	// --- Opinions
	/// Takes the place of what he has said before. One liar may have hundreds of destinations: when there is
	/// no more room, only those are heard who have given us enough of the file.
	void TakeOpinion(SourceOpinion opinion);
	/// What he has sent of the file was right.
	/// @param enough bytes for his word to have weight: a liar may give a few under each of many names
	void OnGift(const CI2PAddress& giver, uint64_t bytes, uint64_t enough);
	/// Some of the file that he has sent was right.
	[[nodiscard]] bool HasGiven(const CI2PAddress& source) const { return m_gifts.contains(source); }
	/// Also those of sources that have gone.
	[[nodiscard]] const std::vector<SourceOpinion>& GetOpinions() const { return m_opinions; }

	// --- Parts
	/// Counts the first parts of those that a source has, or takes them away again.
	void CountParts(const PartStatus& parts, unsigned partCount, bool add);
	/// How many sources have each part. Empty before the first one told.
	[[nodiscard]] const std::vector<uint16_t>& GetPartCounts() const { return m_partCounts; }
	[[nodiscard]] unsigned GetAvailablePartCount() const { return m_availableParts; }

	// --- When one of them last named others
	void StampAnswer(std::chrono::milliseconds now) { m_lastAnswer = now; }
	/// One was asked. Others may be asked as well until his answer has come: it may stay out.
	void OnQuestion() { m_lastAnswer.reset(); }
	[[nodiscard]] std::optional<std::chrono::milliseconds> GetLastAnswer() const { return m_lastAnswer; }

private:
	CWatched<std::set<CClientRef>> m_all;
	CWatched<std::set<CClientRef>> m_busyElsewhere;
	std::set<CClientRef> m_sending;
	std::chrono::milliseconds m_lastSent{0};           ///< or when the first of them has come
	std::optional<std::chrono::milliseconds> m_ranDry; ///< when somebody last ceased to send
	CDeadSourceList m_dead{CDeadSourceList::FILE_TIME};
	uint32_t m_news = 0;
	std::size_t m_idle = 0;
	std::size_t m_valid = 0;
	std::vector<SourceOpinion> m_opinions;   ///< the oldest first
	std::map<CI2PAddress, uint64_t> m_gifts; ///< bytes
	std::set<CI2PAddress> m_givers;          ///< who have given enough
	std::vector<uint16_t> m_partCounts;
	unsigned m_availableParts = 0;
	std::optional<std::chrono::milliseconds> m_lastAnswer;
};
