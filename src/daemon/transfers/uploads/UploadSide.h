#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "daemon/transfers/messages/BlockMessages.h"
#include "data/BitVector.h"

class CKnownFile;
class CUpDownClient;
struct OwnCopy;

/// What a peer gets from us. Shown by these numbers.
enum UploadState : uint8_t {
	US_UPLOADING = 0,     ///< he has a slot
	US_ONUPLOADQUEUE = 1, ///< he waits for one
	US_CONNECTING = 3,    ///< he has one, but no connection yet
	US_BANNED = 6,
	US_NONE = 8,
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
	/// He loses his slot, but not his place among those who wait.
	void OnDisconnected();
	/// He leaves both lists of the upload queue, and his file.
	void OnDeleted();

	[[nodiscard]] UploadState GetUploadState() const { return m_uploadState; }
	void SetUploadState(UploadState state);
	/// Null unless he wants a file from us.
	[[nodiscard]] CKnownFile* GetUploadFile() const { return m_uploadFile; }
	void SetUploadFileID(CKnownFile* file);
	/// What he has of it; without bits when he never told.
	[[nodiscard]] const BitVector& GetUpPartStatus() const { return m_upPartStatus; }

	// --- His requests
	void SetLastUpRequest();
	/// When he began to wait.
	[[nodiscard]] std::chrono::milliseconds GetWaitStartTime() const;
	/// He begins to wait, unless he does already.
	void SetWaitStartTime();
	void ClearWaitStartTime();
	/// Takes what he tells of his own copy of his upload file.
	void ProcessExtendedInfo(const OwnCopy& copy);
	/// Queues a block for him. One that he can't have is dropped.
	void AddReqBlock(const CMD4Hash& file, const ByteRange& block);
	/// Whether he may ask for other sources now. Counts the question when he may.
	/// @param isRare the file has few sources, and so it changes more often who they are
	bool TakeSourceRequest(std::chrono::milliseconds now, bool isRare);
	/// Our opinion of the file, unless he knows it.
	void SendCommentInfo(const CKnownFile& file);
	void SetCommentDirty() { m_commentDirty = true; }

	// --- What the upload queue calls
	[[nodiscard]] uint32_t CalculateScore() const;
	/// Gives the socket more file data. Returns how many bytes it has sent since the last call.
	uint32_t SendBlockData();
	void SendRankingInfo();
	void ClearUploadBlockRequests();

	// --- Bans
	/// He gets no slot and no connection for a while.
	void Ban();
	void UnBan();
	/// Never while we download from him.
	[[nodiscard]] bool IsBanned() const;

	[[nodiscard]] uint64_t GetTransferredUp() const;
	[[nodiscard]] uint32_t GetUploadDatarate() const; ///< bytes per second
	[[nodiscard]] uint16_t GetUploadQueueRank() const;

private:
	CUpDownClient& m_client;
	CKnownFile* m_uploadFile = nullptr;
	UploadState m_uploadState = US_NONE;
	BitVector m_upPartStatus;
	std::optional<std::chrono::milliseconds> m_lastSourceRequest;
	bool m_commentDirty = false;
};
