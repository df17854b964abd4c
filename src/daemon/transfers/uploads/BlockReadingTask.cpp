/*
 * Reads one range of a file for an upload away from the main thread, and reports the outcome there
 * through onEnd. Entry fills the shared ReadBlock with the bytes, or with the reason why there are
 * none. OnExit then either hands it to a second task that compresses it, or reports it at once.
 * Whichever task has the block last makes the report, so it isn't made twice.
 */
#include "daemon/transfers/uploads/BlockReadingTask.h"

#include <utility>

#include <zlib.h>

#include "app/MainThread.h"
#include "daemon/files/PartsHasher.h"
#include "daemon/files/PrivateLink.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "data/CFile.h"
#include "libs/common/Exceptions.h"
#include "libs/platform/Disk.h"

namespace {

// The lambda copies both: the task that calls may be gone before the main thread gets to it.
void Tell(const CBlockReadingTask::OnEnd& onEnd, const std::shared_ptr<const ReadBlock>& block)
{
	RunOnMainThread([onEnd, block] { onEnd(block); });
}

/// Reading hardly needs the processor, but compressing does. Its threads yield to others, which no thread can
/// take back: so they are not those that read.
class CPackingTask : public CThreadTask {
public:
	CPackingTask(const wxString& reader, std::shared_ptr<ReadBlock> block, CBlockReadingTask::OnEnd onEnd)
	    : CThreadTask("Packing for uploads", reader, 0), m_block(std::move(block)), m_onEnd(std::move(onEnd))
	{
	}

	[[nodiscard]] unsigned GetMaxAtOnce() const override { return CPartsHasher::SensibleThreads(); }

private:
	void Entry() override
	{
		// The worst case for this input, so compress2 doesn't run out of room; it then sets length
		// to what it used. When it fails, packed stays untouched and OnExit reports the block with
		// its plain bytes.
		uLongf length = compressBound(m_block->bytes.size());
		std::vector<uint8_t> packed(length);
		if (compress2(packed.data(), &length, m_block->bytes.data(), m_block->bytes.size(),
		        Z_BEST_COMPRESSION) == Z_OK) {
			packed.resize(length);
			m_block->packed = std::move(packed);
		}
	}
	void OnExit() override { Tell(m_onEnd, m_block); }

	std::shared_ptr<ReadBlock> m_block;
	CBlockReadingTask::OnEnd m_onEnd;
};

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
}

ReadBlock::Result CBlockReadingTask::Read()
{
	const auto& [path, version] = m_block->file;
	// Without a version there is nothing to compare with, so Missing and Changed can't come out; a
	// file that doesn't open throws instead.
	if (version && !path.IsFile(CPath::readable)) { // since it was hashed
		return ReadBlock::Result::Missing;
	}
	CFile file(path);
	if (!file.IsOpened()) {
		throw CIOFailureException("Failed to open requested file");
	}
	if (version && IsPrivateLink(path, file.GetFD())) {
		return ReadBlock::Result::Missing;
	}
	const FileOnDisk::Version present{
	    .date = static_cast<uint32_t>(path.GetModificationTime()), .size = file.GetLength()};
	// A file that was hashed at 100 bytes and has 120 now is no longer the same, so nothing is
	// read from it.
	if (version && version != present) {
		return ReadBlock::Result::Changed;
	}
	if (const auto status = platform::GetFileStatus(path.GetNative()); version && status) {
		m_block->changed = status->changed;
	}
	m_block->bytes.resize(m_range.GetLength());
	file.Seek(static_cast<int64_t>(m_range.start));
	file.Read(m_block->bytes.data(), m_block->bytes.size());
	return ReadBlock::Result::Good;
}

void CBlockReadingTask::OnExit()
{
	// m_onEnd is copied, not moved, because it is still needed below when the scheduler refuses
	// the task.
	const bool isPacked =
	    m_shouldPack && m_block->result == ReadBlock::Result::Good &&
	    CThreadScheduler::AddTask(std::make_unique<CPackingTask>(GetDesc(), m_block, m_onEnd));
	if (!isPacked) { // also when an earlier block of this reader is still being packed
		Tell(m_onEnd, m_block);
	}
}
