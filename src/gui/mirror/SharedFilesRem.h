#pragma once

#include <functional>

#include <wx/string.h>

#include "data/FilePriority.h"

class CKnownFile;
class CMirror;

/// What the user does with shared files, and with downloads as far as they are shared, too.
class CSharedFilesRem {
public:
	using OnRefused = std::function<void(const wxString& reason)>;

	explicit CSharedFilesRem(CMirror& mirror) : m_mirror(mirror) {}

	/// @param priority PRIORITY_AUTO leaves it to the daemon
	void SetFilePrio(const CKnownFile& file, FilePriority priority);
	/// @param rating 1 to 5; 0 is none
	void SetCommentAndRating(const CKnownFile& file, const wxString& comment, uint8_t rating);
	void RenameFile(const CKnownFile& file, const wxString& name, OnRefused onRefused = {});
	/// Has the daemon look through its shared folders again.
	void Reload();

private:
	CMirror& m_mirror;
};
