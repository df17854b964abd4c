/*
 * Keeps the missing ranges of a file in a set ordered by their last byte, together with their
 * total length and a status for each part. Init sets the size, without which no range is accepted.
 * AddGap and FillGap then change the set through Insert and Remove, which keep the total right,
 * and mark the parts they touch. IsComplete for a part answers from that status and searches the
 * gaps only when it is unknown.
 */
#include "data/GapList.h"

#include <algorithm>

#include <wx/debug.h>

#include "data/PartSize.h"
#include "libs/common/Exceptions.h"

void CGapList::Init(uint64_t fileSize, bool isMissing)
{
	VARK_REQUIRE(fileSize <= MAX_FILE_SIZE, CInvalidParamsEx, "Too large a file for a gap list.");
	m_fileSize = fileSize;
	m_gaps.Change().clear();
	m_gapSize = 0;
	// Even an empty file has one part here, which is complete.
	const uint64_t partCount = std::max<uint64_t>(CountParts(fileSize), 1);
	m_partStatus.assign(partCount, PartStatus::Complete);
	if (isMissing && fileSize > 0) {
		AddGap(0, fileSize - 1);
	}
}

void CGapList::AddGap(uint64_t start, uint64_t end)
{
	if (!ArgCheck(start, end)) {
		return;
	}
	Touch(start, end, PartStatus::Incomplete);
	// Searching from start - 1 also finds a gap that ends right before the new one, and end + 1
	// below finds one that begins right behind it. With a gap 0 to 9, adding 10 to 19 leaves the
	// single gap 0 to 19. At 0 the subtraction would wrap around.
	auto gap = m_gaps->lower_bound(start == 0 ? 0 : start - 1);
	while (gap != m_gaps->end() && gap->start <= end + 1) {
		start = std::min(start, gap->start);
		end = std::max(end, gap->end);
		gap = Remove(gap);
	}
	Insert(gap, {start, end});
}

void CGapList::AddGap(unsigned part)
{
	wxCHECK_RET(part < m_partStatus.size(), "no such part");
	AddGap(RangeOf(part).start, RangeOf(part).end);
}

void CGapList::FillGap(uint64_t start, uint64_t end)
{
	if (!ArgCheck(start, end)) {
		return;
	}
	// Other bytes of these parts may still be missing, so IsComplete has to look.
	Touch(start, end, PartStatus::Unknown);
	auto gap = m_gaps->lower_bound(start);
	while (gap != m_gaps->end() && gap->start <= end) {
		// A copy, because Remove destroys the element. What sticks out on either side goes back
		// in: filling 20 to 29 in a gap of 0 to 99 leaves 0 to 19 and 30 to 99. Both lie before
		// the iterator, so the loop doesn't meet them again.
		const Gap old = *gap;
		gap = Remove(gap);
		if (old.start < start) {
			Insert(gap, {old.start, start - 1});
		}
		if (old.end > end) {
			Insert(gap, {end + 1, old.end});
		}
	}
}

void CGapList::FillGap(unsigned part)
{
	wxCHECK_RET(part < m_partStatus.size(), "no such part");
	FillGap(RangeOf(part).start, RangeOf(part).end);
	// Must follow the call above, which has set the status to Unknown.
	m_partStatus[part] = PartStatus::Complete;
}

bool CGapList::IsComplete(uint64_t start, uint64_t end) const
{
	if (!ArgCheck(start, end)) {
		return false;
	}
	const auto gap = m_gaps->lower_bound(start);
	return gap == m_gaps->end() || gap->start > end;
}

bool CGapList::IsComplete(unsigned part) const
{
	if (part == m_partStatus.size() && m_fileSize > 0 && m_fileSize % PARTSIZE == 0) {
		return true;
	}
	wxCHECK_MSG(part < m_partStatus.size(), false, "no such part");
	// A reference into a mutable member: this const method stores what it finds, and later calls
	// need no search until the part is touched again.
	PartStatus& status = m_partStatus[part];
	if (status == PartStatus::Unknown) {
		const bool isComplete = IsComplete(RangeOf(part).start, RangeOf(part).end);
		status = isComplete ? PartStatus::Complete : PartStatus::Incomplete;
	}
	return status == PartStatus::Complete;
}

uint32_t CGapList::GetGapSize(unsigned part) const
{
	const Gap range = RangeOf(part);
	uint64_t missing = 0;
	for (auto gap = m_gaps->lower_bound(range.start); gap != m_gaps->end() && gap->start <= range.end;
	     ++gap) {
		// Counts only the bytes inside the part, as a gap may reach into its neighbours.
		missing += std::min(gap->end, range.end) - std::max(gap->start, range.start) + 1;
	}
	return static_cast<uint32_t>(missing);
}

/// False for a range without a byte in the file. One that reaches beyond the file is cut.
bool CGapList::ArgCheck(uint64_t start, uint64_t& end) const
{
	wxCHECK_MSG(start <= end && start < m_fileSize, false, "no such range");
	wxASSERT_MSG(end < m_fileSize, "the range ends behind the file");
	end = std::min(end, m_fileSize - 1);
	return true;
}

ByteRange CGapList::RangeOf(unsigned part) const
{
	const uint64_t start = part * PARTSIZE;
	return {start, std::min(start + PARTSIZE, m_fileSize) - 1};
}

void CGapList::Touch(uint64_t start, uint64_t end, PartStatus status)
{
	// Needs a range that has passed ArgCheck, or the index could leave the vector.
	for (uint64_t part = start / PARTSIZE; part <= end / PARTSIZE; ++part) {
		m_partStatus[part] = status;
	}
}

void CGapList::Insert(Gaps::const_iterator next, const Gap& gap)
{
	m_gaps.Change().insert(next, gap);
	m_gapSize += gap.GetLength();
}

CGapList::Gaps::const_iterator CGapList::Remove(Gaps::const_iterator gap)
{
	// The length has to be read before the gap is erased.
	m_gapSize -= gap->GetLength();
	return m_gaps.Change().erase(gap);
}
