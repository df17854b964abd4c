#include "daemon/files/SharedFileHashing.h"

#include "daemon/files/AICHSyncTask.h"
#include "daemon/files/HashingTask.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

/// A crash costs no more hashing work than this.
constexpr uint64_t MAX_UNSAVED = 300ULL * 1024 * 1024;

uint64_t g_unsaved = 0; ///< bytes of files hashed since the last save

void AddHashedFile(const std::optional<HashedFile>& hashed, CKnownFileList& known)
{
	if (!hashed) {
		return; // the task has logged why
	}
	const wxString name = hashed->name.GetPrintable();
	if (!known.AddKnownFile(std::make_unique<CKnownFile>(*hashed), true)) {
		LOG_DEBUG(LogCategory::KnownFiles, CFormat("File not added to sharedlist: %s") % name);
		return;
	}
	LOG_DEBUG(LogCategory::KnownFiles, CFormat("Safe adding file to sharedlist: %s") % name);
	g_unsaved += hashed->size;
	if (g_unsaved >= MAX_UNSAVED) {
		LOG_DEBUG(LogCategory::KnownFiles, "Failsafe for crash on file hashing creation");
		known.Save();
		g_unsaved = 0;
	}
}

} // namespace

void HashSharedFile(const CPath& directory, const CPath& name, CKnownFileList& known, CAICHStore& store)
{
	CThreadScheduler::AddTask(std::make_unique<CHashingTask>(
	    CHashingTask::Purpose::SharedFile, directory, name, store,
	    [&known](const std::optional<HashedFile>& hashed) { AddHashedFile(hashed, known); },
	    [&known, &store] {
		    known.Save();
		    CThreadScheduler::AddTask(std::make_unique<CAICHSyncTask>(store, [](bool) {}));
	    }));
}
