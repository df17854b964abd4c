#pragma once

#include "gui/mirror/PartFile.h"
#include "gui/mirror/RemoteContainer.h"

/// The daemon's shared files and downloads.
class CKnownFilesRem : public CRemoteContainer<CKnownFile> {
public:
	/// Null when there is no such download.
	[[nodiscard]] const CPartFile* FindDownload(uint64_t id) const;

	void ProcessUpdate(const CECTag& answer, MirrorChanges& changes);
};
