/*
 * Queues hashing tasks and takes their results into the list of known files. For a new file the
 * result becomes a list entry, which is saved at once and handed to the caller. For a known file
 * only the root of its block hashes is taken over. The callbacks refer to the list or to a file in
 * it, so they go through the guard of the list's late results.
 */
#include "daemon/files/SharedFileHashing.h"

#include <algorithm>
#include <utility>

#include <wx/intl.h>

#include "daemon/files/FoundFile.h"
#include "daemon/files/HashingTask.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "data/PartSize.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

/// Null when nothing came of it.
CKnownFile* AddHashedFile(const std::optional<HashedFile>& hashed, CKnownFileList& known)
{
	if (!hashed) {
		return nullptr; // the task has logged why
	}
	const wxString name = hashed->name.GetPrintable();
	if (known.AddKnownFile(std::make_unique<CKnownFile>(*hashed), true)) {
		LOG_DEBUG(LogCategory::KnownFiles, CFormat("Safe adding file to sharedlist: %s") % name);
		known.Save(); // a crash costs no more than a minute of hashing
	} else {
		LOG_DEBUG(LogCategory::KnownFiles, CFormat("File not added to sharedlist: %s") % name);
	}
	// Looked up by hash also when the new entry was refused, so that the caller gets the entry
	// which the list already has under this hash.
	return known.FindKnownFileByID(hashed->fileHash);
}

void TakeTree(const std::optional<HashedFile>& hashed, CKnownFile& file)
{
	// The file may have changed on disk since it became known, and a tree of other content must
	// not be attached to it. The time is cut to 32 bits to compare it with the stored date.
	const bool isSame = hashed && hashed->size == file.GetFileSize() &&
	                    static_cast<uint32_t>(hashed->modified) == file.GetFileDate();
	if (isSame && hashed->aichRoot) {
		file.GetAICHHashSet().SetMasterHash(*hashed->aichRoot, AICHSET_COMPLETE);
	}
}

} // namespace

bool HashSharedFile(const CPath& directory, const FoundFile& found, CKnownFileList& known, CAICHStore& store,
    std::function<void(CKnownFile&)> onKnown, std::function<void()> onBusy)
{
	const auto onEnd = [&known, onKnown = std::move(onKnown)](const std::optional<HashedFile>& hashed) {
		if (CKnownFile* file = AddHashedFile(hashed, known)) {
			onKnown(*file);
		}
	};
	const auto onLast = [&known] {
		known.Save();
		AddLogLine(_("All new files are hashed."));
	};
	const CLateResults& late = known.GetLateResults();
	// Minus the size in whole megabytes: 700,000,000 bytes give -700, and anything below 1,000,000
	// gives 0. The size is capped before it is narrowed to int.
	const int priority = -static_cast<int>(std::min(found.size, MAX_FILE_SIZE) / 1'000'000);
	return CThreadScheduler::AddTask(std::make_unique<CHashingTask>(CHashingTask::Purpose::SharedFile,
	    directory, found.name, store, late.Guard(onEnd), late.Guard(onLast), std::move(onBusy), priority));
}

void HashMissingTree(CKnownFile& file, const CKnownFileList& known, CAICHStore& store)
{
	// Set before the task is queued. Only a matching result with a root changes it to complete, so
	// after a failure the error stays.
	file.GetAICHHashSet().SetStatus(AICHSET_ERROR);
	CThreadScheduler::AddTask(std::make_unique<CHashingTask>(CHashingTask::Purpose::MissingTree,
	    file.GetFilePath(), file.GetFileName(), store,
	    known.GetLateResults().Guard(
	        [&file](const std::optional<HashedFile>& hashed) { TakeTree(hashed, file); })));
}
