#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include <wx/string.h>

#include "app/LateResults.h"
#include "daemon/transfers/uploads/SharedDirectories.h"
#include "daemon/transfers/uploads/SharedFileWalk.h"
#include "daemon/transfers/uploads/WrittenFiles.h"
#include "data/MD4Hash.h"
#include "libs/common/LoopTimer.h"

class CKnownFile;
class CShareNews;
class CSharedFileIndex;
class CSharedFileList;
class CTransfers;
struct FoundDirectory;
struct FoundFile;

/// Keeps the list of shared files in step with what lies in the shared directories. Main thread only.
class CSharedFilesReload {
public:
	/// @param files of that list
	CSharedFilesReload(CTransfers& transfers, CSharedFileList& list, CSharedFileIndex& files);
	~CSharedFilesReload();
	CSharedFilesReload(const CSharedFilesReload&) = delete;
	CSharedFilesReload& operator=(const CSharedFilesReload&) = delete;

	/// Looks through the directories anew. When that is under way, once more afterwards.
	void Reload();
	/// See CSharedFileList.
	void HashAgain(CKnownFile& file);
	/// Once a second. The user need not say so when he shares other directories, or more has come to the
	/// disk.
	void Process(std::chrono::milliseconds now);

	/// It was in the list, and the present look at the disk has not found it yet.
	[[nodiscard]] bool IsOld(const CKnownFile& file) const;
	[[nodiscard]] bool IsLooking() const { return m_look != nullptr; }
	/// The present look may yet find that file.
	[[nodiscard]] bool MayFind(const CMD4Hash& hash) const;
	/// Somebody has looked for it, and it isn't there.
	void OnGone(const CMD4Hash& hash);

	[[nodiscard]] const CSharedDirectories& GetDirectories() const { return m_directories; }

private:
	struct Look;

	void BeginLook(bool isForAll);
	void TakeDirectories();
	void RemoveIfUnshared(const CKnownFile& file);
	void RemoveIfOld(const CKnownFile& file);
	void LetGo(const CKnownFile& file);
	void OnScanned(std::vector<FoundDirectory> found);
	void AddSomeFoundFiles();
	void AddFoundFile(const CPath& directory, const FoundFile& found);
	bool HashFoundFile(const CPath& directory, const FoundFile& found, CKnownFile* old);
	[[nodiscard]] bool IsBeingDownloaded(const CKnownFile& file) const;
	void EndDownloadOf(const CKnownFile& file);
	void EndLook();
	void ShareCopy(const CMD4Hash& hash);
	void LookAgainLater();
	void LookAgain();
	void PutStoreInOrder();
	void FindMissingTree(CKnownFile& file);

	CTransfers& m_transfers;
	CSharedFileList& m_list;
	CSharedFileIndex& m_files;
	CSharedDirectories m_directories;
	std::unique_ptr<Look> m_look;             ///< the present one
	bool m_withHidden;                        ///< the last look took hidden files, too
	const std::shared_ptr<CShareNews> m_news; ///< shared with its scan
	std::vector<CPath> m_bare;                ///< shared directories without anything in them
	/// Files that end to be shared, by where downloads went until now. A look may find them elsewhere.
	std::map<wxString, std::set<CMD4Hash>> m_left;
	CWrittenFiles m_written;
	std::set<CMD4Hash> m_hashedAgain; ///< in this run
	std::set<CMD4Hash> m_copied;      ///< of which the last look has found several, and shares one
	std::optional<std::chrono::milliseconds> m_nextLook;
	CLoopTimer m_nextFiles{[this] { AddSomeFoundFiles(); }};
	bool m_isStoreInOrder = false; ///< of the block hashes
	CSharedFileWalk m_unshared{m_files, [this](CKnownFile& file) { RemoveIfUnshared(file); }};
	CSharedFileWalk m_old{m_files, [this](CKnownFile& file) { RemoveIfOld(file); }, [this] { EndLook(); }};
	CSharedFileWalk m_missingTrees{m_files, [this](CKnownFile& file) { FindMissingTree(file); }};
	CLateResults m_lateResults;
};
