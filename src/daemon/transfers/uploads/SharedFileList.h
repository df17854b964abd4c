#pragma once

#include <chrono>
#include <cstddef>
#include <map>
#include <vector>

#include "daemon/transfers/uploads/SharedDirectories.h"
#include "data/MD4Hash.h"

class CKnownFile;
class CTransfers;

/// The files that others can have: complete ones, and downloads of which there is something already.
class CSharedFileList {
public:
	explicit CSharedFileList(CTransfers& transfers);
	~CSharedFileList();
	CSharedFileList(const CSharedFileList&) = delete;
	CSharedFileList& operator=(const CSharedFileList&) = delete;

	/// Looks through the shared directories anew.
	void Reload();
	/// Once a second: tells servers and Kad of the files.
	void Process(std::chrono::milliseconds now);

	/// Shares one more file and tells the server soon.
	void SafeAddKnownFile(CKnownFile& file);
	void RemoveFile(CKnownFile& file);
	/// False when it can't have that name.
	bool RenameFile(CKnownFile& file, const CPath& newName);
	/// The shared file with that hash, or null.
	[[nodiscard]] CKnownFile* GetFileByID(const CMD4Hash& hash) const;
	[[nodiscard]] std::size_t GetCount() const { return m_files.size(); }
	/// In the order of their hashes.
	[[nodiscard]] std::vector<CKnownFile*> CopyFileList() const;

	/// Others may look through the files by directory.
	[[nodiscard]] CSharedDirectories& GetDirectories() { return m_directories; }
	[[nodiscard]] std::vector<CKnownFile*> GetSharedFilesByDirectory(const CPath& directory) const;

	// --- Publishing
	/// Nobody is told of the file under its old name any more.
	void RemoveKeywords(const CKnownFile& file);
	/// The server has changed: it knows nothing of our files yet.
	void ClearED2KPublishInfo();
	void ClearKadSourcePublishInfo();
	void RepublishFile(CKnownFile& file);

private:
	CTransfers& m_transfers;
	CSharedDirectories m_directories;
	std::map<CMD4Hash, CKnownFile*> m_files; ///< the known files and the download queue own them
};
