#pragma once

#include <cstdint>
#include <vector>

#include <wx/string.h>

#include "data/FilePriority.h"
#include "data/PartSize.h"
#include "gui/mirror/MirroredFile.h"

/// A file that the daemon shares or downloads, as it last told of it. Pages read it and never change it.
class CKnownFile : public MirroredFile {
public:
	virtual ~CKnownFile() = default;

	// What peers wanted of it and got: since the daemon's start, and ever.
	uint32_t requests = 0;
	uint32_t allTimeRequests = 0;
	uint32_t accepts = 0; ///< requests that were granted
	uint32_t allTimeAccepts = 0;
	uint64_t uploaded = 0; ///< bytes
	uint64_t allTimeUploaded = 0;

	FilePriority upPriority = PRIORITY_NORMAL;
	bool isAutoUpPriority = false; ///< the daemon chooses it
	uint16_t onQueue = 0;          ///< peers that get the file from us or wait for it
	uint16_t totalSources = 0;
	uint16_t completeSources = 0; ///< an estimate

	/// How many peers have each part: sources of a download, or those who get the file from us. Empty while
	/// there is nobody.
	std::vector<uint16_t> partSources;

	/// On the daemon's machine: the folder of a complete file, or the data file of a download.
	wxString place;
	wxString aichHash;  ///< the master hash; empty while there is none
	wxString comment;   ///< the user's own
	uint8_t rating = 0; ///< the user's own, 1 to 5; 0 is none

	/// Whether it is a download, also one that is complete and still listed.
	[[nodiscard]] virtual bool IsCPartFile() const { return false; }
	/// Whether it is a download that isn't complete.
	[[nodiscard]] virtual bool IsPartFile() const { return false; }
	/// Whether others can get it from us: a place among the shared files.
	[[nodiscard]] virtual bool IsShared() const { return true; }

	[[nodiscard]] unsigned GetPartCount() const { return static_cast<unsigned>(CountParts(size)); }
	/// How often the file was uploaded, as a part of its size.
	[[nodiscard]] double GetShareRatio() const;
	[[nodiscard]] wxString GetUpPriorityText() const;
	/// Some lines about the file, for the clipboard.
	[[nodiscard]] virtual wxString GetInfoSummary() const;
};
