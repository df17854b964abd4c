#pragma once

#include <cstddef>
#include <cstdint>

#include "libs/common/Path.h"

/// What tells a file on the disk from another one with the same name, date and size.
struct FileOrigin {
	int64_t changed = 0; ///< when anything about it was last changed, in nanoseconds since 1970
	uint64_t folder = 0; ///< a number made of its path; 0 when all this is unknown

	[[nodiscard]] bool IsKnown() const { return folder != 0; }
	/// That disk notes the time so well that hardly two files have the same.
	[[nodiscard]] bool IsExact() const { return changed % 1'000'000 != 0; }
	[[nodiscard]] bool operator==(const FileOrigin&) const = default;
};

[[nodiscard]] FileOrigin MakeFileOrigin(const CPath& folder, int64_t changed);

/// A file that lies there, and may be a known one.
struct FoundFile {
	CPath name;
	uint32_t date = 0; ///< of the last change of its content
	uint64_t size = 0;
	FileOrigin origin;
	bool hasTwin = false; ///< another one has the same name, date and size
};

/// Nearly always another number for other names, dates or sizes.
[[nodiscard]] std::size_t GetFileKey(const CPath& name, uint32_t date, uint64_t size);
