#pragma once

#include <vector>

#include "data/TransferStates.h"
#include "gui/mirror/MirroredFile.h"

/// A file that a search has found. When it has several names, it has a child for each, and shows their
/// totals.
class CSearchFile : public MirroredFile {
public:
	uint32_t sourceCount = 0;
	uint32_t completeSourceCount = 0;
	FoundFileState status = FoundFileState::New;
	uint32_t parent = 0; ///< the result that it belongs to; 0 when it stands for itself
	std::vector<uint32_t> children;
};
