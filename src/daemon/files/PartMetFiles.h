#pragma once

#include <cstdint>
#include <optional>
#include <system_error>
#include <vector>

#include "libs/common/Path.h"

struct PartMet;

// The files of one download lie side by side in the directory for temporary files, and are named by its
// number: 001.part has the data, 001.part.met the rest, 001.part.met.bak a copy of that, and
// 001.part.met.seeds some sources. A download goes by the path of its 001.part.met, also while only a copy of
// that is left.

/// 001.part for 001.part.met.
[[nodiscard]] CPath PartDataPath(const CPath& metFile);

/// Whether the name is that of one of these files.
[[nodiscard]] bool IsDownloadFile(const CPath& name);

/// Returns when all data that was written is on the disk.
[[nodiscard]] std::error_code FlushPartData(const CPath& metFile);

/// 1 for 001.part.met; only the low 16 bits of a larger number, and 0 without one.
[[nodiscard]] uint16_t GetPartMetNumber(const CPath& metFile);

/// Numbers the new downloads. Main thread only.
class CPartMetNumbers {
public:
	/// For a new download: the first number of which no file is left. It is taken as soon as the data file is
	/// there. Numbers that were taken at an earlier call are not looked at again.
	[[nodiscard]] CPath FindFree(const CPath& directory);
	/// Some of them may be free by now.
	void LookAgain() { m_first = 1; }

private:
	CPath m_directory;
	uint64_t m_first = 1; ///< all below it were taken there
};

/// All downloads in the directory, in the order of their names.
[[nodiscard]] std::vector<CPath> ListPartMets(const CPath& directory);

/// Those that had ended when the program was killed: their data is gone, and not all of the rest.
[[nodiscard]] std::vector<CPath> ListEndedPartMets(const CPath& directory);

/// Those that had only just begun when the program was killed: a data file without data and without a record.
[[nodiscard]] std::vector<CPath> ListUnbornPartMets(const CPath& directory);

/// Before the data is moved or deleted: from now on nothing but the data brings the download back. Its record
/// stays as a copy.
void EndPartMet(const CPath& metFile);

/// Reads what is stored of a download, from a copy when the file itself is damaged or gone, and logs what
/// went wrong. Nothing when none of them is of use; the files stay as they are.
[[nodiscard]] std::optional<PartMet> LoadPartMet(const CPath& metFile);
