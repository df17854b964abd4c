/*
 * Compresses a block with zlib on a worker thread and hands the result to a callback on the main
 * thread, or the original bytes if packing failed.
 */
#include "daemon/transfers/uploads/PackingTask.h"

#include <utility>

#include <zlib.h>

#include "app/MainThread.h"
#include "daemon/files/PartsHasher.h"

CPackingTask::CPackingTask(uint32_t client, std::shared_ptr<const std::vector<uint8_t>> bytes, OnEnd onEnd)
    : CThreadTask("Packing for uploads", wxString() << client, 0), m_bytes(std::move(bytes)),
      m_onEnd(std::move(onEnd))
{
}

unsigned CPackingTask::GetMaxAtOnce() const
{
	return CPartsHasher::SensibleThreads();
}

void CPackingTask::Entry()
{
	// With no more room than the input has, compress2 fails on data that would grow, and m_packed
	// stays empty.
	std::vector<uint8_t> packed(m_bytes->size());
	uLongf length = packed.size();
	if (compress2(packed.data(), &length, m_bytes->data(), m_bytes->size(), Z_BEST_COMPRESSION) == Z_OK) {
		packed.resize(length);
		m_packed = std::move(packed);
	}
}

void CPackingTask::OnExit()
{
	// The closure owns all it needs, so it doesn't depend on the task still being there.
	RunOnMainThread([onEnd = std::move(m_onEnd), bytes = m_bytes, packed = std::move(m_packed)] {
		onEnd(packed.empty() ? *bytes : packed);
	});
}
