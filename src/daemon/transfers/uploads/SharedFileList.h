#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "app/LateResults.h"
#include "daemon/transfers/peers/ClientRef.h"
#include "daemon/transfers/uploads/ServerPublisher.h"
#include "daemon/transfers/uploads/SharedDirectories.h"
#include "daemon/transfers/uploads/SharedFileIndex.h"
#include "daemon/transfers/uploads/WrittenFiles.h"
#include "data/MD4Hash.h"
#include "libs/common/LoopTimer.h"

class CFileOffer;
class CKadPublisher;
class CKnownFile;
class CShareNews;
class CTransfers;
struct FileOrigin;
struct FoundDirectory;
struct FoundFile;
struct OfferReader;
struct SharedFilesRebuild;

/// The files that others can have: complete ones, and downloads of which there is something already. Main
/// thread only.
class CSharedFileList {
public:
	explicit CSharedFileList(CTransfers& transfers);
	~CSharedFileList();
	CSharedFileList(const CSharedFileList&) = delete;
	CSharedFileList& operator=(const CSharedFileList&) = delete;

	/// Looks through the shared directories anew, in the background: what is new there is shared as soon as
	/// it is hashed. All other files stay shared meanwhile.
	void Reload();
	/// Once a second: tells servers and Kad of the files.
	void Process(std::chrono::milliseconds now);

	/// Shares one more file and tells the server soon.
	void SafeAddKnownFile(CKnownFile& file);
	/// To be called before a download is deleted.
	void RemoveFile(CKnownFile& file);
	/// False when it can't have that name.
	bool RenameFile(CKnownFile& file, const CPath& newName);
	/// Chooses how eagerly the file is uploaded, unless the user does: sooner when few want it.
	void UpdateAutoUploadPriority(CKnownFile& file) const;
	/// He asks us for this file now, or not any more. Whoever is told of is kept alive.
	void AddUploadingClient(const CKnownFile& file, CUpDownClient& client);
	void RemoveUploadingClient(const CKnownFile& file, const CUpDownClient& client);
	/// All who do.
	[[nodiscard]] const std::set<CClientRef>& GetUploadingClients(const CKnownFile& file) const;
	/// Estimates how many complete copies there are, by what they say of it.
	void UpdateCopies(CKnownFile& file) const;
	/// The shared file with that hash, or null.
	[[nodiscard]] CKnownFile* GetFileByID(const CMD4Hash& hash) const;
	/// The same, or a known one that may yet come: the directories are still being looked through.
	[[nodiscard]] CKnownFile* FindOwnFile(const CMD4Hash& hash) const;
	/// Asks the disk whether such a file is still there. One that has gone isn't shared any more.
	/// @param onGone called later, and only then
	void LookFor(const CKnownFile& file, const std::function<void()>& onGone);
	[[nodiscard]] std::size_t GetCount() const { return m_files.GetCount(); }
	[[nodiscard]] uint64_t GetTotalSize() const { return m_files.GetTotalSize(); }
	/// Another number when a file has come or gone.
	[[nodiscard]] uint32_t CountChanges() const { return m_files.CountChanges(); }
	/// In the order of their hashes.
	[[nodiscard]] std::vector<CKnownFile*> CopyFileList() const;
	/// In the order of their remote-control ids.
	[[nodiscard]] const CSharedFileIndex::Ids& GetByIds() { return m_files.GetByIds(); }
	/// To be called after it got another remote-control id.
	void OnNewId(CKnownFile& file);
	/// The next one in that order, or null.
	[[nodiscard]] CKnownFile* GetFileAfter(const CMD4Hash& hash) const;
	/// At most so many, none twice. The first one follows the last.
	[[nodiscard]] std::vector<CKnownFile*> GetFilesAfter(const CMD4Hash& hash, std::size_t count) const;

	/// Others may look through the files by directory.
	[[nodiscard]] const CSharedDirectories& GetDirectories() const { return m_directories; }
	/// As many as an answer to a peer can hold.
	[[nodiscard]] std::vector<CKnownFile*> GetSharedFilesByDirectory(const CPath& directory) const;

	/// All files as a peer reads them. Made anew at most once a minute, or when there are others.
	[[nodiscard]] const CFileOffer& GetOffer(const OfferReader& reader);
	/// What a peer can receive at once.
	static constexpr std::size_t MAX_OFFER = 2'000'000;

	// --- Publishing
	/// Kad is to find the file by the words of its name.
	void AddKeywords(const CKnownFile& file);
	/// Nobody is told of the file under its old name any more.
	void RemoveKeywords(const CKnownFile& file);
	/// The server has changed: it knows nothing of our files yet.
	void ClearED2KPublishInfo();
	void RepublishFile(CKnownFile& file);

private:
	struct Offer;

	void Look(bool isForAll);
	/// False when another file with that hash is shared.
	/// @param directory in which it lies
	bool AddFile(CKnownFile& file, const CPath& directory);
	bool RenameOnDisk(CKnownFile& file, const CPath& newName);
	void OnRenamed(CKnownFile& file, const CPath& newName, const FileOrigin& origin);
	void OnScanned(std::vector<FoundDirectory> found);
	void AddSomeFoundFiles();
	void AddFoundFile(const CPath& directory, const FoundFile& found);
	void HashFoundFile(const CPath& directory, const CPath& name, CKnownFile* old);
	[[nodiscard]] bool IsBeingDownloaded(const CKnownFile& file) const;
	void EndDownloadOf(const CKnownFile& file);
	void OnGone(const CMD4Hash& hash);
	[[nodiscard]] bool RemoveSomeOldFiles();
	void FinishRebuild();
	/// The user need not say so when more has come to the disk.
	void LookAgainLater();
	void LookAgain();
	void PutStoreInOrder();
	void FindMissingTrees();

	CTransfers& m_transfers;
	CSharedDirectories m_directories;
	CSharedFileIndex m_files; ///< the known files and the download queue own them
	uint32_t m_look = 0;      ///< number of the present or last look at the disk
	std::unordered_map<const CKnownFile*, std::set<CClientRef>> m_uploadingClients; ///< nobody is left out
	std::unique_ptr<SharedFilesRebuild> m_rebuild; ///< while the directories are looked through
	const std::shared_ptr<CShareNews> m_news;      ///< shared with the look that runs
	std::vector<CPath> m_bare;                     ///< shared directories without anything in them
	CWrittenFiles m_written;
	std::optional<std::chrono::milliseconds> m_nextLook;
	bool m_isStoreInOrder = false;  ///< of the block hashes
	std::unique_ptr<Offer> m_offer; ///< the last one
	CLoopTimer m_nextFiles{[this] { AddSomeFoundFiles(); }};
	CLoopTimer m_nextTrees{[this] { FindMissingTrees(); }};
	CMD4Hash m_lastTree; ///< hash of the file whose tree was looked for last
	std::unique_ptr<CKadPublisher> m_kad;
	CServerPublisher m_server{m_transfers, m_files};
	std::set<CMD4Hash> m_renaming; ///< a slow disk still has to do it
	CLateResults m_lateResults;
};
