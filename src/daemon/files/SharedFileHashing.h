#pragma once

class CAICHStore;
class CKnownFileList;
class CPath;

/// Has a new file hashed in the background; it is a known one from then on. List and store must outlive the
/// main loop. Main thread only.
void HashSharedFile(const CPath& directory, const CPath& name, CKnownFileList& known, CAICHStore& store);
