#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <list>
#include <set>
#include <vector>

#include "daemon/transfers/peers/ClientRef.h"
#include "data/MD4Hash.h"

class CI2PAddress;
class CTransfers;

/// Who waits for our files, and who gets them now.
class CUploadQueue {
public:
	explicit CUploadQueue(CTransfers& transfers) : m_transfers(transfers) {}

	/// Every tick.
	void Process(std::chrono::milliseconds now);

	/// He asks for his upload file: he gets a slot, a place in the queue, or nothing.
	void AddClientToQueue(CUpDownClient& client);
	/// Ranks those who wait. The friend slot may have moved.
	void AddUpNextClient();
	/// Ends his slot. False when he had none.
	bool RemoveFromUploadQueue(CUpDownClient& client);
	/// False when he didn't wait.
	bool RemoveFromWaitingQueue(CUpDownClient& client);
	[[nodiscard]] bool HasUploadSlot(const CUpDownClient& client) const;
	[[nodiscard]] bool IsOnUploadQueue(const CUpDownClient& client) const;
	/// Who takes datagrams there and waits, or null.
	[[nodiscard]] CUpDownClient* GetWaitingClientByDest(const CI2PAddress& udpDest) const;
	[[nodiscard]] std::size_t GetWaitingCount() const { return m_waitinglist.size(); }

	/// Nobody gets the file until ResumeUpload: it is being moved, or goes away.
	void SuspendUpload(const CMD4Hash& file);
	void ResumeUpload(const CMD4Hash& file);
	[[nodiscard]] bool IsSuspended(const CMD4Hash& file) const { return m_suspendedlist.contains(file); }

private:
	CTransfers& m_transfers;
	std::list<CClientRef> m_waitinglist;
	std::vector<CClientRef> m_uploadinglist;
	std::set<CMD4Hash> m_suspendedlist;
};
