#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <system_error>
#include <vector>

#include "libs/common/Path.h"
#include "libs/platform/File.h"

struct PartMet;

// The files of one download lie side by side in the directory for temporary files, and are named by its
// number: 001.part has the data, 001.part.met the rest, 001.part.met.bak a copy of that, and
// 001.part.met.seeds some sources. 001.part.met.copy tells where a complete one is copied to. A download goes
// by the path of its 001.part.met, also while only a copy of that is left.

/// 001.part for 001.part.met.
[[nodiscard]] CPath PartDataPath(const CPath& metFile);
/// 001.part.met.bak
[[nodiscard]] CPath PartMetCopyPath(const CPath& metFile);
/// 001.part.met.seeds
[[nodiscard]] CPath SourceSeedsPath(const CPath& metFile);

/// All but the data and 001.part.met.copy, also those that only older versions had. The record comes first.
[[nodiscard]] std::vector<CPath> GetRecordFiles(const CPath& metFile);

/// Whether the name is that of one of these files.
[[nodiscard]] bool IsDownloadFile(const CPath& name);

/// For writing. The data may lie on another disk, behind a link. One that leads to something else than a
/// download is refused as too_many_symbolic_link_levels: it may have come with somebody else's downloads, or
/// from another user who may write there, and would have us write over any file of ours.
[[nodiscard]] std::error_code OpenPartData(platform::File& file, const CPath& dataFile);

/// Returns when all data that was written is on the disk.
[[nodiscard]] std::error_code FlushPartData(const CPath& metFile);

/// 1 for 001.part.met; only the low 16 bits of a larger number, and 0 without one.
[[nodiscard]] uint16_t GetPartMetNumber(const CPath& metFile);

/// Numbers the downloads. Any thread.
class CPartMetNumbers {
public:
	/// For a new download: the first number in the directory that no other download has, and of which no file
	/// is left. Asks the disk, but not again for those that were taken at an earlier call.
	[[nodiscard]] CPath FindFree(const CPath& directory);
	/// A download has that number, whatever can be seen of its files.
	void Take(const CPath& metFile);
	void Release(const CPath& metFile);
	/// Some of them may be free by now.
	void LookAgain();

private:
	struct Directory {
		std::set<uint64_t> taken;
		uint64_t first = 1; ///< all below it were taken there
	};

	/// The next number from there on that no download has; it is taken now.
	[[nodiscard]] uint64_t TakeNext(const CPath& directory, uint64_t number);

	std::mutex m_mutex; ///< never held while the disk works
	std::map<CPath, Directory> m_directories;
};

/// All downloads in the directory, in the order of their names.
[[nodiscard]] std::vector<CPath> ListPartMets(const CPath& directory);

/// Those that had ended when the program was killed: their data is gone, and not all of the rest.
[[nodiscard]] std::vector<CPath> ListEndedPartMets(const CPath& directory);

/// Those that had only just begun when the program was killed: a data file without data and without a record.
[[nodiscard]] std::vector<CPath> ListUnbornPartMets(const CPath& directory);

/// With less the disk counts as full.
[[nodiscard]] bool HasRoomForPartMet(const CPath& metFile);

/// Writes the record of a download and its copy. The data comes first: the record may only speak of bytes
/// that are on the disk.
[[nodiscard]] std::error_code StorePartMet(const CPath& metFile, std::span<const uint8_t> content);

/// Before the data is moved or deleted: from now on nothing but the data brings the download back. Its record
/// stays as a copy.
void EndPartMet(const CPath& metFile);
/// The data has stayed where it was.
void BringBackPartMet(const CPath& metFile);

/// Remembers where the complete data is copied to, on another disk: a kill leaves half of a copy there, or a
/// whole one and the data. Returns the path of the half one, which no other download has, not even another
/// daemon's.
[[nodiscard]] std::string NoteCopy(const CPath& metFile, const CPath& copy);
/// Removes half of a copy, too.
void ForgetCopy(const CPath& metFile);
/// The copy, when it is whole: then the data is removed. Otherwise not valid.
/// @param shouldStop asked often while the two are compared
[[nodiscard]] CPath TakeWholeCopy(const CPath& metFile, const std::function<bool()>& shouldStop);

/// Reads what is stored of a download, from a copy when the file itself is damaged or gone, and logs what
/// went wrong. Nothing when none of them is of use; the files stay as they are.
[[nodiscard]] std::optional<PartMet> LoadPartMet(const CPath& metFile);
