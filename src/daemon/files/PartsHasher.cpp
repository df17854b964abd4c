/*
 * Hashes a file part by part on several threads. Run works on the calling thread, too, and each
 * part taken there may bring in one more helper. They all take parts in order from m_position
 * under m_mutex, read into buffers of their own, and hash into the place that belongs to the part.
 * After a failure or a stop nobody takes another part.
 */
#include "daemon/files/PartsHasher.h"

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <semaphore>
#include <system_error>
#include <thread>

#include "daemon/files/FileHashing.h"
#include "data/CFile.h"
#include "data/PartSize.h"
#include "libs/platform/ReadAhead.h"

/// One part on its way through a thread.
struct CPartsHasher::Part {
	explicit Part(uint64_t capacity) : buffer(std::make_unique_for_overwrite<uint8_t[]>(capacity)) {}

	std::unique_ptr<uint8_t[]> buffer;
	uint64_t position = 0;
	std::size_t size = 0;
	CAICHHashTree* tree = nullptr;
	CMD4Hash* hash = nullptr;
};

namespace {

/// From a disk, which doesn't like to jump, one thread reads at a time. Another disk may hang meanwhile.
std::mutex& GetDiskMutex(uint64_t disk)
{
	static std::mutex mutex;
	static std::map<uint64_t, std::mutex> disks;
	const std::scoped_lock lock(mutex);
	// A map never moves its elements, so the reference stays good when the lock is gone.
	return disks[disk];
}

/// How many threads may help to hash, for all files together.
std::counting_semaphore<>& Helpers()
{
	// With 8 hardware threads 4 are sensible, so 3 may help; with 2 nobody may, and the caller of
	// Run works alone.
	static std::counting_semaphore<> helpers(CPartsHasher::SensibleThreads() - 1);
	return helpers;
}

} // namespace

unsigned CPartsHasher::SensibleThreads()
{
	return std::max(std::thread::hardware_concurrency() / 2, 1U);
}

CPartsHasher::CPartsHasher(CFile& file, uint64_t size, CAICHHashTree* root, std::span<CMD4Hash> partHashes)
    : m_file(file), m_root(root), m_partHashes(partHashes), m_size(size)
{
}

bool CPartsHasher::Run(const std::function<bool()>& shouldStop, unsigned threads)
{
	{
		// The end of this block joins the helpers: only then can m_failure and m_wasStopped be
		// read without the lock.
		std::vector<std::jthread> helpers;
		Work(shouldStop, [&] {
			if (helpers.size() + 1 < threads) {
				AddHelper(helpers, shouldStop);
			}
		});
	}
	if (m_failure) {
		std::rethrow_exception(m_failure);
	}
	return !m_wasStopped;
}

/// There may be none now, but one for the next part, when another file is done.
void CPartsHasher::AddHelper(std::vector<std::jthread>& helpers, const std::function<bool()>& shouldStop)
{
	if (!HasMore() || !Helpers().try_acquire()) {
		return;
	}
	try {
		helpers.emplace_back([this, &shouldStop] {
			Work(shouldStop, [] {});
			Helpers().release();
		});
	} catch (const std::system_error&) {
		Helpers().release(); // fewer will do
	}
}

void CPartsHasher::Work(const std::function<bool()>& shouldStop, const std::function<void()>& onPart)
{
	try {
		Part part(std::min(PARTSIZE, m_size));
		while (TakeNext(part, shouldStop)) {
			onPart();
			Read(part);
			CreateHashFromInput({part.buffer.get(), part.size}, part.hash, part.tree);
		}
	} catch (...) {
		// An exception that left a helper thread would end the program, so Run throws it on
		// instead.
		const std::scoped_lock lock(m_mutex);
		m_failure = std::current_exception();
	}
}

bool CPartsHasher::HasMore()
{
	const std::scoped_lock lock(m_mutex);
	return m_position < m_size;
}

bool CPartsHasher::TakeNext(Part& part, const std::function<bool()>& shouldStop)
{
	const std::scoped_lock lock(m_mutex);
	// Asked under the lock, so by one thread at a time, and not again after a yes. A yes after the
	// last part was taken still makes Run return false.
	m_wasStopped = m_wasStopped || shouldStop();
	if (m_failure || m_wasStopped || m_position == m_size) {
		return false;
	}
	part.position = m_position;
	part.size = std::min(PARTSIZE, m_size - m_position);
	part.tree = m_root == nullptr ? nullptr : m_root->FindHash(m_position, part.size);
	part.hash = m_partHashes.empty() ? nullptr : &m_partHashes[m_position / PARTSIZE];
	m_position += part.size;
	return true;
}

void CPartsHasher::Read(Part& part)
{
	uint8_t* buffer = part.buffer.get();
	const std::size_t cached = platform::ReadCached(m_file.GetFD(), part.position, buffer, part.size);
	if (cached < part.size) {
		// The threads share the position of one file: without the lock another Seek could come
		// between these two calls.
		const std::scoped_lock lock(GetDiskMutex(platform::GetDiskNumber(m_file.GetFD())));
		m_file.Seek(static_cast<int64_t>(part.position + cached));
		m_file.Read(buffer + cached, part.size - cached);
	}
}
