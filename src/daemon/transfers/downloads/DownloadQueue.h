#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include <wx/string.h>

#include "app/LateResults.h"
#include "daemon/files/AICHRequests.h"
#include "daemon/files/Disks.h"
#include "daemon/files/PartMetFiles.h"
#include "daemon/files/PartMetSaver.h"
#include "daemon/files/PromisedDownloads.h"
#include "daemon/transfers/downloads/DownloadBudget.h"
#include "daemon/transfers/downloads/DownloadFolders.h"
#include "daemon/transfers/downloads/KadSourceSearches.h"
#include "daemon/transfers/downloads/LinkSources.h"
#include "data/ED2KLink.h"
#include "data/MD4Hash.h"
#include "libs/i2p/I2PAddress.h"

class CPartFile;
class CPath;
class CSearchFile;
class CTransfers;
class CUpDownClient;
enum class SourceOrigin : uint8_t;
struct NamedSource;
struct StoredDownload;
struct StoredDownloads;

/// What few and many sources are, compared with the other downloads.
struct SourceThresholds {
	std::size_t rare = 50;
	std::size_t common = 100;
};
/// @param counts the sources of each download that runs
[[nodiscard]] SourceThresholds FindSourceThresholds(std::vector<std::size_t> counts);

/// All downloads, in the order of their priority. Main thread only.
class CDownloadQueue {
public:
	explicit CDownloadQueue(CTransfers& transfers);
	~CDownloadQueue();
	CDownloadQueue(const CDownloadQueue&) = delete;
	CDownloadQueue& operator=(const CDownloadQueue&) = delete;

	/// Has the downloads of earlier runs read. See CDownloadFolders.
	/// @param tempDir the folder for new ones
	void LoadPartFiles(const CPath& tempDir);
	/// A disk has told which downloads are there.
	void TakeStored(const StoredDownloads& stored);
	void LoadSourceSeeds();
	/// For the next start, before they go. SaveAll stores them.
	void RememberSources();
	/// The program ends before all parts are whole: whoever has sent some of them gets his credits now.
	void BelieveSenders();
	/// The end of the program: returns when nothing can get lost any more. False when a disk hangs that has
	/// yet to hear of lesser things: its thread uses the downloads, which must not be deleted.
	[[nodiscard]] bool SaveAll();
	/// Every tick.
	void Process(std::chrono::milliseconds now);
	/// Data comes in for the download: it has its turn at every tick, not only once a second.
	void SetBusy(CPartFile& file);
	[[nodiscard]] std::size_t GetBusyCount() const { return m_busy.size(); }

	// --- New downloads
	/// Takes a link of any kind that the program knows. False for one that it can't use.
	/// @param category 0 for none
	bool AddLink(const wxString& link, uint8_t category = 0);
	void AddSearchResult(const CSearchFile& result, uint8_t category = 0);

	// --- The downloads
	/// The download with that hash, complete ones included, or null.
	[[nodiscard]] CPartFile* GetFileByID(const CMD4Hash& hash) const;
	/// The same, but null for a complete one.
	[[nodiscard]] CPartFile* FindUnfinished(const CMD4Hash& hash) const;
	/// The download with that remote-control id, or null.
	[[nodiscard]] CPartFile* GetFileByECID(uint32_t id) const;
	[[nodiscard]] std::vector<CPartFile*> CopyFileList(bool withCompleted = false) const;
	[[nodiscard]] std::size_t GetFileCount() const { return m_files.size(); }
	[[nodiscard]] std::set<CPath> GetFoldersInUse() const;
	[[nodiscard]] const SourceThresholds& GetSourceThresholds() const { return m_thresholds; }

	/// The disk of a new download has taken it.
	void OnFilesCreated(CPartFile& file);
	/// Ends the download's life: the object dies after the present event. False when that has happened
	/// before.
	bool RemoveFile(CPartFile& file);
	/// From now on it belongs to the known files, and only stays in the list until the user clears it.
	void OnFileCompleted(CPartFile& file);
	void ClearCompletedDownload(CPartFile& file);
	/// Resumes a paused download, if the user wants it so.
	void StartNextFile(const CPartFile& completed);
	/// Categories with higher numbers have moved down.
	void OnCategoryRemoved(uint8_t category);

	// --- Sources
	/// Takes peers who may have the file, but for those whom nobody should call. Returns how many were of
	/// use.
	std::size_t AddSources(CPartFile& file, std::span<const NamedSource> sources, SourceOrigin origin);
	/// Joins him with the client that he is already, if there is one. False when he is of no use; he is
	/// deleted then.
	bool AddNewSource(CPartFile& file, CUpDownClient& source);
	/// A peer who asks us for a file that we download may have what we lack.
	void AddConnectedClientAsSource(CPartFile& file, CUpDownClient& client);
	/// He was one before, so there is always room for him.
	void AddConnectedSource(CPartFile& file, CUpDownClient& client, SourceOrigin origin);
	/// He can't be reached, and will leave his downloads. They get him back when he is met again.
	void RememberLostSource(const CUpDownClient& source);
	void TakeBackSource(CUpDownClient& source);
	/// Takes him out of every download. False when he was in none.
	bool RemoveSource(CUpDownClient& source);
	/// The same, and he is forgotten unless somebody else needs him.
	void DropSource(CUpDownClient& source);
	/// The source who takes datagrams there and owes us the answer to one, or null.
	[[nodiscard]] CUpDownClient* GetDownloadClientByDest(const CI2PAddress& udpDest) const;

	[[nodiscard]] CDownloadBudget& GetBudget() { return m_budget; }
	/// Writes the records of the downloads in that folder.
	[[nodiscard]] CPartMetSaver& GetSaver(const CPath& folder) { return m_savers[folder]; }

	CAICHRequests aichRequests; ///< recovery data that sources owe us
	CKadSourceSearches kadSearches;
	CLinkSources linkSources;
	CPromisedDownloads promised;
	CDownloadFolders folders;
	const CDisks disks;
	const std::shared_ptr<CPartMetNumbers> partMetNumbers = std::make_shared<CPartMetNumbers>();

private:
	struct LastSaving;

	/// A source that was given up, with the downloads that wanted something from him.
	struct LostSource {
		CI2PAddress dest;
		SourceOrigin origin;
		std::vector<CMD4Hash> files;
	};

	void Restore(const StoredDownload& stored);
	void OnLoaded(CPartFile& file);
	[[nodiscard]] bool WasCanceled(const StoredDownload& stored) const;
	void RememberPath(CPartFile& file);
	[[nodiscard]] const char* FindObstacle(const CPartFile& file, const CUpDownClient& source) const;

	// New downloads.
	/// @param addAgain does the same once more
	bool AddLinkObject(const CED2KLink& link, uint8_t category, const std::function<void()>& addAgain);
	bool AddServerLink(const CED2KServerLink& link);
	bool AddED2KFileLink(const CED2KFileLink& link, uint8_t category, const std::function<void()>& addAgain);
	void AddFoundSources(CPartFile& file);
	[[nodiscard]] bool IsFileExisting(
	    const CMD4Hash& hash, uint64_t size, const std::function<void()>& addAgain) const;
	CPartFile* AddDownload(std::unique_ptr<CPartFile> file, uint8_t category);
	void Insert(std::unique_ptr<CPartFile> file);
	void Forget(const CPartFile& file);

	void ProcessFile(CPartFile& file, std::chrono::milliseconds now, bool isFullPass);
	[[nodiscard]] std::vector<std::size_t> CountSources() const;
	void SortByPriority();
	void AskForSpace();
	void OnFreeSpace(const CPath& folder, int64_t space);

	CTransfers& m_transfers;
	std::map<CPath, CPartMetSaver> m_savers; ///< by folder: a disk that hangs holds up no other
	bool m_areSeedsWanted = false;           ///< also of downloads that come later
	std::vector<std::unique_ptr<CPartFile>> m_files;
	std::set<CPartFile*> m_busy;              ///< those for which data comes in, and perhaps others
	std::vector<CPartFile*> m_completedFiles; ///< the known files own them
	/// Complete ones that the known files didn't take.
	std::vector<std::unique_ptr<CKnownFile>> m_strays;
	std::map<CMD4Hash, CPartFile*> m_byHash; ///< complete ones included
	std::deque<LostSource> m_lostSources;    ///< the last ones
	CLateResults m_lateResults;
	SourceThresholds m_thresholds;
	CDownloadBudget m_budget;
	unsigned m_tick = 0;
	std::optional<std::chrono::milliseconds> m_lastSort;
	std::optional<std::chrono::milliseconds> m_lastSpaceCheck; ///< of all folders; due when a download ends
	std::optional<std::chrono::milliseconds> m_lastSpaceAlarm;
	std::shared_ptr<LastSaving> m_lastSaving;
};
