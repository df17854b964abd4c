#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "data/BitVector.h"
#include "data/TransferStates.h"

class CKnownFile;
class CUpDownClient;
class UploadSession;

/// A place among those who wait. The upload queue keeps it.
struct QueuePlace {
	uint32_t score = 0;      ///< as it was at the last ranking
	uint16_t rank = 0;       ///< 1 for the first; 0 for somebody who doesn't wait
	bool wasSkipped = false; ///< he could not be reached when it was his turn
	bool isAway = false;     ///< he was called for his slot in vain, and gets it when he comes himself
};

/// A peer who wants a file from us: which one, how long he has waited for it, and what he gets of it.
class UploadSide {
public:
	explicit UploadSide(CUpDownClient& client);
	~UploadSide();
	UploadSide(const UploadSide&) = delete;
	UploadSide& operator=(const UploadSide&) = delete;

	// --- What his connection tells
	/// A slot that waited for it begins.
	void OnConnected();
	/// He has come over another connection, and knows nothing of the slot that he had.
	void OnReconnected();
	/// The same when he has gone. Who could not be called for his slot waits on.
	void OnDisconnected();
	/// He leaves both lists of the upload queue, and his file.
	void OnDeleted();

	[[nodiscard]] UploadState GetUploadState() const;
	/// Null unless he wants a file from us.
	[[nodiscard]] CKnownFile* GetUploadFile() const { return m_uploadFile; }
	void SetUploadFileID(CKnownFile* file);
	/// What he has of it; without bits when he never told.
	[[nodiscard]] const BitVector& GetUpPartStatus() const { return m_upPartStatus; }
	/// How many complete copies he knows of.
	[[nodiscard]] uint16_t GetUpCompleteSourcesCount() const { return m_upCompleteSourcesCount; }

	// --- His requests
	/// He has asked for a file that the present look through the shared directories may yet find. If he heard
	/// that we don't have it, he would shun us for long.
	std::optional<FileRequest> earlyRequest;
	void SetLastUpRequest();
	/// When he last asked for a file, or whether he still waits.
	[[nodiscard]] std::chrono::milliseconds GetLastUpRequest() const { return m_lastUpRequest; }
	/// Since when he waits for a file.
	[[nodiscard]] std::chrono::milliseconds GetWaitStart() const { return m_waitStart; }
	void SetWaitStart(std::chrono::milliseconds time) { m_waitStart = time; }
	/// Takes what he tells of his own copy of his upload file.
	void ProcessExtendedInfo(const OwnCopy& copy);
	/// He loses his slot when he can't have them.
	void AddReqBlocks(const BlockRequest& request);
	/// Whether he may ask for other sources now. Counts the question when he may.
	/// @param isRare the file has few sources, and so it changes more often who they are
	bool TakeSourceRequest(std::chrono::milliseconds now, bool isRare);
	/// He doesn't know our opinion of the file yet, or an old one.
	[[nodiscard]] bool OwesComment(const CKnownFile& file) const;
	/// Our opinion of the file, unless he knows it.
	void SendCommentInfo(const CKnownFile& file);
	void SetCommentDirty() { m_commentDirty = true; }
	/// We have another opinion of his upload file, or none any more. He hears of it now, or when he asks
	/// next.
	void OnCommentChanged();

	// --- What the upload queue calls
	QueuePlace place;
	/// For somebody who may have a slot: bans don't count here.
	[[nodiscard]] uint32_t CalculateScore() const;
	void StartSession();
	void EndSession();
	/// Null unless he has a slot.
	[[nodiscard]] UploadSession* GetSession() const { return m_session.get(); }
	void SendRankingInfo();

	// --- Bans
	/// He gets no slot and no connection for a while.
	void Ban();
	/// Never while we download from him.
	[[nodiscard]] bool IsBanned() const;

	[[nodiscard]] uint64_t GetTransferredUp() const;  ///< bytes, headers included
	[[nodiscard]] uint32_t GetUploadDatarate() const; ///< bytes per second
	[[nodiscard]] float GetAverageUploadRate() const; ///< kB/s, over all his slots
	[[nodiscard]] uint16_t GetUploadQueueRank() const { return place.rank; }

private:
	CUpDownClient& m_client;
	CKnownFile* m_uploadFile = nullptr;
	BitVector m_upPartStatus;
	uint16_t m_upCompleteSourcesCount = 0; ///< that he knows
	std::unique_ptr<UploadSession> m_session;
	// In slots that have ended.
	uint64_t m_transferredUp = 0;
	std::chrono::milliseconds m_uploadTime{0};
	std::chrono::milliseconds m_waitStart{0};
	std::chrono::milliseconds m_lastUpRequest{0};
	std::optional<std::chrono::milliseconds> m_lastSourceRequest;
	bool m_commentDirty = false;
	bool m_knowsComment = false; ///< he was told one that isn't empty
};
