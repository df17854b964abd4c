// What the background tasks and downloads have found out, on its way to the objects that wait for it.

#include "app/HttpTransfer.h"
#include "app/InternalEvent.h"
#include "daemon/core/TarvoApp.h"
#include "daemon/files/AICHSyncTask.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/files/TaskEvents.h"
#include "daemon/runtime/HttpDownload.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "libs/common/Format.h"

namespace {

/// A crash costs no more hashing work than this.
constexpr uint64_t MAX_UNSAVED = 300ULL * 1024 * 1024;

} // namespace

// Takes only results without an owner; those with one are left alone here. The list gets its own
// copy of the result, and a file that it refuses doesn't count as unsaved work.
void CtarvoApp::OnFinishedHashing(CHashingEvent& event)
{
	const HashedFile* hashed = event.GetResult();
	if (hashed == nullptr || event.GetOwner() != 0) {
		return;
	}
	const wxString name = hashed->name.GetPrintable();
	if (!knownfiles->AddKnownFile(std::make_unique<CKnownFile>(*hashed), true)) {
		LOG_DEBUG(LogCategory::KnownFiles, CFormat("File not added to sharedlist: %s") % name);
		return;
	}
	LOG_DEBUG(LogCategory::KnownFiles, CFormat("Safe adding file to sharedlist: %s") % name);
	m_newlyHashed += hashed->size;
	// Files of 200 MiB and 150 MiB add up to 350 MiB, so the second one triggers the save and the
	// count restarts at 0. While the core isn't running the count just grows, and a later file
	// triggers the save.
	if (m_newlyHashed >= MAX_UNSAVED && IsRunning()) {
		LOG_DEBUG(LogCategory::KnownFiles, "Failsafe for crash on file hashing creation");
		knownfiles->Save();
		m_newlyHashed = 0;
	}
}

void CtarvoApp::OnHashingBatchFinished(wxThreadEvent&)
{
	knownfiles->Save();
	CThreadScheduler::AddTask(std::make_unique<CAICHSyncTask>(*aichstore));
}

void CtarvoApp::OnHTTPDownloadFinished(CVarkInternalEvent& event)
{
	// m_number carries the HttpResult as a plain number. Results of other kinds are ignored here.
	if (event.m_extra == static_cast<int>(HttpDownloadKind::VersionCheck)) {
		CompareLastVersion(static_cast<HttpResult>(event.m_number));
	}
}
