#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "daemon/files/CorruptionBlackBox.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/PartData.h"
#include "daemon/files/RequestedBlocks.h"
#include "daemon/transfers/downloads/DeadSourceList.h"
#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/messages/PartStatus.h"
#include "daemon/transfers/peers/ClientRef.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/TransferStates.h"
#include "libs/common/Watched.h"

class CThreadTask;
class CTransfers;
struct HashedFile;
struct HashedPart;
struct SourceQuestion;

/// One download. The queue owns it until it is complete, the known files from then on. Main thread only.
class CPartFile : public CKnownFile {
public:
	explicit CPartFile(CTransfers& transfers);
	~CPartFile() override;

	/// Makes the files of a new download, whose hash, name and size are set. False when the disk refuses:
	/// nothing is left of it then.
	[[nodiscard]] bool CreatePartFile();
	/// Goes on with a download of an earlier run. False when it can't be used; its files stay.
	[[nodiscard]] bool LoadPartFile(const CPath& metFile);
	/// Has what must survive stored, soon and in the background.
	void SavePartFile() { m_isSaveDue = true; }
	/// The end of the program: what has come in goes to the disk, and the rest to the saver.
	void Finish();

	[[nodiscard]] bool IsPartFile() const override { return m_storedStatus != PartFileStatus::Complete; }
	/// @param storedOnly as if it weren't paused
	[[nodiscard]] PartFileStatus GetStatus(bool storedOnly = false) const;
	[[nodiscard]] bool IsPaused() const { return m_isPaused; }
	[[nodiscard]] bool IsStopped() const { return m_isStopped; }
	/// It takes file data now.
	[[nodiscard]] bool IsReadyForData() const;

	// --- What the user wants
	/// @param outOfSpace it goes on by itself when there is room again
	void PauseFile(bool outOfSpace = false);
	/// Also lets all sources go.
	void StopFile();
	/// False when the disk is still full.
	bool ResumeFile();
	/// Removes the download and its data; of a complete one only its place in the list. Waits for tasks that
	/// are at work on the file. The object may be gone afterwards.
	void Delete();
	[[nodiscard]] bool IsDeletePending() const { return m_isDeletePending; }

	[[nodiscard]] uint8_t GetCategory() const { return m_category; }
	void SetCategory(uint8_t category);
	/// Categories with higher numbers have moved down.
	void OnCategoryRemoved(uint8_t category);
	[[nodiscard]] FilePriority GetDownPriority() const { return m_downPriority; }
	[[nodiscard]] bool IsAutoDownPriority() const { return m_isAutoDownPriority; }
	/// @param priority low, normal or high; or automatic
	void SetDownPriority(FilePriority priority);
	/// All sources of other files that have this one, too, come to it.
	void SetAutoSwapA4AF(bool on) { m_isAutoSwapA4AF = on; }
	[[nodiscard]] bool IsAutoSwapA4AF() const { return m_isAutoSwapA4AF; }
	void SetFileName(const CPath& name) override;

	// --- Its periodic work
	/// Every tick: hands data to the disk and the hashers, and stores what has changed.
	void ProcessData(std::chrono::milliseconds now);
	/// Every tick while it is Ready or Empty. Returns the rate in bytes per second.
	/// @param rateFactor percent of its present rate that it may use; 0 for no limit
	/// @param isFullPass also time to ask sources that don't send anything
	uint32_t Process(uint32_t rateFactor, std::chrono::milliseconds now, bool isFullPass);
	/// Every tick otherwise: it loses its sources after an hour.
	void PurgeInactiveSources(std::chrono::milliseconds now);
	/// We are connected to a server or to Kad, or to none of them.
	void SetActive(bool isConnected);

	// --- What it has
	/// What a remote control calls the download.
	[[nodiscard]] const CPath& GetPartMetPath() const { return m_metFile; }
	[[nodiscard]] const CPartData& GetData() const { return m_data; }
	[[nodiscard]] uint64_t GetCompletedSize() const;
	/// It is there, and its hash was right.
	[[nodiscard]] bool HasProvedPart(unsigned part) const;
	/// As peers want to hear it: the parts that are proved.
	[[nodiscard]] PartStatus GetPartStatus() const;
	/// Its hash was wrong, and it is being fetched again.
	[[nodiscard]] bool IsPartCorrupt(unsigned part) const { return m_corruptParts.contains(part); }
	/// For an upload. False when some of the range is missing or not proved.
	[[nodiscard]] bool ReadData(uint64_t start, std::span<uint8_t> bytes);
	/// Takes the hashes of all parts. False when they don't belong to the file.
	bool TakeHashSet(std::vector<CMD4Hash> hashes);

	// --- Numbers for the user
	/// kB/s; 0 unless it takes data.
	[[nodiscard]] double GetRate() const { return IsReadyForData() ? m_rate : 0; }
	[[nodiscard]] uint64_t GetTransferred() const { return m_transferred; }
	[[nodiscard]] uint64_t GetLostDueToCorruption() const { return m_lostToCorruption; }
	[[nodiscard]] uint64_t GetGainDueToCompression() const { return m_savedByCompression; }
	[[nodiscard]] unsigned GetPartsRescuedByICH() const { return m_partsRescued; }
	[[nodiscard]] uint32_t GetActiveDownloadTime() const; ///< seconds
	[[nodiscard]] uint32_t GetLastSeenComplete() const { return m_lastSeenComplete; }
	[[nodiscard]] unsigned GetAvailablePartCount() const { return m_partsAvailable; }
	/// How many sources have each part. Empty before the first one told.
	[[nodiscard]] const std::vector<uint16_t>& GetPartSourceCounts() const { return m_partSourceCounts; }
	/// What sources were asked for and have not sent yet.
	[[nodiscard]] const CRequestedBlocks& GetRequestedBlocks() const { return m_requestedBlocks; }

	// --- Its sources
	[[nodiscard]] const std::set<CClientRef>& GetSources() const { return *m_SrcList; }
	[[nodiscard]] std::size_t GetSourceCount() const { return m_SrcList->size(); }
	/// Those who are asked for another file just now.
	[[nodiscard]] const std::set<CClientRef>& GetA4AFSources() const { return *m_A4AFSrcList; }
	/// Another number when a source of either kind has come or gone, or tells something else of the file.
	[[nodiscard]] uint32_t CountSourceChanges() const
	{
		return m_SrcList.CountChanges() + m_A4AFSrcList.CountChanges() + m_sourceNews;
	}
	void OnSourceNews() { ++m_sourceNews; }
	[[nodiscard]] std::size_t GetTransferringSourceCount() const { return m_sendingSources.size(); }
	/// Those who send, or have us in their queue.
	[[nodiscard]] std::size_t GetCurrentSourceCount() const { return m_SrcList->size() - m_idleSources; }
	[[nodiscard]] std::size_t GetIdleSourceCount() const { return m_idleSources; }
	/// False when he is one already.
	bool AddSource(CUpDownClient& source);
	bool RemoveFromSourceSet(CUpDownClient& source);
	/// The answer to a peer who asks for other sources, or nothing.
	[[nodiscard]] std::optional<CPacket> CreateSrcInfoPacket(
	    const CUpDownClient& forClient, const SourceQuestion& question) const;
	void StampSourceAnswerTime();
	void AddDeadSource(const CUpDownClient& source);
	[[nodiscard]] bool IsDeadSource(const CUpDownClient& source) const;
	/// A source has told its opinion, or has gone.
	void UpdateFileRatingCommentAvail();
	void LoadSourceSeeds();
	void SaveSourceSeeds() const;

	// --- What a source does by itself
	/// He is at another point of the conversation.
	/// @param before nothing for a new source
	/// @param now nothing for one who has gone
	void OnSourceStateChanged(
	    CUpDownClient& source, std::optional<DownloadState> before, std::optional<DownloadState> now);
	/// Counts the parts that a source has, or takes them away again.
	void UpdateSourcePartCounts(const PartStatus& parts, bool add);
	/// The hashes of the parts are unknown, and nobody is being asked for them.
	[[nodiscard]] bool IsHashSetNeeded() const { return m_isHashSetNeeded; }
	void SetHashSetNeeded(bool isNeeded) { m_isHashSetNeeded = isNeeded; }
	/// Sources who have the file, as far as we know.
	[[nodiscard]] std::size_t GetValidSourcesCount() const { return m_validSources; }
	/// When a source last named others; nothing when none did.
	[[nodiscard]] std::optional<std::chrono::milliseconds> GetLastSourceAnswer() const;
	/// One was asked: others aren't, unless his answer stays out.
	void BackdateSourceAnswerTime();
	/// Somebody else who sends data, at less than half of the speed; or null.
	/// @param speed in bytes per second
	[[nodiscard]] CUpDownClient* FindSlowerSource(uint32_t speed, const CUpDownClient& asker) const;

	// --- Sources that are asked for another file just now
	void AddA4AFSource(CUpDownClient& source);
	void RemoveA4AFSource(CUpDownClient& source);

	// --- Blocks
	/// Blocks that nobody else was asked for. They are the client's until he gives them back.
	[[nodiscard]] std::vector<ByteRange> GetNextRequestedBlock(const CUpDownClient& client, unsigned count);
	void RemoveRequestedBlock(const ByteRange& block);
	/// Returns how many of the bytes were of use.
	/// @param travelled how many bytes it took to send them; nothing when they were not compressed
	uint32_t BufferReceivedData(uint64_t start, std::span<const uint8_t> bytes, const CUpDownClient& sender,
	    std::optional<uint32_t> travelled = {});
	/// The hash tree can now tell which blocks of a corrupt part are good.
	void AICHRecoveryDataAvailable(uint16_t part);
	/// Somebody whom we asked for the hash tree didn't help: asks another one.
	void RequestAICHRecovery(uint16_t part);

private:
	// Its state.
	void SetStatus(PartFileStatus status) { m_storedStatus = status; }
	/// All of it is right, and it is on its way to the complete files, or there.
	[[nodiscard]] bool IsMoving() const;
	/// The disk has refused something.
	void Fail();
	void CancelTransfers();
	void RemoveAllSources();
	void TryAgain();
	void UpdateAutoDownPriority();

	// Work in the background. The download is not deleted before its tasks have ended.
	/// For the result of a task: the function isn't called when the download is gone.
	template <typename Function>
	[[nodiscard]] auto OnTaskEnd(Function function)
	{
		return [this, life = std::weak_ptr(m_life), function](const auto& result) {
			if (!life.expired()) {
				function(result);
				TaskEnded();
			}
		};
	}
	[[nodiscard]] bool StartTask(std::unique_ptr<CThreadTask> task);
	void TaskEnded();

	// Its sources.
	void ProcessSource(
	    CUpDownClient& source, uint32_t rateFactor, std::chrono::milliseconds now, bool hasMoreToAsk);
	void ProcessSourceWithoutParts(CUpDownClient& source, std::chrono::milliseconds now, bool hasMoreToAsk);
	[[nodiscard]] bool MayDropSource(std::chrono::milliseconds pause, std::chrono::milliseconds now) const;
	void ShareSilentBlocks();
	[[nodiscard]] bool MayAsk(const CUpDownClient& source) const;
	[[nodiscard]] CompleteCopies EstimateCopies(std::vector<uint16_t> reported) const override;
	void SwapToThisFile();
	void SearchKad(std::chrono::milliseconds now);
	[[nodiscard]] std::optional<unsigned> ChoosePart(const PartStatus& offered) const;

	// Its files.
	void UseMetFile(const CPath& metFile);
	void Allocate();
	void OnAllocated(int error);
	void TakeParts(const std::vector<uint16_t>& corruptParts);
	void StoreNow(std::chrono::milliseconds now);
	void Flush(std::chrono::milliseconds now);

	// Hashes.
	[[nodiscard]] bool HasHashSet() const { return m_hashlist.size() == GetED2KPartHashCount(); }
	[[nodiscard]] ByteRange RangeOf(unsigned part) const { return m_data.GetGaps().RangeOf(part); }
	void CheckNextPart();
	[[nodiscard]] std::optional<unsigned> FindPartToCheck();
	void OnPartHashed(unsigned part, uint32_t revision, const std::optional<HashedPart>& result);
	void OnGoodPart(unsigned part, const std::vector<CAICHHash>& blocks);
	void OnCorruptPart(unsigned part, const std::vector<CAICHHash>& blocks);
	void BecomeReady();
	void HashAll();
	void OnRehashFinished(const std::optional<HashedFile>& result);
	[[nodiscard]] bool ApplyHashes(const HashedFile& result);
	void AdoptHashes(const HashedFile& result);

	// Corrupt parts.
	void RecoverBlocks(uint16_t part, const HashedPart& actual);
	void EndWait(unsigned part);
	void PunishSenders(const std::vector<CCorruptionBlackBox::Suspect>& suspects);
	[[nodiscard]] bool RejectRecoveredPart(unsigned part);

	// The end of the download.
	[[nodiscard]] bool IsDone() const;
	void CompleteFile(bool isHashed);
	void StartCompletionTask();
	void OnCompletionFinished(const CPath& newPath);

	CTransfers& m_transfers;
	CPath m_metFile;
	CPartData m_data;
	CRequestedBlocks m_requestedBlocks;
	CCorruptionBlackBox m_blackBox;

	PartFileStatus m_storedStatus = PartFileStatus::Empty;
	bool m_isPaused = false;
	bool m_isStopped = false;
	bool m_isOutOfSpace = false; ///< the disk is full
	bool m_isDeletePending = false;
	bool m_isSaveDue = false;
	std::chrono::milliseconds m_lastSave{0};
	unsigned m_runningTasks = 0;
	unsigned m_failures = 0;                ///< errors since the disk last worked
	std::chrono::milliseconds m_nextTry{0}; ///< after an error
	unsigned m_failedReads = 0;             ///< of parts, which may be right all the same
	std::chrono::milliseconds m_nextPartCheck{0};
	const std::shared_ptr<bool> m_life = std::make_shared<bool>(); ///< for results that come too late

	uint8_t m_category = 0;
	FilePriority m_downPriority;
	bool m_isAutoDownPriority;
	bool m_isAutoSwapA4AF = false;

	/// On the disk, but not proved.
	std::set<unsigned> m_uncheckedParts;
	/// Whose hash was wrong, and which are being fetched again, each from one source at a time: with blocks
	/// of all of them, somebody who sends wrong ones would spoil it for ever.
	std::set<unsigned> m_corruptParts;
	std::map<unsigned, unsigned> m_wrongTimes; ///< how often the hash of a part was wrong
	/// Corrupt ones that may be good before they are whole: only some of the bytes were wrong.
	std::set<unsigned> m_rescueCandidates;
	/// Corrupt ones of which nobody is asked for a block until that time: most may prove good before.
	std::map<unsigned, std::chrono::milliseconds> m_waitingParts;
	/// Corrupt ones whose blocks can be told apart.
	std::set<unsigned> m_recoverableParts;
	/// Complete ones whose blocks are right.
	std::set<unsigned> m_recoveredParts;
	std::chrono::milliseconds m_lastRescue{0};
	bool m_isCheckingPart = false;
	bool m_isRehashDue = false; ///< nobody knows what is on the disk
	bool m_isHashed = false;    ///< all of it, and it was right
	bool m_isHashSetNeeded = false;

	CWatched<std::set<CClientRef>> m_SrcList;
	CWatched<std::set<CClientRef>> m_A4AFSrcList;
	uint32_t m_sourceNews = 0;
	std::set<CClientRef> m_sendingSources;
	std::map<uint32_t, unsigned> m_currentParts; ///< from which a source sends, by his remote-control id
	bool m_hasMoreToAsk = false; ///< something is free again, maybe for those who had nothing to send
	std::size_t m_idleSources = 0;
	std::size_t m_validSources = 0;
	std::vector<uint16_t> m_partSourceCounts;
	unsigned m_partsAvailable = 0;
	CDeadSourceList m_deadSourceList{CDeadSourceList::FILE_TIME};
	std::optional<std::chrono::milliseconds> m_lastSourceAnswer;
	std::optional<std::chrono::milliseconds> m_lastSourceDrop;
	std::optional<std::chrono::milliseconds> m_lastA4AFSwap;

	double m_rate = 0;
	uint64_t m_transferred = 0;
	uint64_t m_lostToCorruption = 0;
	uint64_t m_savedByCompression = 0;
	unsigned m_partsRescued = 0;
	uint32_t m_activeSeconds = 0;
	std::optional<std::chrono::milliseconds> m_activeSince;
	std::chrono::milliseconds m_inactiveSince{0};
	uint32_t m_lastSeenComplete = 0;
};
