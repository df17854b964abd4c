#pragma once

#include <cstdint>
#include <optional>
#include <set>

#include "data/GapList.h"
#include "libs/common/Watched.h"

/// The blocks of a download that peers were asked for and have not sent yet: nobody else is asked for them.
/// Main thread only.
class CRequestedBlocks {
public:
	/// @param block at most ZQBLOCKSIZE long
	void Add(const ByteRange& block);
	/// It came, or will not come.
	void Remove(const ByteRange& block);
	[[nodiscard]] bool IsRangeRequested(const ByteRange& range) const;
	/// The first bytes of the part that are missing and not asked for. Never crosses a border of blocks,
	/// which are counted from the start of the part.
	[[nodiscard]] std::optional<ByteRange> FindFreeBlockInPart(const CGapList& missing, unsigned part) const;

	/// The blocks in ascending order.
	[[nodiscard]] auto begin() const { return m_blocks->begin(); }
	[[nodiscard]] auto end() const { return m_blocks->end(); }
	/// Another number when one has come or gone.
	[[nodiscard]] uint32_t CountChanges() const { return m_blocks.CountChanges(); }

private:
	struct ByStart {
		using is_transparent = void;
		bool operator()(const ByteRange& left, const ByteRange& right) const
		{
			return left.start < right.start;
		}
		bool operator()(const ByteRange& block, uint64_t start) const { return block.start < start; }
		bool operator()(uint64_t start, const ByteRange& block) const { return start < block.start; }
	};

	CWatched<std::multiset<ByteRange, ByStart>> m_blocks;
};
