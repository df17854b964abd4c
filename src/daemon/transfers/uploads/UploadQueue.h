#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <vector>

#include "daemon/transfers/peers/ClientRef.h"
#include "data/MD4Hash.h"

class wxString;
class CI2PAddress;
class CTransfers;

/// Who waits for our files, and who gets them now. Main thread only.
class CUploadQueue {
public:
	explicit CUploadQueue(CTransfers& transfers) : m_transfers(transfers) {}

	/// Every tick.
	void Process(std::chrono::milliseconds now);

	/// He asks for his upload file: he gets a slot, a place in the queue, or nothing.
	void AddClientToQueue(CUpDownClient& client);
	/// Ranks those who wait. The friend slot may have moved.
	void AddUpNextClient();
	/// The connection to somebody stands: his slot may have waited for it.
	void OnConnected(CUpDownClient& client);
	/// He could not be called for his slot. He waits on, and isn't called again before he has shown up.
	void OnVainCall(CUpDownClient& client);
	/// Ends his slot. False when he had none.
	bool RemoveFromUploadQueue(CUpDownClient& client);
	/// The same, and tells him: else he would wait for data.
	bool TakeSlotAway(CUpDownClient& client);
	/// The same, and he waits again, behind those who have waited for longer.
	void WaitAnew(CUpDownClient& client);
	/// False when he didn't wait.
	bool RemoveFromWaitingQueue(CUpDownClient& client);
	/// Both are the same peer: if the first one waits, the second one does so from now on.
	void MovePlace(CUpDownClient& from, CUpDownClient& to);
	[[nodiscard]] bool HasUploadSlot(const CUpDownClient& client) const;
	[[nodiscard]] bool IsOnUploadQueue(const CUpDownClient& client) const;
	/// Those who wait and say that they take datagrams there.
	[[nodiscard]] std::vector<CClientRef> GetWaitingClientsByDest(const CI2PAddress& udpDest) const;
	/// By their rank.
	[[nodiscard]] const std::vector<CClientRef>& GetWaitingList() const { return m_waitinglist; }
	[[nodiscard]] std::size_t GetWaitingCount() const { return m_waitinglist.size(); }
	/// Who has a slot, the first one first.
	[[nodiscard]] const std::vector<CClientRef>& GetUploadingList() const { return m_uploadinglist; }
	/// How many may have one.
	[[nodiscard]] std::size_t GetMaxSlots() const;

	/// Nobody gets the file until ResumeUpload: it is being moved. Who has a slot for it waits again.
	void SuspendUpload(const CMD4Hash& file);
	void ResumeUpload(const CMD4Hash& file);
	[[nodiscard]] bool IsSuspended(const CMD4Hash& file) const { return m_suspendedlist.contains(file); }

private:
	void AnswerWaitingClient(CUpDownClient& client);
	[[nodiscard]] bool IsFull() const;
	void GivePlace(CUpDownClient& client);
	[[nodiscard]] bool IsTimeForNextSlot() const;
	void AddToWaitingList(CUpDownClient& client);
	[[nodiscard]] uint32_t CalculateScore(const CUpDownClient& client) const;
	void PurgeWaitingList();
	void NumberWaitingList(std::size_t first = 0);
	/// Whoever is first and may have a slot. He doesn't wait any more. Not linked when there is nobody.
	[[nodiscard]] CClientRef TakeNextClient();
	/// The same, for somebody who gets a slot although all are taken.
	[[nodiscard]] CClientRef TakeFavouredClient();
	[[nodiscard]] bool MayHaveSlot(const CUpDownClient& client) const;
	[[nodiscard]] std::size_t CountUsedSlots() const;
	[[nodiscard]] bool MayHaveMore(const CUpDownClient& client) const;
	[[nodiscard]] bool HasHadEnough(const CUpDownClient& client, std::chrono::milliseconds now) const;
	void StartUpload(CUpDownClient& client);
	void SendAccept(CUpDownClient& client);
	void FeedSlots(std::chrono::milliseconds now, bool isSlotWanted);

	CTransfers& m_transfers;
	std::vector<CClientRef> m_waitinglist;
	std::vector<CClientRef> m_uploadinglist;
	std::set<CMD4Hash> m_suspendedlist;
	std::optional<std::chrono::milliseconds> m_lastStartUpload;
	std::chrono::milliseconds m_lastRanking{0};
	bool m_allowLowIdSlot = true; ///< one more than there are, for somebody who was passed over
};
