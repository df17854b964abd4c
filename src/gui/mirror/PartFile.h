#pragma once

#include "gui/mirror/KnownFile.h"

/// A download, also one that is complete and still listed.
class CPartFile : public CKnownFile {
public:
	uint64_t completed = 0; ///< bytes
	uint32_t speed = 0;     ///< bytes a second
};
