#pragma once

#include <functional>

class CAICHStore;
class CKnownFile;
class CKnownFileList;
class CPath;
struct FoundFile;

/// Has a new file hashed in the background; it is a known one from then on. Small ones come first: hundreds
/// of songs needn't wait for hours until the films are done. The store must outlive the background work. Main
/// thread only.
/// @param onKnown gets it, unless it could not be hashed
/// @param onBusy called when somebody is still writing it
/// @return false when it waits already
bool HashSharedFile(const CPath& directory, const FoundFile& found, CKnownFileList& known, CAICHStore& store,
    std::function<void(CKnownFile&)> onKnown, std::function<void()> onBusy = {});

/// Has the tree of block hashes of a known file computed again, which the store has lost. Until that has
/// worked, the file has none. The list has the file.
void HashMissingTree(CKnownFile& file, const CKnownFileList& known, CAICHStore& store);
