/*
 * Keeps the requested ranges sorted by their start, so that overlaps and free blocks are found by
 * searching near a position. Range ends are inclusive throughout.
 */
#include "daemon/files/RequestedBlocks.h"

#include <algorithm>

#include <wx/debug.h>

#include "data/PartSize.h"

void CRequestedBlocks::Add(const ByteRange& block)
{
	wxASSERT_MSG(block.GetLength() <= ZQBLOCKSIZE, "the block is too long");
	m_blocks.Change().insert(block);
}

void CRequestedBlocks::Remove(const ByteRange& block)
{
	// The set compares starts only, so the exact range is sought among those with the same start.
	// One entry goes, and an equal one stays.
	const auto [first, last] = m_blocks->equal_range(block);
	const auto found = std::find(first, last, block);
	if (found != last) {
		m_blocks.Change().erase(found);
	}
}

bool CRequestedBlocks::IsRangeRequested(const ByteRange& range) const
{
	// no block that begins before this reaches into the range
	const uint64_t earliest = range.start - std::min(range.start, ZQBLOCKSIZE - 1);
	return std::any_of(m_blocks->lower_bound(earliest), m_blocks->upper_bound(range.end),
	    [&](const ByteRange& block) { return block.end >= range.start; });
}

std::optional<ByteRange> CRequestedBlocks::FindFreeBlockInPart(const CGapList& missing, unsigned part) const
{
	const ByteRange whole = missing.RangeOf(part);
	for (auto gap = missing.From(whole.start); gap != missing.end() && gap->start <= whole.end; ++gap) {
		const uint64_t end = std::min(gap->end, whole.end);
		uint64_t start = std::max(gap->start, whole.start);
		while (start <= end) {
			// The next border, counted from the part's start. Were blocks 100 long and the part
			// began at 1000, a start of 1250 would give 1300, and the block 1250 to 1299.
			const uint64_t nextBlock = start + ZQBLOCKSIZE - (start - whole.start) % ZQBLOCKSIZE;
			const ByteRange block{start, std::min(nextBlock - 1, end)};
			if (!IsRangeRequested(block)) {
				return block;
			}
			start = nextBlock;
		}
	}
	return std::nullopt;
}
