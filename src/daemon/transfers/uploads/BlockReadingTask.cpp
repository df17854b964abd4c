#include "daemon/transfers/uploads/BlockReadingTask.h"

#include <semaphore>
#include <utility>

#include <zlib.h>

#include "app/MainThread.h"
#include "daemon/files/PartsHasher.h"
#include "data/CFile.h"
#include "libs/common/Exceptions.h"
#include "libs/platform/System.h"

namespace {

/// Reading hardly needs the processor, but compressing does.
std::counting_semaphore<>& Packers()
{
	static std::counting_semaphore<> packers(CPartsHasher::SensibleThreads());
	return packers;
}

} // namespace

CBlockReadingTask::CBlockReadingTask(
    const wxString& reader, FileOnDisk file, const ByteRange& block, bool shouldPack, OnEnd onEnd)
    : CThreadTask("Reading for uploads", reader, 0), m_range(block), m_shouldPack(shouldPack),
      m_onEnd(std::move(onEnd))
{
	m_block->file = std::move(file);
}

/// More than there are upload slots: nobody waits for a disk that he doesn't read from.
unsigned CBlockReadingTask::GetMaxAtOnce() const
{
	return 1'000;
}

void CBlockReadingTask::Entry()
{
	try {
		m_block->result = Read();
	} catch (const CSafeIOException& error) {
		m_block->failure = error.what();
	}
	if (m_shouldPack && m_block->result == ReadBlock::Result::Good) {
		Pack();
	}
}

ReadBlock::Result CBlockReadingTask::Read()
{
	const auto& [path, version] = m_block->file;
	if (version && !path.IsFile(CPath::readable)) {
		return ReadBlock::Result::Missing;
	}
	CFile file(path);
	if (!file.IsOpened()) {
		throw CIOFailureException("Failed to open requested file");
	}
	const FileOnDisk::Version present{
	    .date = static_cast<uint32_t>(path.GetModificationTime()), .size = file.GetLength()};
	if (version && version != present) {
		return ReadBlock::Result::Changed;
	}
	m_block->bytes.resize(m_range.GetLength());
	file.Seek(static_cast<int64_t>(m_range.start));
	file.Read(m_block->bytes.data(), m_block->bytes.size());
	return ReadBlock::Result::Good;
}

void CBlockReadingTask::Pack()
{
	uLongf length = compressBound(m_block->bytes.size());
	std::vector<uint8_t> packed(length);
	platform::YieldToOthers();
	Packers().acquire();
	const int result =
	    compress2(packed.data(), &length, m_block->bytes.data(), m_block->bytes.size(), Z_BEST_COMPRESSION);
	Packers().release();
	if (result == Z_OK) {
		packed.resize(length);
		m_block->packed = std::move(packed);
	}
}

void CBlockReadingTask::OnExit()
{
	RunOnMainThread([onEnd = std::move(m_onEnd), block = m_block] { onEnd(block); });
}
