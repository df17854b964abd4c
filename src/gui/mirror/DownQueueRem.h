#pragma once

#include <vector>

#include <wx/string.h>

#include "data/FilePriority.h"
#include "libs/ec/cpp/ECCodes.h"

class CMirror;
class CPartFile;
class CSearchFile;
class CUpDownClient;

/// What the user does with downloads. The next answer shows what the daemon has made of it; a refusal reaches
/// the log.
class CDownQueueRem {
public:
	explicit CDownQueueRem(CMirror& mirror) : m_mirror(mirror) {}

	/// @param link to a file, a server or a server list
	/// @param category of a new download; 0 is none
	void AddLink(const wxString& link, unsigned category = 0);
	/// Downloads what a search has found.
	/// @param search its number
	void AddSearchResult(uint32_t search, const CSearchFile& result, unsigned category = 0);

	/// @param command EC_OP_PARTFILE_PAUSE, _RESUME, _STOP, _DELETE, _SWAP_A4AF_HERE, _SWAP_A4AF_AWAY or
	///        _TOGGLE_A4AF_AUTO
	void SendFileCommand(const CPartFile& file, ECOpCode command);
	/// The same, for all downloads of a category: it is refused for one that isn't in it any more.
	/// @param category as the user saw it when he gave the command, and so the title
	void SendFileCommand(const CPartFile& file, ECOpCode command, unsigned category, const wxString& title);
	/// @param priority PRIORITY_AUTO leaves it to the daemon
	void SetFilePrio(const CPartFile& file, FilePriority priority);
	void SetCatForFile(const CPartFile& file, unsigned category);
	/// These leave the list of downloads, as far as they are complete.
	void ClearCompletedDownloads(const std::vector<uint64_t>& files);
	/// Has the source asked for this file instead of another one.
	void SwapToAnotherFile(const CUpDownClient& source, const CPartFile& file);

private:
	CMirror& m_mirror;
};
