#include "daemon/files/PartsHasher.h"

#include <algorithm>
#include <memory>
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

CPartsHasher::CPartsHasher(CFile& file, CAICHHashTree* root, std::span<CMD4Hash> partHashes)
    : m_file(file), m_root(root), m_partHashes(partHashes), m_size(file.GetLength())
{
}

bool CPartsHasher::Run(const std::function<bool()>& shouldStop, unsigned threads)
{
	{
		std::vector<std::jthread> helpers;
		try {
			while (helpers.size() + 1 < std::min<uint64_t>(threads, CountParts(m_size))) {
				helpers.emplace_back([&] { Work(shouldStop); });
			}
		} catch (const std::system_error&) {
			// fewer helpers will do
		}
		Work(shouldStop);
	}
	if (m_failure) {
		std::rethrow_exception(m_failure);
	}
	return !m_wasStopped;
}

void CPartsHasher::Work(const std::function<bool()>& shouldStop)
{
	try {
		Part part(std::min(PARTSIZE, m_size));
		while (TakeNext(part, shouldStop)) {
			Read(part);
			CreateHashFromInput({part.buffer.get(), part.size}, part.hash, part.tree);
		}
	} catch (...) {
		const std::scoped_lock lock(m_mutex);
		m_failure = std::current_exception();
	}
}

bool CPartsHasher::TakeNext(Part& part, const std::function<bool()>& shouldStop)
{
	const std::scoped_lock lock(m_mutex);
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
		const std::scoped_lock lock(m_diskMutex);
		m_file.Seek(static_cast<int64_t>(part.position + cached));
		m_file.Read(buffer + cached, part.size - cached);
	}
}
