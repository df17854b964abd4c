#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "daemon/files/DiskTask.h"
#include "daemon/files/HashedPart.h"
#include "data/AICHHash.h"
#include "data/GapList.h"
#include "data/MD4Hash.h"
#include "libs/common/Path.h"

class CAICHHashTree;
class CKnownFile;
struct HashedFile;

/// Hashes one part in the background. Doesn't wait for whole files.
class CPartHashingTask : public CDiskTask<std::optional<HashedPart>> {
public:
	/// Gets nothing when the disk refused to read it: the bytes may be good all the same.
	using OnEnd = std::function<void(const std::optional<HashedPart>&)>;

	/// @param part where it lies in the data file; nobody may write to it meanwhile
	/// @param pieces of it that are hashed by themselves, too; none is longer than a block
	/// @param onEnd runs on the main thread, in every case
	CPartHashingTask(
	    const CPath& dataFile, const ByteRange& part, const std::vector<ByteRange>& pieces, OnEnd onEnd);
};

enum class PartVerdict {
	Good,
	Corrupt,
	Unknown, ///< the file's part hashes have not come yet: nothing is proved, and nobody to blame
};

/// Holds the hash of a part against what is known of the file.
[[nodiscard]] PartVerdict JudgePart(const CKnownFile& file, unsigned part, const CMD4Hash& actual);
/// The same for all parts of a file that was hashed whole. One with gaps may be good, too, but isn't corrupt
/// for what it lacks.
[[nodiscard]] std::vector<PartVerdict> JudgeParts(const CKnownFile& file, const HashedFile& actual);

/// What the blocks of a part should hash to; empty hashes where the tree doesn't know.
[[nodiscard]] std::vector<CAICHHash> GetBlockHashes(CAICHHashTree& root, const ByteRange& part);
/// The blocks of a part that the file's hash tree says are right, as ranges of the file.
/// @param actual what the blocks hash to
[[nodiscard]] std::vector<ByteRange> FindGoodBlocks(
    CAICHHashTree& root, const ByteRange& part, const std::vector<CAICHHash>& actual);
