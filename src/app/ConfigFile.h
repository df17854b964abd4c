#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include <wx/fileconf.h>

#include "app/VarkThread.h"
#include "libs/common/Path.h"

/// A program's configuration file. It holds secrets, so only its owner can read it, and it holds what a user
/// can't get back, so a save replaces the whole file or leaves the old one.
class CConfigFile : public wxFileConfig {
public:
	/// A missing file is an empty one; for a damaged one the backup (".bak") counts. Nothing is returned for
	/// a file that is there but can't be read: going on without its settings would overwrite them.
	[[nodiscard]] static std::unique_ptr<CConfigFile> Open(const wxString& name);

	/// Writes what has changed. The first of several failures is logged; the next call tries again.
	bool Flush(bool currentOnly = false) override;
	/// The next save takes it out of the backup, too: Open would think that it was lost.
	bool DeleteGroup(const wxString& key) override;
	/// The same without waiting for the disk, for what changes while somebody works. Does nothing while the
	/// last call isn't done: the next one sees to it.
	void FlushInBackground();
	/// Writes no more: from now on the file is another process's.
	void GiveUp() { m_isGivenUp = true; }

private:
	CConfigFile(wxInputStream& content, const CPath& path);

	[[nodiscard]] std::optional<std::string> Build();
	[[nodiscard]] bool IsNew(const std::string& content) const;
	[[nodiscard]] bool Store(const std::string& content);

	CPath m_path;
	bool m_isGivenUp = false;
	std::atomic<bool> m_hasDeletedGroup = false; ///< which the backup still has
	std::string m_stored;                        ///< what the file holds
	bool m_hasFailed = false;
	CVarkThread m_writer; ///< has the last two until it ends
};
