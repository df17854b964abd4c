#pragma once

#include <memory>
#include <string>

#include <wx/fileconf.h>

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

private:
	CConfigFile(wxInputStream& content, const CPath& path);

	CPath m_path;
	std::string m_stored; ///< what the file holds
	bool m_hasFailed = false;
};
