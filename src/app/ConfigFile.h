#pragma once

#include <memory>
#include <optional>
#include <string>

#include <wx/fileconf.h>

#include "app/Saver.h"
#include "libs/common/Path.h"

/// A program's configuration file. It holds secrets, so only its owner can read it, and it holds what a user
/// can't get back, so a save replaces the whole file or leaves the old one.
class CConfigFile : public wxFileConfig {
public:
	/// A missing file is an empty one; for a damaged one the backup (".bak") counts. Nothing is returned for
	/// a file that is there but can't be read: going on without its settings would overwrite them.
	[[nodiscard]] static std::unique_ptr<CConfigFile> Open(const wxString& name);

	/// Writes what has changed, and waits for that as long as CSaver does. The first of several failures is
	/// logged; the next call tries again.
	bool Flush(bool currentOnly = false) override;
	/// The next save takes it out of the backup, too: Open would think that it was lost.
	bool DeleteGroup(const wxString& key) override;
	/// The same without waiting for the disk, for what changes while somebody works.
	bool FlushInBackground();
	/// Writes no more: from now on the file is another process's.
	void GiveUp() { m_isGivenUp = true; }

private:
	CConfigFile(wxInputStream& content, const CPath& path);

	[[nodiscard]] std::optional<std::string> Build();
	[[nodiscard]] bool IsNew(const std::string& content);
	[[nodiscard]] bool Store(const std::string& content, unsigned deletedGroups);

	CPath m_path;
	bool m_isGivenUp = false;
	unsigned m_deletedGroups = 0;
	std::string m_stored; ///< what the file holds once all is written

	// The saver's own.
	unsigned m_deletedInBackup = 0; ///< of the groups that were deleted, the backup no longer has so many
	bool m_hasFailed = false;       ///< and has said so
	CSaver m_saver;
};
