#pragma once

#include <cstdint>

#include <wx/string.h>

#include "data/MD4Hash.h"

/// A file that the daemon shares or downloads, as it last told of it.
class CKnownFile {
public:
	virtual ~CKnownFile() = default;

	uint32_t id = 0;
	CMD4Hash hash;
	wxString name;
	uint64_t size = 0;
};
