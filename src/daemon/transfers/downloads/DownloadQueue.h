#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <vector>

#include <wx/string.h>

class CI2PAddress;
class CMD4Hash;
class CPartFile;
class CPath;
class CTransfers;
class CUpDownClient;

/// All downloads, in the order of their priority.
class CDownloadQueue {
public:
	explicit CDownloadQueue(CTransfers& transfers);
	~CDownloadQueue();
	CDownloadQueue(const CDownloadQueue&) = delete;
	CDownloadQueue& operator=(const CDownloadQueue&) = delete;

	/// Reads the downloads of earlier runs.
	void LoadPartFiles(const CPath& tempDir);
	void LoadSourceSeeds();
	void SaveSourceSeeds();
	/// Every tick.
	void Process(std::chrono::milliseconds now);

	/// Takes a link of any kind that the program knows. False for one that it can't use.
	/// @param category 0 for none
	bool AddLink(const wxString& link, uint8_t category = 0);

	/// The download with that hash, complete ones included, or null.
	[[nodiscard]] CPartFile* GetFileByID(const CMD4Hash& hash) const;
	/// The download with that remote-control id, or null.
	[[nodiscard]] CPartFile* GetFileByECID(uint32_t id) const;
	[[nodiscard]] std::vector<CPartFile*> CopyFileList(bool withCompleted = false) const;

	// --- Sources
	/// Joins him with the client that he is already, if there is one. False when he is of no use; he is
	/// deleted then.
	bool AddNewSource(CPartFile& file, CUpDownClient& source);
	/// A peer who asks us for a file that we download may have what we lack.
	void AddConnectedClientAsSource(CPartFile& file, CUpDownClient& client);
	/// Takes him out of every download. False when he was in none.
	bool RemoveSource(CUpDownClient& source);
	/// Who takes datagrams there and is a source, or null.
	[[nodiscard]] CUpDownClient* GetDownloadClientByDest(const CI2PAddress& udpDest) const;

private:
	CTransfers& m_transfers;
	std::vector<std::unique_ptr<CPartFile>> m_files;
	std::vector<CPartFile*> m_completedFiles; ///< the known files own them
};
