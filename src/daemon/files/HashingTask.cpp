#include "daemon/files/HashingTask.h"

#include <chrono>
#include <ctime>
#include <thread>
#include <utility>

#include "app/MainThread.h"
#include "daemon/files/AICHStore.h"
#include "daemon/files/FileHashing.h"
#include "daemon/files/PartsHasher.h"
#include "daemon/files/PrivateLink.h"
#include "data/CFile.h"
#include "data/PartSize.h"
#include "data/SHA.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Disk.h"
#include "libs/platform/ReadAhead.h"

namespace {

constexpr time_t MIN_AGE = 2; ///< seconds

/// Why a file was not hashed. Without a reason the user isn't told.
struct Skipped {
	wxString reason;
	bool isBusy = false; ///< somebody is writing it
};
constexpr const char* CHANGED = "Warning, file has changed while it was hashed, skipping: %s";

wxString TypeOf(CHashingTask::Purpose purpose, const CPath& folder)
{
	switch (purpose) {
	case CHashingTask::Purpose::MissingTree:
		return "AICH Hashing";
	case CHashingTask::Purpose::SharedFile:
		return "Hashing";
	case CHashingTask::Purpose::Download:
	case CHashingTask::Purpose::IncompleteDownload:
		break;
	}
	return "Hashing Download in " + folder.GetPrintable(); // doesn't wait for shared files
}

/// Sets the hash of the file and what is kept of those of its parts.
void SetPartHashes(HashedFile& file, std::vector<CMD4Hash> hashes)
{
	if (file.size < PARTSIZE) {
		file.fileHash = hashes.front();
		return;
	}
	if (file.size % PARTSIZE == 0) {
		hashes.push_back(CreateHashFromHashlist({})); // an empty last part
	}
	file.fileHash = CreateHashFromHashlist(hashes);
	file.partHashes = std::move(hashes);
}

} // namespace

CHashingTask::CHashingTask(Purpose purpose, const CPath& path, const CPath& filename, CAICHStore& store,
    OnEnd onEnd, std::function<void()> onLast, std::function<void()> onBusy, int priority)
    : CThreadTask(TypeOf(purpose, path), path.JoinPaths(filename).GetPrintable(), priority),
      m_purpose(purpose), m_path(path), m_filename(filename), m_store(store), m_onEnd(std::move(onEnd)),
      m_onLast(std::move(onLast)), m_onBusy(std::move(onBusy))
{
}

unsigned CHashingTask::GetMaxAtOnce() const
{
	return m_purpose == Purpose::SharedFile ? CPartsHasher::SensibleThreads() : 1;
}

void CHashingTask::Entry()
{
	try {
		m_result = HashFile();
	} catch (const Skipped& skipped) {
		m_isBusy = skipped.isBusy;
		if (!skipped.reason.empty()) {
			AddLogLine(LogCategory::Hasher, CFormat(skipped.reason) % GetDesc(), LOG_CRITICAL);
		}
	} catch (const CSafeIOException& e) {
		AddLogLine(LogCategory::Hasher,
		    CFormat("IO exception while hashing file: %s (%s)") % GetDesc() % e.what(), LOG_CRITICAL);
	}
}

void CHashingTask::OnExit()
{
	if (m_isBusy && m_onBusy) {
		RunOnMainThread(m_onBusy);
	}
	RunOnMainThread([onEnd = m_onEnd, result = std::move(m_result)] { onEnd(result); });
}

/// Dates count seconds: a change in the second in which the file was hashed would never be noticed.
void CHashingTask::WaitUntilOld(const CPath& path) const
{
	const auto isNew = [&] {
		const time_t age = std::time(nullptr) - path.GetModificationTime();
		return age >= 0 && age < MIN_AGE;
	};
	const time_t start = std::time(nullptr);
	while (isNew() && std::time(nullptr) - start <= MIN_AGE && !TestDestroy()) {
		std::this_thread::sleep_for(std::chrono::milliseconds(50));
	}
	if (isNew()) { // somebody is writing it
		throw Skipped{TestDestroy() ? "" : CHANGED, true};
	}
}

/// What is known of the file before it is read.
HashedFile CHashingTask::OpenFile(CFile& file) const
{
	const CPath fullPath = m_path.JoinPaths(m_filename);
	if (m_purpose == Purpose::SharedFile) {
		WaitUntilOld(fullPath);
	}
	HashedFile result;
	result.directory = m_path;
	result.name = m_filename;
	// First, as another file may take the name of one that is open. A pipe, which can't be hashed, has none.
	const std::optional<platform::FileStatus> status = platform::GetFileStatus(fullPath.GetNative());
	result.modified = fullPath.GetModificationTime();
	if (!status || !status->isFile || !file.Open(fullPath)) {
		throw Skipped{"Warning, failed to open file, skipping: %s"};
	}
	if (m_purpose == Purpose::SharedFile && IsPrivateLink(fullPath, file.GetFD())) { // since it was found
		throw Skipped{CHANGED};
	}
	result.origin = MakeFileOrigin(m_path, status->changed);
	result.size = file.GetLength();
	if (result.size == 0) {
		throw Skipped{"Warning, 0-size file, skipping: %s"};
	}
	if (result.size > MAX_FILE_SIZE) {
		throw Skipped{"Warning, file is larger than supported size, skipping: %s"};
	}
	// Somebody has just begun to write it. Or an archive of some hundred bytes has brought terabytes of
	// holes, and all other files would wait for their hashes.
	if (m_purpose == Purpose::SharedFile && result.size > PARTSIZE &&
	    platform::IsNearlyAllHole(fullPath.GetNative())) {
		throw Skipped{"", true};
	}
	return result;
}

HashedFile CHashingTask::HashFile()
{
	CFile file;
	HashedFile result = OpenFile(file);
	platform::ExpectSequentialReading(file.GetFD());
	const bool wantsTree = m_purpose != Purpose::IncompleteDownload;
	const bool wantsMD4 = m_purpose != Purpose::MissingTree;
	const char* hashNames = !wantsTree ? "MD4" : wantsMD4 ? "MD4 and AICH" : "AICH";
	LOG_DEBUG(
	    LogCategory::Hasher, CFormat("Starting to create %s hash for file: %s") % hashNames % GetDesc());
	CAICHHashTree tree(result.size);
	std::vector<CMD4Hash> hashes(wantsMD4 ? CountParts(result.size) : 0);
	CPartsHasher hasher(file, result.size, wantsTree ? &tree : nullptr, hashes);
	if (!hasher.Run([this] { return TestDestroy(); }, CPartsHasher::SensibleThreads())) {
		throw Skipped{};
	}
	if (file.GetLength() != result.size || file.GetFilePath().GetModificationTime() != result.modified) {
		throw Skipped{CHANGED, true};
	}

	if (wantsMD4) {
		SetPartHashes(result, std::move(hashes));
	}
	if (wantsTree) {
		CSHA algorithm;
		tree.ReCalculateHash(algorithm, true);
		result.aichRoot = tree.GetHash();
		if (!m_store.Save(tree)) {
			AddLogLine(LogCategory::Hasher,
			    CFormat("Warning, failed to save AICH hashset for file: %s") % GetDesc(), LOG_CRITICAL);
		}
	}
	return result;
}

void CHashingTask::OnLastTask()
{
	if (m_onLast) {
		RunOnMainThread(m_onLast);
	}
}
