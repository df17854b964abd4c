#pragma once

#include <chrono>
#include <map>
#include <set>
#include <vector>

#include "app/LateResults.h"
#include "app/Saver.h"
#include "libs/common/Path.h"

class CTransfers;
struct StoredDownloads;

/// Where downloads lie. The user may choose another folder for new ones; the old ones stay where they are and
/// are found again at the next start, or when their disk comes back. Main thread only.
class CDownloadFolders {
public:
	explicit CDownloadFolders(CTransfers& transfers);
	/// To be called first when the configuration folder was moved or copied. Folders that have come along
	/// take the place of the old ones.
	static void FollowMove(const CPath& from, const wxString& configDir);

	/// Has the downloads of earlier runs read, also from folders that were once used for them. Each folder's
	/// come as soon as its disk has told them.
	/// @param tempDir that for new ones
	void Load(const CPath& tempDir);
	/// Some are still to come. After some seconds it is false all the same, as a disk may hang for ever.
	[[nodiscard]] bool IsLoading() const { return m_isLoading; }
	/// The disk of that folder has yet to tell which downloads are there. A new one may be among them.
	[[nodiscard]] bool IsUnread(const CPath& folder) const;
	/// Tells the user which folders have kept their downloads to themselves so far.
	void TellMissing() const;
	/// Every tick.
	void Process(std::chrono::milliseconds now);
	/// A disk may be mounted only after the start.
	void LookForMissing();

	/// Some may be missing at the moment, such as those on a disk that is not connected.
	[[nodiscard]] const std::vector<CPath>& GetAll() const { return m_present.folders; }
	/// To be called for each folder in which a download lies.
	void Add(const CPath& folder);
	/// A download was there at the last start and has turned up elsewhere: nobody misses that folder.
	void OnMovedFrom(const CPath& folder) { m_movedFrom.insert(folder); }
	/// Those whose last download has ended since the start, perhaps. One that was empty all the time may be
	/// the place of a disk that is not connected.
	[[nodiscard]] std::vector<CPath> FindLeft() const;
	void ForgetLeft();
	void Forget(const CPath& folder) { m_present.Forget(folder); }

private:
	/// It is kept in a file.
	struct List {
		explicit List(const CPath& path);
		[[nodiscard]] bool Contains(const CPath& folder) const;
		void Add(const CPath& folder);
		void Forget(const CPath& folder);
		void Save();

		CPath file;
		std::vector<CPath> folders;
		CSaver saver;
	};

	/// What the disk of a folder has told.
	enum class Content {
		Unread,  ///< nothing yet
		Taken,   ///< what was there is in the list
		Missing, ///< it had some and has none, or isn't there
		Foreign, ///< another daemon works on them
	};

	void Read(const CPath& folder);
	void OnRead(const CPath& folder, const StoredDownloads& stored);
	void FinishLoading();
	[[nodiscard]] std::vector<CPath> ListWith(Content content) const;
	/// Those that have had no download since the start.
	[[nodiscard]] std::vector<CPath> FindUnused() const;

	CTransfers& m_transfers;
	List m_present;
	List m_former; ///< nobody misses these, but other downloads may still be there
	std::map<CPath, Content> m_contents;
	std::set<CPath> m_used;      ///< a download has lain there since the start
	std::set<CPath> m_movedFrom; ///< where downloads were at the last start
	bool m_isLoading = false;
	std::chrono::milliseconds m_loadingEnd{0}; ///< at the latest
	CLateResults m_lateResults;
};

/// True when the folder is there, without files of a download. Waits for the disk.
[[nodiscard]] bool IsWithoutDownloads(const CPath& folder);
