#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "libs/common/Watched.h"

/// Some bytes of a file, the last one included.
struct ByteRange {
	uint64_t start = 0;
	uint64_t end = 0;

	[[nodiscard]] uint64_t GetLength() const { return end - start + 1; }
	[[nodiscard]] bool operator==(const ByteRange&) const = default;
};

/// The bytes that a download still lacks. Gaps neither overlap nor touch.
class CGapList {
public:
	using Gap = ByteRange;

	/// Forgets everything. A download starts with all bytes missing. Throws CInvalidParamsEx above
	/// MAX_FILE_SIZE.
	void Init(uint64_t fileSize, bool isMissing);

	void AddGap(uint64_t start, uint64_t end);
	void AddGap(unsigned part);
	void FillGap(uint64_t start, uint64_t end);
	void FillGap(unsigned part);

	[[nodiscard]] bool IsComplete(uint64_t start, uint64_t end) const;
	/// Also true for the part behind a full last one, which peers count as well.
	[[nodiscard]] bool IsComplete(unsigned part) const;

	/// How many bytes are missing.
	[[nodiscard]] uint64_t GetGapSize() const { return m_gapSize; }
	[[nodiscard]] uint32_t GetGapSize(unsigned part) const;

	/// The part's place in the file.
	[[nodiscard]] ByteRange RangeOf(unsigned part) const;
	[[nodiscard]] unsigned GetPartCount() const { return static_cast<unsigned>(m_partStatus.size()); }

	/// The first gap that ends at the position or behind it.
	[[nodiscard]] auto From(uint64_t position) const { return m_gaps->lower_bound(position); }
	/// The gaps in ascending order.
	[[nodiscard]] auto begin() const { return m_gaps->begin(); }
	[[nodiscard]] auto end() const { return m_gaps->end(); }
	[[nodiscard]] std::size_t size() const { return m_gaps->size(); }
	/// Another number when a gap has come, gone or changed.
	[[nodiscard]] uint32_t CountChanges() const { return m_gaps.CountChanges(); }

private:
	struct ByEnd {
		using is_transparent = void;
		bool operator()(const Gap& left, const Gap& right) const { return left.end < right.end; }
		bool operator()(const Gap& gap, uint64_t position) const { return gap.end < position; }
		bool operator()(uint64_t position, const Gap& gap) const { return position < gap.end; }
	};
	using Gaps = std::set<Gap, ByEnd>;
	enum class PartStatus : uint8_t { Complete, Incomplete, Unknown };

	[[nodiscard]] bool ArgCheck(uint64_t start, uint64_t& end) const;
	void Touch(uint64_t start, uint64_t end, PartStatus status);

	void Insert(Gaps::const_iterator next, const Gap& gap);
	Gaps::const_iterator Remove(Gaps::const_iterator gap);

	CWatched<Gaps> m_gaps;
	uint64_t m_fileSize = 0;
	uint64_t m_gapSize = 0;
	mutable std::vector<PartStatus> m_partStatus;
};
