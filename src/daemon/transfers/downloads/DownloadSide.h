#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>

#include <wx/string.h>

#include "daemon/transfers/messages/FileAnswer.h"
#include "data/AICHHash.h"
#include "data/BitVector.h"
#include "data/DataToText.h"

class CPartFile;
class CUpDownClient;

/// A peer as a source: which download we want from him, what he has of it, and where we stand in his queue.
class DownloadSide {
public:
	explicit DownloadSide(CUpDownClient& client);
	~DownloadSide();
	DownloadSide(const DownloadSide&) = delete;
	DownloadSide& operator=(const DownloadSide&) = delete;

	// --- What his connection tells
	/// He can be asked now: sends what waited for it.
	void OnConnected();
	/// Gives back his blocks; who never answered is remembered as dead.
	void OnDisconnected();
	/// He leaves every download.
	void OnDeleted();

	// --- Which file, and how far we are
	/// Null unless he is a source of a download.
	[[nodiscard]] CPartFile* GetRequestFile() const { return m_reqfile; }
	void SetRequestFile(CPartFile* file);
	[[nodiscard]] DownloadState GetDownloadState() const { return m_downloadState; }
	void SetDownloadState(DownloadState state);

	// --- What a download calls
	/// Asks him for the file, over a new connection if need be. False when he was deleted.
	bool AskForDownload();
	void UDPReaskForDownload();
	void SendBlockRequests();
	void SendAICHRequest(CPartFile& file, uint16_t part);
	/// In kB/s, and the share of it, in percent, that he may use until the next tick; 0 lifts the limit.
	float SetDownloadLimit(uint32_t share);
	[[nodiscard]] float GetKBpsDown() const;
	/// Nothing when he wasn't asked for this file yet.
	[[nodiscard]] std::optional<std::chrono::milliseconds> GetLastAskedTime() const { return m_lastAsked; }

	// --- Other downloads that he is a source of
	bool AddRequestForAnotherFile(CPartFile& file);
	bool RemoveRequestForAnotherFile(CPartFile& file);
	void ClearOtherRequestedFiles();
	struct SwapOptions {
		bool ignoreNoNeeded = false;
		bool ignoreSuspension = false;
		bool removeCompletely = false;
	};
	/// True when he is a source of another file now.
	/// @param target the file that it must be; null for the best one
	bool SwapToAnotherFile(const SwapOptions& options, CPartFile* target = nullptr);

	// --- What he answers. All throw when it isn't about the file that we want from him.
	void ProcessFileInfo(const CMD4Hash& file, const wxString& name);
	/// @param isFromDatagram he was asked without a connection
	void ProcessFileStatus(const CMD4Hash& file, const PartStatus& status, bool isFromDatagram = false);
	void ProcessAICHFileHash(const CMD4Hash& file, const CAICHHash& hash);
	/// We keep waiting in his queue.
	/// @param rank 0 when the queue is full
	void ProcessReaskAck(uint16_t rank, bool isQueueFull);
	/// He doesn't have the file any more.
	void UDPReaskFNF();
	/// He has named other sources.
	void StampSourceAnswer();

	/// Tells him, once, that we don't want any more.
	void CancelTransfer(DownloadState next);
	/// The master hash of the file's hash tree, as he has announced it.
	[[nodiscard]] const std::optional<CAICHHash>& GetAICHHash() const { return m_aichHash; }

	// --- What he has told of the file
	[[nodiscard]] const BitVector& GetPartStatus() const { return m_partStatus; }
	[[nodiscard]] bool IsCompleteSource() const;
	[[nodiscard]] const wxString& GetClientFilename() const { return m_clientFilename; }
	[[nodiscard]] const FileOpinion& GetOpinion() const { return m_opinion; }
	void SetOpinion(FileOpinion opinion);
	[[nodiscard]] uint16_t GetRemoteQueueRank() const;
	void SetRemoteQueueRank(uint16_t rank);
	[[nodiscard]] bool IsRemoteQueueFull() const;

	[[nodiscard]] uint64_t GetTransferredDown() const;

private:
	CUpDownClient& m_client;
	CPartFile* m_reqfile = nullptr;
	DownloadState m_downloadState = DS_NONE;
	BitVector m_partStatus;
	wxString m_clientFilename;
	FileOpinion m_opinion;
	std::optional<CAICHHash> m_aichHash;
	std::optional<std::chrono::milliseconds> m_lastAsked;
};
