/*
 * Keeps one record file for each download in m_folder, named by its file hash. Keep and Forget
 * turn their work into closures, which Start queues under the mutex and the saver's run carries
 * out in order, so that a Forget after a Keep of the same hash takes effect last. Load reads the
 * folder directly and doesn't look at the queue.
 */
#include "daemon/files/PromisedDownloads.h"

#include <filesystem>
#include <memory>
#include <utility>

#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetFiles.h"
#include "libs/platform/ReplaceFile.h"

namespace {

std::error_code Write(const CPath& folder, const CPath& path, const std::vector<uint8_t>& content)
{
	std::error_code error;
	std::filesystem::create_directory(folder.GetNative(), error);
	if (error) {
		return error;
	}
	platform::Replacement file(path.GetNative());
	error = file.Open(platform::ACCESS_PRIVATE);
	if (!error) {
		error = file.Write(content.data(), content.size());
	}
	return error ? error : file.CommitShortLived();
}

} // namespace

CPath CPromisedDownloads::PathOf(const CMD4Hash& hash) const
{
	return m_folder.JoinPaths(CPath(hash.Encode() + ".part.met"));
}

std::error_code CPromisedDownloads::Keep(const PartMet& met)
{
	// Shared with the closure, because that may still be queued or running when this method
	// returns.
	const auto error = std::make_shared<std::error_code>();
	Start([error, folder = m_folder, path = PathOf(met.fileHash), content = WritePartMet(met)] {
		*error = Write(folder, path, content);
	});
	(void)m_saver.Wait();
	// While the saver still runs, the closure may be writing to the error, so it is read only
	// afterwards.
	return m_saver.IsRunning() ? std::error_code() : *error;
}

void CPromisedDownloads::Forget(const CMD4Hash& hash)
{
	Start([path = PathOf(hash)] {
		std::error_code error; // none when it wasn't there
		std::filesystem::remove(path.GetNative(), error);
	});
}

void CPromisedDownloads::Start(Change change)
{
	{
		const std::scoped_lock lock(m_mutex);
		m_changes.push_back(std::move(change));
	}
	m_saver.Start([this] {
		std::unique_lock lock(m_mutex);
		// Takes the whole queue at once and lets go of the mutex, so that Start can add changes
		// while the disk is slow. A run that finds the queue empty does nothing.
		const std::vector<Change> changes = std::exchange(m_changes, {});
		lock.unlock();
		for (const Change& make : changes) {
			make();
		}
		return true;
	});
}

std::vector<PartMet> CPromisedDownloads::Load() const
{
	std::vector<PartMet> found;
	for (const CPath& record : ListPartMets(m_folder)) {
		if (std::optional<PartMet> met = LoadPartMet(record)) {
			found.push_back(std::move(*met));
		}
	}
	return found;
}
