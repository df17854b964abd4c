#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include <wx/string.h>

#include "daemon/files/FoundFile.h"
#include "daemon/runtime/ThreadTask.h"
#include "libs/common/Log.h"
#include "libs/common/Path.h"

/// What can be shared of a directory.
struct FoundDirectory {
	CPath path;
	std::vector<FoundFile> files;
	bool isBare = false; ///< nothing is there, not even the directory perhaps: its disk may be away
};

/// Tells the user what isn't shared, and why. The directories are looked through again and again while
/// somebody writes there, and then he reads only what is new. Any thread may tell: the user may choose other
/// directories while a scan is under way.
class CShareNews {
public:
	/// @param isWanted the user asks for the look, and reads all lines again
	void BeginLook(bool isWanted);
	void Tell(const wxString& line, const LogOptions& options = LOG_CRITICAL);

private:
	std::mutex m_mutex;
	std::set<wxString> m_last; ///< lines of the last look
	std::set<wxString> m_present;
};

/// Looks through directories, which takes long when there are many files, or when the disk sleeps.
class CSharedFileScan : public CThreadTask {
public:
	/// Gets all of the directories.
	using OnEnd = std::function<void(std::vector<FoundDirectory>)>;

	/// @param configDir of whoever asks: he has one scan at a time
	/// @param onEnd runs on the main thread, in every case
	CSharedFileScan(const wxString& configDir, std::vector<CPath> directories, bool withHidden,
	    std::shared_ptr<CShareNews> news, OnEnd onEnd);

protected:
	void Entry() override;
	void OnExit() override;

private:
	[[nodiscard]] bool LeadsAstray(const CPath& directory) const;
	void Scan(FoundDirectory& directory) const;

	std::vector<CPath> m_private;
	std::vector<CPath> m_directories;
	bool m_withHidden;
	std::shared_ptr<CShareNews> m_news;
	OnEnd m_onEnd;
	std::vector<FoundDirectory> m_found;
};

/// Nobody means to give away what lies there. Directories below them may be shared.
[[nodiscard]] std::vector<CPath> GetPrivateDirectories(const wxString& configDir);
/// True for a directory that has nothing in it, or isn't there. Waits for the disk.
[[nodiscard]] bool IsBare(const CPath& directory);
