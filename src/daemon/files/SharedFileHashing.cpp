#include "daemon/files/SharedFileHashing.h"

#include "daemon/files/AICHSyncTask.h"
#include "daemon/files/HashingTask.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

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
	known.Save(); // a crash costs no more than a minute of hashing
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
