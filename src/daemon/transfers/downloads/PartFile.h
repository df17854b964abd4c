#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <system_error>
#include <vector>

#include "app/LateResults.h"
#include "daemon/files/DownloadParts.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/PartData.h"
#include "daemon/transfers/downloads/BlockChoice.h"
#include "daemon/transfers/downloads/DownloadSources.h"
#include "daemon/transfers/downloads/RememberedSources.h"
#include "daemon/transfers/downloads/SourceRound.h"
#include "daemon/transfers/messages/PartStatus.h"
#include "daemon/transfers/peers/ClientRef.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/TransferStates.h"

class CClientCredits;
class CThreadTask;
class CTransfers;
struct FinishedFolders;
struct MovedFile;
struct NewPartFiles;
struct PartMet;
struct PartWritten;
struct StoredDownload;

/// One download. The queue owns it until it is complete, the known files from then on. Main thread only.
class CPartFile : public CKnownFile {
public:
	explicit CPartFile(CTransfers& transfers);
	~CPartFile() override;

	/// Begins a new download, whose hash, name and size are set. Its disk makes the files when it can.
	/// Returns why the next start wouldn't know of it; it must not begin then.
	[[nodiscard]] std::error_code Begin();
	/// Goes on with a download of an earlier run.
	void Load(const StoredDownload& stored);
	/// The same for one that has no files yet.
	void LoadWithoutFiles(const PartMet& met);
	/// It had files all the same: the last run has not heard of them, or their disk has just come back. False
	/// when it has others.
	[[nodiscard]] bool TakeStored(const StoredDownload& stored);
	/// Has what must survive stored, soon and in the background.
	void SavePartFile() { m_isSaveDue = true; }
	/// The same at the next tick: the user sees his change at once, and a kill may follow.
	void SaveUserChange();
	/// The end of the program. True when the download has nothing to tell its disk.
	[[nodiscard]] bool FinishWithoutDisk();
	/// Something would get lost without Finish.
	[[nodiscard]] bool HasUnsaved() const;
	/// What has come in goes to the disk, and the rest to the saver.
	/// @param turn given up while the disk works
	void Finish(std::unique_lock<std::mutex>& turn);
	/// Parts that aren't whole yet won't be in this run: their senders get their credits all the same.
	void BelieveSenders();

	[[nodiscard]] bool IsPartFile() const override { return m_work != Work::Nothing; }
	[[nodiscard]] PartFileStatus GetStatus() const;
	/// By the user, or because the disk is full.
	[[nodiscard]] bool IsPaused() const { return m_wish != Wish::Run; }
	/// It has no sources, and wants none.
	[[nodiscard]] bool IsStopped() const { return m_wish >= Wish::Stop; }
	/// The disk is full.
	[[nodiscard]] bool IsWaitingForSpace() const { return m_wish == Wish::WaitForSpace; }
	/// It collects what is missing.
	[[nodiscard]] bool IsRunning() const { return m_wish == Wish::Run && IsCollecting(); }
	/// The same, and it takes file data now: its disk keeps up.
	[[nodiscard]] bool IsReadyForData() const { return IsRunning() && !IsDiskBehind(); }
	/// Others can have some of it, also while it is paused.
	[[nodiscard]] bool IsShareable() const { return IsCollecting() && m_parts.HasProved(); }

	// --- What the user wants
	void PauseFile();
	/// Also lets all sources go.
	void StopFile();
	/// False while the disk is full. Without the user it goes on when there is room for all of it.
	bool ResumeFile();
	/// Removes the download and its data; of a complete one only its place in the list. Waits for the task
	/// that is at work on the file.
	void Delete();
	/// The user has the whole file already, from somewhere else. False when it is on its way there itself.
	bool EndAsShared();
	[[nodiscard]] bool IsDeletePending() const { return m_wish == Wish::Delete; }

	[[nodiscard]] uint8_t GetCategory() const { return m_category; }
	void SetCategory(uint8_t category);
	/// Categories with higher numbers have moved down.
	void OnCategoryRemoved(uint8_t category);
	[[nodiscard]] FilePriority GetDownPriority() const { return m_downPriority; }
	[[nodiscard]] bool IsAutoDownPriority() const { return m_isAutoDownPriority; }
	/// @param priority low, normal or high; or automatic
	void SetDownPriority(FilePriority priority);
	/// All sources of other files that have this one, too, come to it.
	void SetAutoSwapA4AF(bool on);
	[[nodiscard]] bool IsAutoSwapA4AF() const { return m_isAutoSwapA4AF; }
	void SetFileName(const CPath& name) override;

	// --- Its periodic work
	/// Every tick: begins what is next, and stores what has changed.
	void ProcessData(std::chrono::milliseconds now);
	/// Every tick while it takes data.
	/// @param isFullPass also time to ask sources that don't send anything
	void Process(std::chrono::milliseconds now, bool isFullPass);
	/// Every tick otherwise: sources turn to a download that runs, or are forgotten after an hour.
	/// @param isFullPass as for Process
	void ProcessInactive(std::chrono::milliseconds now, bool isFullPass);
	/// Stops it while its disk is full.
	/// @param room bytes that may still be written there; negative when too little is free already
	void OnFreeSpace(int64_t room);
	/// We are connected to a server or to Kad, or to none of them.
	void SetActive(bool isConnected);

	// --- What it has
	/// What a remote control calls the download. Not valid before its disk has made the files.
	[[nodiscard]] const CPath& GetPartMetPath() const { return m_metFile; }
	[[nodiscard]] const CPartData& GetData() const { return m_data; }
	[[nodiscard]] const CDownloadParts& GetParts() const { return m_parts; }
	[[nodiscard]] uint64_t GetCompletedSize() const;
	/// Takes the hashes of all parts. False when they don't belong to the file.
	bool TakeHashSet(std::vector<CMD4Hash> hashes);

	// --- Numbers for the user
	/// kB/s; 0 unless it takes data.
	[[nodiscard]] double GetRate() const { return IsReadyForData() ? m_rate : 0; }
	[[nodiscard]] uint64_t GetTransferred() const { return m_transferred; }
	[[nodiscard]] uint64_t GetGainDueToCompression() const { return m_savedByCompression; }
	[[nodiscard]] uint32_t GetActiveDownloadTime() const; ///< seconds
	[[nodiscard]] uint32_t GetLastSeenComplete() const { return m_lastSeenComplete; }
	/// What sources were asked for and have not sent yet.
	[[nodiscard]] const CRequestedBlocks& GetRequestedBlocks() const { return m_blocks.GetRequested(); }

	// --- Its sources
	[[nodiscard]] const CDownloadSources& Sources() const { return m_sources; }
	[[nodiscard]] CDownloadSources& Sources() { return m_sources; }
	[[nodiscard]] const std::set<CClientRef>& GetSources() const { return m_sources.GetAll(); }
	[[nodiscard]] std::size_t GetSourceCount() const { return m_sources.GetAll().size(); }
	/// Somebody sends, or has a part that we lack.
	[[nodiscard]] bool IsSupplied() const;
	/// False when he was none.
	bool RemoveSource(CUpDownClient& source);
	/// See CRememberedSources.
	void LoadSourceSeeds() { m_rememberedSources.Load(); }
	/// For the next start, before they go. Finish stores them.
	void RememberSources() { m_rememberedSources.Update(); }

	/// Counts the parts that a source has, or takes them away again.
	void UpdateSourcePartCounts(const PartStatus& parts, bool add);
	/// The hashes of the parts are unknown. One source is asked for them, and when he doesn't tell them, all
	/// are: he might see to it that he is asked again before the others.
	[[nodiscard]] bool IsHashSetNeeded() const
	{
		return !m_parts.HasHashSet() && m_hashSetAsked != Asked::One;
	}
	void OnHashSetAsked() { m_hashSetAsked = std::max(m_hashSetAsked, Asked::One); }
	void OnHashSetOwed() { m_hashSetAsked = Asked::All; }

	// --- Blocks
	/// Blocks that nobody else was asked for. They are the client's until he gives them back.
	[[nodiscard]] std::vector<ByteRange> ReserveBlocks(const CUpDownClient& client, unsigned count);
	/// See CBlockChoice::Release.
	void ReleaseBlock(const ByteRange& block, bool hasSent);
	/// See CBlockChoice::FindOverdue.
	[[nodiscard]] std::vector<ByteRange> FindOverdueBlocks(
	    const CUpDownClient& client, std::size_t count) const;
	/// Returns how many of the bytes were of use.
	/// @param travelled how many bytes it took to send them: fewer when they came compressed
	uint32_t BufferReceivedData(
	    uint64_t start, std::span<const uint8_t> bytes, const CUpDownClient& sender, uint32_t travelled);
	/// What he sends of the part is of no use: others are asked for it, if there are any.
	void Distrust(unsigned part, const CUpDownClient& sender, std::chrono::milliseconds now);
	/// The hash tree can now tell which blocks of a corrupt part are good.
	void AICHRecoveryDataAvailable(uint16_t part);
	/// Somebody whom we asked for the hash tree didn't help: asks another one.
	void RequestAICHRecovery(uint16_t part);

private:
	/// What a download does by itself, whatever the user wants.
	enum class Work {
		Create,          ///< its disk has yet to make its files
		Allocate,        ///< takes its room on the disk
		Rehash,          ///< somebody else may have written to the disk: all that is there is hashed
		Collect,         ///< takes data, and hashes each part that is whole
		HashAll,         ///< nothing is missing: the complete file is hashed once more, with its tree
		LookForObstacle, ///< it could not be moved: asks the disks whether it could be now
		Move,            ///< to the complete files
		Nothing,         ///< it is one of them
	};
	/// What the user wants, or the full disk forces on him. Each one is more than those before.
	enum class Wish { Run, WaitForSpace, Pause, Stop, Delete };
	/// Which sources have to tell the hashes of the parts.
	enum class Asked { Nobody, One, All };

	// Its state.
	[[nodiscard]] bool IsCollecting() const { return m_work == Work::Collect && !m_nextTry; }
	[[nodiscard]] bool IsDiskBehind() const;
	[[nodiscard]] bool IsMoving() const { return m_work >= Work::Move && !m_nextTry; }
	void Run();
	void Halt(Wish wish);
	void End();
	void Fail();
	void GoOn();
	void RemoveFiles();
	void CancelTransfers();
	void LendSources();
	void RemoveAllSources();
	void UpdateAutoDownPriority();

	// Its work in the background.
	void StartTask(std::unique_ptr<CThreadTask> task);
	/// For the result of a task. It counts for nothing in a deleted download, unless files of it are
	/// somewhere.
	template <typename Function>
	[[nodiscard]] auto OnTaskEnd(Function function)
	{
		return m_lateResults.Guard([this, function](const auto& result) {
			m_isTaskRunning = false;
			if (!IsDeletePending() || m_work == Work::Create || m_work == Work::Move) {
				function(result);
			}
			GoOn();
		});
	}
	[[nodiscard]] bool MayCreate() const;
	void Create();
	void CreateFiles();
	void OnCreated(const NewPartFiles& files);
	void OnNotCreated(const std::error_code& error);
	void Allocate();
	bool WriteIfDue();
	void OnWritten(const PartWritten& result);
	void CheckNextPart();
	void OnPartHashed(unsigned part, const std::optional<HashedPart>& result);
	void ShareIfPossible();
	void HashAll();
	void OnAllHashed(const std::optional<HashedFile>& result);
	void BeginToMove(const HashedFile& result);
	void LookForObstacle();
	void Move();
	void OnMoved(const MovedFile& file);
	void OnNotMoved(const MovedFile& file);
	void TellObstacle(const CPath& folder, const std::error_code& error) const;
	void TellEnd(const CPath& path);
	[[nodiscard]] FinishedFolders GetFinishedFolders() const;

	[[nodiscard]] CompleteCopies EstimateCopies(std::vector<uint16_t> reported) const override;

	void PunishSenders(const std::vector<CCorruptionBlackBox::Suspect>& suspects);
	void RewardSenders();
	void ReleasePart(unsigned part);

	// Its files.
	void UseMetFile(const CPath& metFile);
	void TakeRecord(const PartMet& met);
	[[nodiscard]] PartMet MakeRecord() const;
	void StoreNow(std::chrono::milliseconds now);

	CTransfers& m_transfers;
	CPath m_metFile;
	CPartData m_data;
	CDownloadParts m_parts{*this, m_data};
	CBlockChoice m_blocks{*this, m_parts};
	/// Of everybody who has sent something. They are worth more when that has proved right.
	std::map<CI2PAddress, std::shared_ptr<CClientCredits>> m_senderCredits;

	Work m_work = Work::Collect;
	Wish m_wish = Wish::Run;
	bool m_isDiskFull = false; ///< when we last heard of it
	/// The disk has refused its work, and will be asked again then.
	std::optional<std::chrono::milliseconds> m_nextTry;
	unsigned m_failures = 0;    ///< since the disk last worked
	unsigned m_failedReads = 0; ///< of parts, which may be right all the same
	std::chrono::milliseconds m_nextPartCheck{0};
	bool m_isTaskRunning = false; ///< there is never more than one
	bool m_isSaveDue = false;
	bool m_isSaveUrgent = false;
	bool m_isPromiseNewer = false; ///< than the record that its disk is storing
	std::chrono::milliseconds m_lastSave{0};
	CLateResults m_lateResults;
	/// The user doesn't want the file any more: for the task that moves it.
	const std::shared_ptr<std::atomic<bool>> m_isDeleted = std::make_shared<std::atomic<bool>>(false);

	uint8_t m_category = 0;
	FilePriority m_downPriority;
	bool m_isAutoDownPriority;
	bool m_isAutoSwapA4AF = false;

	Asked m_hashSetAsked = Asked::Nobody;

	CDownloadSources m_sources;
	CSourceRound m_sourceRound{m_transfers, *this, m_blocks};
	CRememberedSources m_rememberedSources{m_transfers, *this};

	double m_rate = 0;
	uint64_t m_transferred = 0;
	uint64_t m_savedByCompression = 0;
	uint32_t m_activeSeconds = 0;
	std::optional<std::chrono::milliseconds> m_activeSince;
	std::chrono::milliseconds m_inactiveSince{0};
	uint32_t m_lastSeenComplete = 0;
};
