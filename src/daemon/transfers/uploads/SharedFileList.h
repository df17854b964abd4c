#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <memory>
#include <set>
#include <unordered_map>
#include <vector>

#include "app/LateResults.h"
#include "daemon/transfers/peers/ClientRef.h"
#include "daemon/transfers/uploads/ServerPublisher.h"
#include "daemon/transfers/uploads/SharedFileIndex.h"
#include "daemon/transfers/uploads/SharedFilesReload.h"
#include "data/MD4Hash.h"

class CKadPublisher;
class CKnownFile;
class CTransfers;
struct FileOrigin;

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
	void Reload() { m_reload.Reload(); }
	/// Something about the file has changed, perhaps its content. It stays shared meanwhile. Only the first
	/// call counts: on some disks something changes all the time.
	void HashAgain(CKnownFile& file) { m_reload.HashAgain(file); }
	/// Once a second: tells servers and Kad of the files.
	void Process(std::chrono::milliseconds now);

	/// Shares one more file and tells the server soon.
	void SafeAddKnownFile(CKnownFile& file);
	/// Shares a file that was found in this directory. False when another one with that hash is shared.
	bool AddFile(CKnownFile& file, const CPath& directory);
	/// To be called before a download is deleted.
	void RemoveFile(CKnownFile& file);
	/// False when it can't have that name.
	bool RenameFile(CKnownFile& file, const CPath& newName);
	/// Chooses how eagerly the file is uploaded, unless the user does: sooner when few want it.
	void UpdateAutoUploadPriority(CKnownFile& file) const;
	/// He asks us for this file now, or not any more. Whoever is told of is kept alive.
	void AddUploadingClient(const CKnownFile& file, CUpDownClient& client);
	void RemoveUploadingClient(const CKnownFile& file, CUpDownClient& client);
	/// All who do.
	[[nodiscard]] const std::set<CClientRef>& GetUploadingClients(const CKnownFile& file) const;
	/// Estimates how many complete copies there are, by what they say of it.
	void UpdateCopies(CKnownFile& file) const;
	/// The shared file with that hash, or null.
	[[nodiscard]] CKnownFile* GetFileByID(const CMD4Hash& hash) const;
	/// The same, or a known one that may yet come: the directories are still being looked through.
	[[nodiscard]] CKnownFile* FindOwnFile(const CMD4Hash& hash) const;
	/// The directories are being looked through. Whoever asks for a file that isn't shared waits, known or
	/// not: else he would learn what we have without sharing it.
	[[nodiscard]] bool IsLooking() const { return m_reload.IsLooking(); }
	/// Asks the disk whether such a file is still there. One that has gone isn't shared any more.
	/// @param onGone called later, and only then
	void LookFor(const CKnownFile& file, const std::function<void()>& onGone);
	[[nodiscard]] std::size_t GetCount() const { return m_files.GetCount(); }
	[[nodiscard]] uint64_t GetTotalSize() const { return m_files.GetTotalSize(); }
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
	[[nodiscard]] const CSharedDirectories& GetDirectories() const { return m_reload.GetDirectories(); }
	/// As many as an answer to a peer can hold.
	[[nodiscard]] std::vector<CKnownFile*> GetSharedFilesByDirectory(const CPath& directory) const;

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
	bool RenameOnDisk(CKnownFile& file, const CPath& newName);
	void OnRenamed(CKnownFile& file, const CPath& newName, const FileOrigin& origin);
	void OnGone(const CMD4Hash& hash);

	CTransfers& m_transfers;
	CSharedFileIndex m_files; ///< the known files and the download queue own them
	CSharedFilesReload m_reload{m_transfers, *this, m_files};
	std::unordered_map<const CKnownFile*, std::set<CClientRef>> m_uploadingClients; ///< nobody is left out
	std::unique_ptr<CKadPublisher> m_kad;
	CServerPublisher m_server{m_transfers, m_files};
	std::set<CMD4Hash> m_renaming; ///< a slow disk still has to do it
	CLateResults m_lateResults;
};
