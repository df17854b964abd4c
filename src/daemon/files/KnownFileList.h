#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <set>
#include <tuple>
#include <vector>

#include <wx/string.h>

#include "app/LateResults.h"
#include "daemon/files/KnownFileSaver.h"
#include "data/MD4Hash.h"

class CKnownFile;
class CMemFile;
struct FoundFile;

/// Every complete file that was hashed here, so that a file met again needs no hashing; kept in "known.met".
/// A content that lies there under several names or dates has one current record and duplicates.
/// Main thread only. Files stay where they are until the list goes.
class CKnownFileList {
public:
	/// Reads the stored list. What can't be read of it is logged and left out.
	/// @param configDir ends with a separator
	/// @param savePause between two times that it is written; it is shorter for a short list
	explicit CKnownFileList(
	    const wxString& configDir, std::chrono::milliseconds savePause = std::chrono::minutes(1));
	~CKnownFileList();
	CKnownFileList(const CKnownFileList&) = delete;
	CKnownFileList& operator=(const CKnownFileList&) = delete;

	/// Takes the file. False, and the caller keeps it, when it is empty or known already.
	/// @param afterHashing it may be an old file with a new name, and goes on with the statistics of that
	bool AddKnownFile(std::unique_ptr<CKnownFile>&& file, bool afterHashing);

	/// The current file with that hash, or null.
	[[nodiscard]] CKnownFile* FindKnownFileByID(const CMD4Hash& hash) const;
	/// The file with that name, date and size, or null.
	[[nodiscard]] CKnownFile* FindKnownFile(const CPath& name, uint32_t date, uint64_t size) const;
	struct Match {
		CKnownFile* file = nullptr; ///< null when it is none that we know
		bool isSure = false;        ///< else something about it has changed, maybe its content
	};
	/// What lies on the disk.
	[[nodiscard]] Match FindOnDisk(const FoundFile& found) const;

	/// Of its content that file is shared now. It goes on with the statistics and the priority of the last
	/// one.
	void MakeCurrent(CKnownFile& file);

	/// For work in the background on its files.
	[[nodiscard]] const CLateResults& GetLateResults() const { return m_lateResults; }

	/// Writes the list soon and in the background. To be called after every change that matters.
	void Save() { m_saver.Save(); }
	/// Writes the list and returns when it is on the disk: for the end of the program.
	bool SaveAndWait() { return m_saver.Finish(); }

private:
	void Load(const CPath& path);
	/// False when something could not be read.
	[[nodiscard]] bool LoadRecords(CMemFile& file);
	void GoOnAs(const CKnownFile& later);
	[[nodiscard]] CKnownFile* FindSame(const CKnownFile& file) const;
	/// Some may come twice.
	/// @param traces of their origin, one of which they have; none for all
	[[nodiscard]] std::vector<CKnownFile*> Matches(
	    const CPath& name, uint32_t date, uint64_t size, const std::vector<uint64_t>& traces = {}) const;
	void AddToIndex(CKnownFile& file) const;
	[[nodiscard]] bool IsCurrent(const CKnownFile& file) const;

	CLateResults m_lateResults;
	KnownFiles m_files;
	/// Where each name, date and size leads, and then either trace of the origin: the folder, or when the
	/// file was last changed. Also those that a file once had. An archive may have brought tens of thousands
	/// that differ in nothing else.
	mutable std::set<std::tuple<std::size_t, uint64_t, CKnownFile*>> m_index;
	mutable std::vector<CKnownFile*> m_changed; ///< since the last look into the index
	CKnownFileSaver m_saver;                    ///< ends before the files that it writes
};
