#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include <wx/string.h>

#include "daemon/transfers/downloads/BlockTransfer.h"
#include "daemon/transfers/messages/FileAnswer.h"
#include "data/AICHHash.h"
#include "data/BitVector.h"
#include "data/TransferStates.h"

class CPartFile;
class CUpDownClient;
struct FileRequest;
struct OwnCopy;
struct SourceOpinion;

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
	/// He has come over a new connection, and the old one is gone: what he owed us there is asked for again.
	void OnReconnected();
	/// Gives back his blocks; who never answers is remembered as dead.
	void OnDisconnected();
	/// He leaves every download.
	void OnDeleted();

	// --- Which file, and how far we are
	/// Null unless he is a source of a download.
	[[nodiscard]] CPartFile* GetRequestFile() const { return m_reqfile; }
	/// Forgets what he has told of the one before.
	void SetRequestFile(CPartFile* file);
	[[nodiscard]] DownloadState GetDownloadState() const { return m_downloadState; }
	void SetDownloadState(DownloadState state);
	/// The same for the user: who couldn't be reached, or has lost the file, is told from those who wait for
	/// a free connection.
	[[nodiscard]] DownloadState GetShownState() const;

	// --- What a download calls
	/// Asks him for the file, over a new connection if need be. False when he was deleted.
	bool AskForDownload();
	/// Asks by datagram whether we are still in his queue, when that is enough.
	void UDPReaskForDownload();
	/// We wait for the answer to that.
	[[nodiscard]] bool IsReaskPending() const { return m_aboutFile.isReaskPending; }
	void SendAICHRequest(CPartFile& file, uint16_t part);
	/// Every tick while he sends. Ends the transfer when nothing of use has come for too long.
	void WatchTransfer();
	[[nodiscard]] float GetKBpsDown() const;
	/// Nothing when he wasn't asked for this file yet.
	[[nodiscard]] std::optional<std::chrono::milliseconds> GetLastAskedTime() const
	{
		return m_aboutFile.lastAsked;
	}
	/// How long he is left alone before he is asked again over a connection.
	[[nodiscard]] std::chrono::seconds GetAskPause() const;

	/// All downloads that he is a source of.
	[[nodiscard]] std::vector<CPartFile*> GetWantedFiles() const;

	// --- Other downloads that he is a source of
	/// False when it is known already.
	bool AddRequestForAnotherFile(CPartFile& file);
	bool RemoveRequestForAnotherFile(CPartFile& file);
	/// They forget him, too.
	void ClearOtherRequestedFiles();
	struct SwapOptions {
		bool ignoreNoNeeded = false;
		bool ignoreSuspension = false;
		bool removeCompletely = false;     ///< he isn't a source of the present file any more
		const CPartFile* target = nullptr; ///< the file that it must be; null for the best one
	};
	/// True when he is a source of another file now. Never while he sends data.
	bool SwapToAnotherFile(const SwapOptions& options);

	// --- What he answers. It means nothing when we don't want that file from him any more.
	void ProcessFileInfo(const CMD4Hash& file, const wxString& name);
	/// @param isFromDatagram he was asked without a connection
	void ProcessFileStatus(const CMD4Hash& file, const PartStatus& status, bool isFromDatagram = false);
	void ProcessHashSet(const HashSet& hashes);
	void ProcessAICHFileHash(const CMD4Hash& file, const CAICHHash& hash);
	/// We keep waiting in his queue.
	/// @param rank 0 when the queue is full
	void ProcessReaskAck(uint16_t rank, bool isQueueFull);
	/// He doesn't have the file, keeps us waiting for ever, or sends nonsense: he isn't asked for it soon,
	/// but for another one that we want from him.
	void Leave(CPartFile& file);
	/// He says, at whatever moment, that he doesn't have it.
	void OnFileNotFound(CPartFile& file);
	/// He owes us an answer about the file. Routers don't tell when the other end of a stream has gone, so he
	/// is asked once more over a new one. False when that was of no use, when he can't be called, or when
	/// file data for him or the list of his files may hold up his answer.
	bool LeaveSilentStream();
	/// The user says that he has it by now: he is asked at once.
	void ForgetLosses(CPartFile& file);
	void OnOpinion(FileOpinion opinion);
	/// He has named other sources. False when we didn't ask.
	[[nodiscard]] bool TakeSourceAnswer();

	// --- Our slot
	/// He gives us one.
	void OnSlot();
	/// He takes it away.
	void OnSlotEnd();
	void OnFileData(const PlainData& data);
	void OnFileData(const PackedData& data);
	/// Tells him, once, that we don't want any more.
	void CancelTransfer(DownloadState next);
	/// The same for now: he is asked again as soon as the download runs.
	void SuspendTransfer();
	/// Others have nothing to do: they may be asked for the blocks, too, that this one won't have sent soon.
	void ShareSlowBlocks(const PartPatience& patience);
	/// Asks for the hashes of the parts when they are needed, else for a slot.
	void AskForSlot();
	/// Waits for a slot in his queue.
	void SendStartUploadRequest();

	// --- Recovery data
	/// The master hash of the file's hash tree, as he has announced it.
	[[nodiscard]] const std::optional<CAICHHash>& GetAICHHash() const { return m_aboutFile.aichHash; }
	/// He owes us some and won't send it: another one is asked.
	void OnAICHRequestFailed();

	// --- What he has told of the file
	/// Without bits until he has told.
	[[nodiscard]] const BitVector& GetPartStatus() const { return m_partStatus; }
	[[nodiscard]] bool IsCompleteSource() const { return m_aboutFile.isCompleteSource; }
	[[nodiscard]] const wxString& GetClientFilename() const { return m_aboutFile.name; }
	/// An empty one until he has told.
	[[nodiscard]] SourceOpinion GetOpinion() const;
	/// Our place in his queue; 0 for none.
	[[nodiscard]] uint16_t GetRemoteQueueRank() const { return m_remoteQueueRank; }
	[[nodiscard]] uint16_t GetOldRemoteQueueRank() const { return m_oldRemoteQueueRank; }
	void SetRemoteQueueRank(uint16_t rank);
	[[nodiscard]] bool IsRemoteQueueFull() const { return m_isRemoteQueueFull; }
	void SetRemoteQueueFull(bool isFull) { m_isRemoteQueueFull = isFull; }

	[[nodiscard]] uint64_t GetTransferredDown() const { return m_transfer.GetTransferred(); }
	[[nodiscard]] float GetAverageDownloadRate() const; ///< kB/s, over all our slots
	[[nodiscard]] const CBlockTransfer& GetTransfer() const { return m_transfer; }

private:
	/// Another download that he is a source of.
	struct OtherFile {
		CPartFile* file = nullptr;
		bool hasNeededParts = true;
		std::optional<std::chrono::milliseconds> leftAt; ///< when he was last swapped away from it
		unsigned losses = 0;                             ///< by then, as in FileState
	};

	/// What holds as long as one connection.
	struct Connection {
		bool isHashSetPending = false; ///< he owes us the hashes of the parts
		bool hasEarlySlot = false;     ///< it begins when he has answered our questions
		bool isCancelSent = false;     ///< since he last gave us a slot
	};
	/// What holds as long as we want the same file from him.
	struct FileState {
		bool isCompleteSource = false;
		wxString name;       ///< that he has given it
		FileOpinion opinion; ///< told once, before he gives anything
		std::optional<CAICHHash> aichHash;
		std::optional<std::chrono::milliseconds> lastAsked;
		bool isReaskPending = false; ///< a datagram of ours has no answer yet
		bool owesSources = false;
		unsigned losses = 0;       ///< he had it, and has said so often since that he doesn't
		bool isCalledAnew = false; ///< since he last told what he has
	};
	/// How long he is left alone after each of them.
	static constexpr std::array PAUSES_AFTER_LOSS{std::chrono::seconds(60), std::chrono::seconds(300),
	    std::chrono::seconds(300), std::chrono::seconds(600), std::chrono::seconds(1200)};

	[[nodiscard]] bool CountVainCall();
	void AskLater(std::chrono::milliseconds since);

	// Questions about the file.
	void SendFileRequest();
	void SendSeparateRequests(const FileRequest& request);
	[[nodiscard]] OwnCopy DescribeOwnCopy() const;
	[[nodiscard]] bool CanAskForSources() const;

	[[nodiscard]] bool AdmitData(const CMD4Hash& file);
	[[nodiscard]] bool IsAboutWantedFile(const CMD4Hash& file, const char* answer) const;
	void SetPartStatus(const BitVector& parts);
	[[nodiscard]] bool HasNeededParts() const;

	void OnOtherSize();
	void AskForOtherThan(const CPartFile& file);
	[[nodiscard]] bool CountLoss();
	[[nodiscard]] bool IsSuspended(const OtherFile& other) const;
	[[nodiscard]] bool MayHaveNeededParts(const OtherFile& other) const;
	[[nodiscard]] bool IsValidSwapTarget(const OtherFile& other, const SwapOptions& options) const;
	[[nodiscard]] CPartFile* FindSwapTarget(const SwapOptions& options) const;

	CUpDownClient& m_client;
	CPartFile* m_reqfile = nullptr;
	DownloadState m_downloadState = DS_NONE;
	std::map<uint32_t, OtherFile> m_otherFiles; ///< by their remote-control ids

	Connection m_connection;
	FileState m_aboutFile;
	BitVector m_partStatus;
	uint16_t m_remoteQueueRank = 0;
	uint16_t m_oldRemoteQueueRank = 0;
	bool m_isRemoteQueueFull = false;

	unsigned m_vainCalls = 0; ///< since there was a connection
	std::optional<std::chrono::milliseconds> m_lastAskedForSources;
	std::optional<std::chrono::milliseconds> m_lastSourceAnswer;
	CBlockTransfer m_transfer;
};
